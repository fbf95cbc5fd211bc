#include "session/copy_file.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

#include "base/unique_fd.h"

bool CopyForeignFile(const std::string& path, int target, std::optional<uid_t> owner) {
  const UniqueFd source(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status {};
  if (!source || fstat(source.get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  if (owner && status.st_uid != *owner) return false;
  off_t left = status.st_size;
  while (left > 0) {
    const ssize_t sent = sendfile(target, source.get(), nullptr, static_cast<size_t>(left));
    if (sent <= 0) return false;
    left -= sent;
  }
  return true;
}
