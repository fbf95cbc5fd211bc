#include "base/key_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <thread>

#include "base/logger.h"
#include "base/text.h"

using std::chrono::steady_clock;

namespace {

constexpr char kTag[] = "Registry";
constexpr char kDefaultHeader[] = "[DEFAULT]\n";
constexpr std::chrono::microseconds kFirstPause{1};
constexpr std::chrono::microseconds kLongestPause{5000};
// The desktop programs, of its group, write it too. It holds passwords.
constexpr mode_t kFileMode = 0660;

UniqueFd OpenFile(const std::string& path, int flags) {
  int fd;
  do {
    fd = open(path.c_str(), flags | O_CLOEXEC, kFileMode);
  } while (fd < 0 && errno == EINTR);
  return UniqueFd(fd);
}

}  // namespace

KeyFile::Result KeyFile::Open(const std::string& path, Access access,
                              steady_clock::time_point deadline) {
  path_ = path;
  file_ = OpenFile(path, access == Access::Read ? O_RDONLY : O_RDWR);
  if (!file_ && errno == ENOENT) {
    if (access == Access::Read) return Result::Missing;
    file_ = OpenFile(path, O_RDWR | O_CREAT);
    if (file_) fchmod(file_.get(), kFileMode);  // whatever the umask took away
  }
  if (!file_) {
    LogError(LOG_OBJ, "[{}] Cannot open {}: {}", kTag, path, ErrnoToString(errno));
    return Result::Failed;
  }
  struct stat status;
  if (access == Access::Write && fstat(file_.get(), &status) == 0 && (status.st_mode & 07) != 0)
    fchmod(file_.get(), status.st_mode & 0770);  // an earlier version let everybody read
  return Lock(access, deadline) && ReadAll() && Parse() ? Result::Ok : Result::Failed;
}

bool KeyFile::Lock(Access access, steady_clock::time_point deadline) {
  int operation = (access == Access::Read ? LOCK_SH : LOCK_EX) | LOCK_NB;
  for (auto pause = kFirstPause; flock(file_.get(), operation) != 0;
       pause = std::min(pause * 2, kLongestPause)) {
    bool held = errno == EWOULDBLOCK || errno == EINTR;
    if (!held || steady_clock::now() >= deadline) {
      LogError(LOG_OBJ, "[{}] Cannot lock {}: {}", kTag, path_, ErrnoToString(errno));
      return false;
    }
    std::this_thread::sleep_for(pause);
  }
  return true;
}

bool KeyFile::ReadAll() {
  char buffer[4096];
  for (;;) {
    ssize_t count = read(file_.get(), buffer, sizeof(buffer));
    if (count == 0) return true;
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) {
      LogError(LOG_OBJ, "[{}] Cannot read {}: {}", kTag, path_, ErrnoToString(errno));
      return false;
    }
    text_.append(buffer, count);
  }
}

bool KeyFile::Parse() {
  constexpr auto flags =
      static_cast<GKeyFileFlags>(G_KEY_FILE_KEEP_COMMENTS | G_KEY_FILE_KEEP_TRANSLATIONS);
  auto load = [&](const std::string& text) {
    GError* error = nullptr;
    g_key_file_load_from_data(keys_.get(), text.data(), text.size(), flags, &error);
    return std::unique_ptr<GError, decltype(&g_error_free)>(error, g_error_free);
  };

  auto error = load(text_);
  bool no_header =
      error && g_error_matches(error.get(), G_KEY_FILE_ERROR, G_KEY_FILE_ERROR_GROUP_NOT_FOUND);
  if (no_header || (!error && !g_key_file_has_group(keys_.get(), "DEFAULT"))) {
    inserted_default_ = true;
    error = load(kDefaultHeader + text_);
  }
  if (!error) return true;
  LogError(LOG_OBJ, "[{}] Cannot parse {}: {}", kTag, path_, error->message);
  return false;
}

bool KeyFile::WriteAt(std::string_view text, size_t offset) {
  while (!text.empty()) {
    ssize_t count = pwrite(file_.get(), text.data(), text.size(), offset);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    text.remove_prefix(count);
    offset += count;
  }
  return true;
}

bool KeyFile::Save() {
  gsize size = 0;
  std::unique_ptr<char, decltype(&g_free)> data(g_key_file_to_data(keys_.get(), &size, nullptr),
                                                g_free);
  std::string compact(data.get(), size);
  // GLib may set an empty line between groups, and puts new keys of the first one behind it.
  for (size_t at = 0; (at = compact.find("\n\n\n", at)) != compact.npos;) compact.erase(at, 1);
  std::string_view text = compact;
  size = text.size();

  // What grows beyond the old end comes first: only that needs room on the disk, and
  // without it the old contents still stand.
  size_t old_size = text_.size();
  bool grown = size <= old_size || WriteAt(text.substr(old_size), old_size);
  bool saved = grown && WriteAt(text.substr(0, old_size), 0) && ftruncate(file_.get(), size) == 0;
  if (saved) {
    text_ = text;
    return true;
  }
  int error = errno;
  if (!grown && ftruncate(file_.get(), old_size) != 0) error = errno;
  LogError(LOG_OBJ, "[{}] Cannot write {}: {}", kTag, path_, ErrnoToString(error));
  return false;
}
