#include "base/paths.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <vector>

#include "base/logger.h"
#include "base/process.h"
#include "base/text.h"
#include "base/unique_fd.h"

namespace {

constexpr off_t kLongestUserDirs = 1 << 16;

// The desktop user reaches work directories inside the service's runtime directory by
// name.
mode_t RuntimeMode() { return geteuid() == 0 ? 0711 : 0700; }

bool MakeRuntimeDir(const std::string& path) {
  struct stat status;
  if (mkdir(path.c_str(), RuntimeMode()) == 0) {
    chmod(path.c_str(), RuntimeMode());
    return true;
  }
  if (errno != EEXIST) return false;
  // Where others may write too, somebody else may have made it first.
  return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

std::string FindRuntimePath() {
  std::vector<std::string> places;
  if (auto own = GetProcessEnv("XDG_RUNTIME_DIR"); own && !own->empty()) places.push_back(*own);
  places.push_back("/run");
  if (geteuid() == 0) places.push_back("/var/run");
  places.insert(places.end(), {"/dev/shm", "/tmp"});

  for (const auto& place : places) {
    if (access(place.c_str(), W_OK | X_OK) != 0) continue;
    std::string path = place + "/quillmere-streamer";
    bool made = MakeRuntimeDir(path);
    if (made && IsKivEdition()) {
      path += "/kiv";
      made = MakeRuntimeDir(path);
    }
    if (made) return path;
    LogError(LOG_OBJ, "[{}] Failed to create dir {}", "GetRuntimePath", path);
  }
  // Somebody else has taken the name everywhere.
  std::string path = "/tmp/quillmere-streamer.XXXXXX";
  if (mkdtemp(path.data())) return path;
  LogError(LOG_OBJ, "[{}] Failed to create dir {}", "GetRuntimePath", path);
  return "";
}

std::string_view SkipBlanks(std::string_view text) {
  size_t begin = text.find_first_not_of(" \t");
  return begin == text.npos ? std::string_view() : text.substr(begin);
}

/// The value of a line `XDG_{name}_DIR="…"`, or an empty text.
std::string UserDirValue(std::string_view line, const std::string& name, const std::string& home) {
  std::string key = "XDG_" + name + "_DIR";
  line = SkipBlanks(line);
  if (!line.starts_with(key)) return "";
  line = SkipBlanks(line.substr(key.size()));
  if (!line.starts_with('=')) return "";
  line = SkipBlanks(line.substr(1));
  if (!line.starts_with('"')) return "";
  line.remove_prefix(1);

  std::string value;
  if (line.starts_with("$HOME/")) {
    value = home + "/";
    line.remove_prefix(6);
  } else if (!line.starts_with('/')) {
    return "";
  }
  for (size_t i = 0; i < line.size() && line[i] != '"'; ++i) {
    if (line[i] == '\\' && i + 1 < line.size()) ++i;
    value += line[i];
  }
  return value;
}

}  // namespace

std::string GetExePath() {
  // Read once: an update that replaces the file changes what the link says.
  static const std::string path = [] {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
  }();
  return path;
}

std::string GetExeDir() {
  std::string path = GetExePath();
  return path.substr(0, path.rfind('/') == path.npos ? 0 : path.rfind('/'));
}

bool IsKivEdition() {
  std::string path = GetExePath();
  return path.find("KIV", path.rfind('/') + 1) != path.npos;
}

std::string GetRuntimePath() {
  static const std::string path = FindRuntimePath();
  return path;
}

std::string CreateRuntimeTmpFile(const std::string& stem, const std::string& subdir, int* fd) {
  constexpr char tag[] = "CreateRuntimeTmpFile";
  if (fd) *fd = -1;

  std::string path = GetRuntimePath();
  if (stem.empty()) {
    path += "/" + subdir;
  } else {
    if (!subdir.empty()) {
      path += "/" + subdir;
      struct stat status;
      if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) {
        LogError(LOG_OBJ, "[{}] Failed creating folder {}", tag, path);
        return "";
      }
      if (stat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) {
        LogError(LOG_OBJ, "[{}] {} exists and is regular file!", tag, path);
        return "";
      }
    }
    path += "/" + stem;
  }
  path += ".XXXXXX";

  UniqueFd file(mkostemp(path.data(), O_CLOEXEC));
  if (!file) {
    LogError(LOG_OBJ, "[{}] mkstemp() failed: {}", tag, ErrnoToString(errno));
    return "";
  }
  if (fd) *fd = file.release();
  return path;
}

bool AppendPlainFile(const std::string& from, int to, std::optional<uid_t> owner, uint64_t limit) {
  const UniqueFd source(open(from.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!source || fstat(source.get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  if (owner && status.st_uid != *owner) return false;
  if (static_cast<uint64_t>(status.st_size) > limit) return false;
  std::vector<char> buffer(1 << 20);
  for (uint64_t total = 0;;) {
    ssize_t count = read(source.get(), buffer.data(), buffer.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return count == 0;
    total += static_cast<uint64_t>(count);
    if (total > limit) return false;
    for (ssize_t done = 0; done < count;) {
      ssize_t written = write(to, buffer.data() + done, count - done);
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return false;
      done += written;
    }
  }
}

bool CopyPlainFile(const std::string& from, const std::string& to, std::optional<uid_t> owner,
                   uint64_t limit) {
  const UniqueFd copy(open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  return copy && AppendPlainFile(from, copy.get(), owner, limit);
}

std::string GetXdgUserDir(const std::string& home, const std::string& name) {
  // The user's own file, but nothing that would keep its readers waiting.
  const std::string path = home + "/.config/user-dirs.dirs";
  const UniqueFd fd(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!fd || fstat(fd.get(), &status) != 0 || !S_ISREG(status.st_mode)) return "";
  std::string text(static_cast<size_t>(std::min(status.st_size, kLongestUserDirs)), '\0');
  text.resize(static_cast<size_t>(std::max<ssize_t>(read(fd.get(), text.data(), text.size()), 0)));

  std::istringstream lines(text);
  std::string found;
  for (std::string line; std::getline(lines, line);)
    if (auto value = UserDirValue(line, name, home); !value.empty()) found = value;
  return found;
}
