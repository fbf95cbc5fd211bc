#include "base/log_setup.h"

#include <grp.h>
#include <openssl/crypto.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/version.h"

namespace {

constexpr char kGroup[] = "quillmere-streamer";
constexpr char kTag[] = "Core";

/// An existing directory stays as it is. The group may be missing in a copy that nobody installed.
void MakeLogDir(const std::string& path, mode_t mode) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) return;
  mkdir(path.c_str(), mode);
  chmod(path.c_str(), mode);  // whatever the umask took away
  const group* group = getgrnam(kGroup);
  if (group && chown(path.c_str(), static_cast<uid_t>(-1), group->gr_gid) == 0)
    chmod(path.c_str(), mode);  // a change of owner clears the set-group-id bit
}

}  // namespace

const char* const kProductVersion = QM_VERSION;

const char* GetRevision() { return QM_REVISION; }

void InitLogging() {
  std::string directory = GetExeDir() + "/log";
  MakeLogDir(directory, 02755);  // root writes here, and follows links
  MakeLogDir(directory + "/user", 0777);

  auto& registry = Registry::Instance();
  registry.MakeConfigDir();
  registry.StartWatch();

  int sink = registry.ReadInt("LogSink");
  SetLoggerSink(LOG_OBJ, sink, directory + "/qms.log");
  SetLoggerSink(LOG_QMF, sink, directory + "/qmf.log");

  auto banner =
      fmt::format("==== QMFeature v{} start, PID: {}, UID: {}, git rev: {} ====", kProductVersion,
                  getpid(), getuid(), GetRevision());
  LogInfo(LOG_QMF, "[{}] {}", kTag, banner);
  LogInfo(LOG_OBJ, "[{}] {}", kTag, banner);

  if (registry.HasKey("LogLevel")) {
    int level = registry.ReadInt("LogLevel");
    SetLogLevel(LOG_OBJ, level);
    SetLogLevel(LOG_QMF, level);
  }

  const char* openssl = OpenSSL_version(OPENSSL_VERSION);
  LogInfo(LOG_OBJ, "[{}] {}", kTag, openssl ? openssl : "OpenSSL version unknown");
}
