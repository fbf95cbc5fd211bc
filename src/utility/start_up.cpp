#include "utility/start_up.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/log_setup.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "base/version.h"
#include "crypto/lib_crypto.h"

namespace {

constexpr char kInstalledConfig[] = "/opt/quillmere-streamer/config/global.conf";

/// Ordinary users may use the program, but not write its log.
void OpenLog(const std::string& path, bool for_everybody) {
  UniqueFd file(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0664));
  if (!file) return;
  if (for_everybody) fchmod(file.get(), 0664);
  SetLoggerSink(LOG_OBJ, 0, path);
  LogInfo(LOG_OBJ, "[{}] ==== {} v{} start, git rev: {} ====", kTag, GetProgramName(),
          kProductVersion, GetRevision());
}

bool Explain(int mode, const char* what) {
  const std::string path = Registry::Instance().Path();
  if (faccessat(AT_FDCWD, path.c_str(), mode, AT_EACCESS) == 0) return false;
  fprintf(stderr, "%s cannot be %s: %s\n", path.c_str(), what, ErrnoToString(errno).c_str());
  if (geteuid() != 0) fputs("Try again as root, with sudo.\n", stderr);
  return true;
}

}  // namespace

std::string GetProgramName() {
  const std::string path = GetExePath();
  return path.substr(path.rfind('/') + 1);
}

void SetupLogAndRegistry() {
  InitLogRegistry();
  const std::string name = GetProgramName(), directory = GetExeDir();
  const bool launcher = name == kLauncherName;
  if (name == "QMUtility") {
    mkdir((directory + "/log").c_str(), 02755);
    umask(002);
    OpenLog(directory + "/log/qmu.log", false);
  } else if (launcher || name == "qmu") {
    OpenLog(directory + "/" + name + ".log", true);
  }
  if (launcher || name == "QMUtility" || name == "qmu") {
    SetRegistryPath(!launcher, directory + (launcher ? "/files" : "") + "/config/global.conf");
    LogInfo(LOG_OBJ, "[{}] Registry path = {}", kTag, Registry::Instance().Path());
  }
  Registry& registry = Registry::Instance();
  if (registry.HasKey("LogLevel")) SetLogLevel(LOG_OBJ, registry.ReadInt("LogLevel"));
  if (!launcher) LIB_CRYPTO::Init();
}

bool SetRegistryPath(bool prefer_fixed, const std::string& candidate) {
  const bool fixed = prefer_fixed && access(kInstalledConfig, F_OK) == 0;
  if (!fixed && candidate.empty()) return false;
  Registry::Instance().SetPath(fixed ? kInstalledConfig : candidate);
  return true;
}

bool ExplainUnwritable() { return Explain(R_OK | W_OK, "written"); }
bool ExplainUnreadable() { return Explain(R_OK, "read"); }
