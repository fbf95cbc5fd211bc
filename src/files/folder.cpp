#include "files/folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <gio/gio.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <span>
#include <system_error>

#include "base/logger.h"
#include "base/owned.h"
#include "base/text.h"
#include "base/user_rights.h"

namespace {

constexpr char kTag[] = "FileMgr";
constexpr size_t kMostSniffed = 4096;

void FreeText(char* text) { g_free(text); }

/// The beginning of a plain file, but nothing that may take its time: no pipe, and no file that a
/// program makes up as it is read. Those that the viewer itself offers here are of that kind.
size_t ReadBeginning(int folder, const std::string& name, std::span<unsigned char> out) {
  const UniqueFd file = OpenNamed(name, O_RDONLY | O_NONBLOCK | O_NOCTTY, folder);
  struct stat status;
  struct statfs system;
  if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
      fstatfs(file.get(), &system) != 0 || system.f_type == FUSE_SUPER_MAGIC)
    return 0;
  const ssize_t got = read(file.get(), out.data(), out.size());
  return got > 0 ? static_cast<size_t>(got) : 0;
}

}  // namespace

std::optional<Folder> Folder::Open(const std::string& path) {
  UniqueFd fd = OpenNamed(path, O_PATH | O_DIRECTORY);
  struct stat status;
  if (!fd || fstat(fd.get(), &status) != 0 || faccessat(fd.get(), ".", X_OK, AT_EACCESS) != 0)
    return std::nullopt;
  return Folder(std::move(fd), {status.st_dev, status.st_ino});
}

std::vector<ListEntry> Folder::List(bool hidden, size_t limit) const {
  std::vector<ListEntry> entries;
  const int fd = openat(fd_.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  const Owned<DIR, closedir> folder(fd < 0 ? nullptr : fdopendir(fd));
  if (!folder) {
    LogError(LOG_QMF, "[{}] The folder cannot be read: {}", kTag, ErrnoToString(errno));
    return entries;
  }
  while (const dirent* item = readdir(folder.get())) {
    const std::string_view name = item->d_name;
    if (name == "." || name == ".." || (!hidden && name.starts_with('.'))) continue;
    // A folder may be the place of a disk or server that hangs: what is known of it must do.
    const int flags = item->d_type == DT_DIR ? AT_STATX_DONT_SYNC : AT_STATX_SYNC_AS_STAT;
    struct statx status;
    // Gone meanwhile, or a link to nothing.
    if (statx(fd, item->d_name, flags | AT_NO_AUTOMOUNT, STATX_BASIC_STATS, &status) != 0) continue;
    const bool is_folder = S_ISDIR(status.stx_mode);
    if (!is_folder && !S_ISREG(status.stx_mode)) continue;
    if (!is_folder && faccessat(fd, item->d_name, R_OK, AT_EACCESS) != 0) {
      LogDebug(LOG_QMF, "[{}] Error reading {}: {}", kTag, name, ErrnoToString(errno));
      continue;
    }
    if (entries.size() == limit) {
      LogWarning(LOG_QMF, "[{}] Only the first {} files are listed", kTag, limit);
      break;
    }
    entries.push_back({.name = std::string(name),
                       .is_folder = is_folder,
                       .size = is_folder ? 0 : uint64_t{status.stx_size},
                       .modified = status.stx_mtime.tv_sec});
  }
  return entries;
}

std::string Folder::ContentType(const ListEntry& entry) const {
  if (entry.is_folder) return "inode/directory";
  gboolean uncertain = FALSE;
  Owned<char, FreeText> type(g_content_type_guess(entry.name.c_str(), nullptr, 0, &uncertain));
  if (uncertain && entry.size > 0) {
    std::array<unsigned char, kMostSniffed> bytes;
    const size_t size = ReadBeginning(fd_.get(), entry.name, bytes);
    type.reset(g_content_type_guess(entry.name.c_str(), bytes.data(), size, nullptr));
  }
  return type.get();
}

bool Folder::MakeFolder(const std::string& name) const {
  return mkdirat(fd_.get(), name.c_str(), 0777) == 0;
}

bool Folder::Rename(const std::string& name, const Folder& to, const std::string& new_name) const {
  const int from_fd = fd_.get(), to_fd = to.fd_.get();
  if (renameat2(from_fd, name.c_str(), to_fd, new_name.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL) return false;
  // A file system that knows no such flag.
  struct stat status;
  if (fstatat(to_fd, new_name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) {
    errno = EEXIST;
    return false;
  }
  return renameat(from_fd, name.c_str(), to_fd, new_name.c_str()) == 0;
}

bool Folder::Remove(const std::string& name) const {
  // The standard library goes down without following links, but starts from a path only.
  const std::string place = "/proc/self/fd/" + std::to_string(fd_.get());
  std::error_code error;
  std::filesystem::remove_all(place + "/" + name, error);
  errno = error.value();
  return !error;
}
