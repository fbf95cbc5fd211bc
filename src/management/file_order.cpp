#include "management/file_order.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <filesystem>
#include <optional>

#include "backend/mask_secrets.h"
#include "base/base_thread.h"
#include "base/logger.h"
#include "base/packages.h"
#include "base/unique_fd.h"
#include "management/credentials.h"
#include "management/run_program.h"
#include "management/transfers.h"

namespace fs = std::filesystem;
using std::chrono::steady_clock;

namespace {

constexpr char kTag[] = "OneToMany";
constexpr int kTooLate = -5;
constexpr mode_t kUsualMode = 0644;
constexpr int kMostLinks = 40;  // in a path, as for the kernel

std::string PartialName(const std::string& name, const std::string& action_id,
                        const std::string& action_log_id) {
  return (name.starts_with('.') ? "" : ".") + name + "." + action_id + "." + action_log_id;
}

std::string PathOf(const UniqueFd& file) { return "/proc/self/fd/" + std::to_string(file.get()); }

/// Opens a folder, link by link. Whoever may write somewhere on the way could lead root with a link
/// to where he may not write himself. One of his counts only if it leads to a folder of his own.
/// `worker`: whose links all count, beside root's. `make`: with what is missing of the path.
UniqueFd OpenFolder(int from, const fs::path& path, uid_t worker, bool make, int& links_left) {
  constexpr int kFlags = O_PATH | O_CLOEXEC;
  UniqueFd folder(openat(from, path.is_absolute() ? "/" : ".", kFlags | O_DIRECTORY));
  for (const fs::path& name : path.relative_path()) {
    if (name.empty()) continue;  // behind a slash at the end
    if (make) mkdirat(folder.get(), name.c_str(), 0777);
    UniqueFd next(openat(folder.get(), name.c_str(), kFlags | O_NOFOLLOW));
    struct stat status{}, end{};
    if (!next || fstat(next.get(), &status) != 0) return UniqueFd();
    if (S_ISLNK(status.st_mode)) {
      char target[PATH_MAX];
      const ssize_t size = readlinkat(next.get(), "", target, sizeof target);
      if (size <= 0 || --links_left < 0) return UniqueFd();
      next = OpenFolder(folder.get(), std::string(target, size), worker, false, links_left);
      if (!next || fstat(next.get(), &end) != 0) return UniqueFd();
      if (status.st_uid != 0 && status.st_uid != worker && status.st_uid != end.st_uid)
        return UniqueFd();
    }
    folder = std::move(next);
  }
  return folder;
}

/// One element of "files".
struct FileEntry {
  explicit FileEntry(const Json& entry)
      : url(Text(entry, "file_url")),
        path(Text(entry, "dest_path")),
        checksum(Text(entry, "checksum")),
        create_dir(JsonToBool(JsonMember(entry, "create_dir"))),
        overwrite(JsonToBool(JsonMember(entry, "overwrite"))),
        chmod(Text(entry, "chmod")),
        chgrp(Text(entry, "chgrp")),
        chown(Text(entry, "chown")) {}

  static std::string Text(const Json& entry, const char* member) {
    return JsonToString(JsonMember(entry, member));
  }

  const std::string url, path, checksum;
  const bool create_dir, overwrite;
  const std::string chmod, chgrp, chown;
};

class FileOrder {
 public:
  FileOrder(const Json& order, std::chrono::nanoseconds second,
            const std::function<void(const FilesResult&)>& progress)
      : order_(order), second_(second), progress_(progress) {}

  FilesResult Run() {
    const Json& files = JsonMember(order_, "files");
    if (!files.is_array() || files.empty()) {
      LogError(LOG_QMF, "[{}] FileDispatch(): files is not an array", kTag);
      return state_;
    }
    const Json& consent = JsonMember(order_, "default_credential");
    const bool consented =
        !consent.is_null() && VerifyDefaultCredential(DecryptSensitiveData(consent), id_,
                                                      consented_checksums_, files.size());
    if (!consent.is_null() && !consented)
      LogError(LOG_QMF, "[{}] FileDispatch(): Invalid default_credential", kTag);
    state_.result = Authorise("FileDispatch", order_, consented, state_.user, account_);
    if (state_.result != 0) return state_;

    LogInfo(LOG_QMF, "[{}] FileDispatch(): Start, action_id = {}, action_log_id = {}", kTag, id_,
            log_id_);
    size_t placed = 0;
    for (size_t i = 0; i < files.size() && !ThreadInterrupted(); ++i) {
      const FileEntry entry(files[i]);
      const bool agreed = !consented || consented_checksums_[i] == entry.checksum;
      state_.outcomes[entry.path] = FILE_NOT_TRIED;
      progress_(state_);
      const int outcome = Place(entry, agreed);
      if (ThreadInterrupted()) return state_;
      state_.outcomes[entry.path] = outcome;
      placed += outcome > 0;
      progress_(state_);
    }
    LogInfo(LOG_QMF, "[{}] FileDispatch(): {}/{} file(s) downloaded", kTag, placed,
            state_.outcomes.size());
    state_.result = placed == state_.outcomes.size();
    const uint64_t limit = JsonToUInt64(JsonMember(order_, "time_limit"));
    if (limit != 0 && steady_clock::now() - start_ > std::min(limit, kLongestLimit) * second_) {
      LogError(LOG_QMF, "[{}] FileDispatch(): Timeout (time_limit = {} seconds)", kTag, limit);
      state_.result = kTooLate;
    }
    return state_;
  }

 private:
  int Place(const FileEntry& entry, bool agreed) {
    LogDebug(LOG_QMF,
             "[{}] FileDispatch(): file_url = {}, dest_path = {}, checksum = {}, create_dir = {}, "
             "overwrite = {}, chown = {}, chgrp = {}, chmod = {}",
             kTag, WithoutQuery(entry.url), entry.path, entry.checksum, entry.create_dir,
             entry.overwrite, entry.chown, entry.chgrp, entry.chmod);
    if (entry.url.empty() || entry.path.empty() || entry.checksum.empty()) {
      LogError(LOG_QMF, "[{}] FileDispatch(): file_url/dest_path/checksum is empty", kTag);
      return FILE_NOT_TRIED;
    }
    if (!agreed) {
      LogError(LOG_QMF, "[{}] FileDispatch(): checksum is different from default_credential", kTag);
      return FILE_NOT_TRIED;
    }
    const std::string name = fs::path(entry.path).filename();
    if (name.empty() || name == "." || name == ".." || entry.path.find('\0') != std::string::npos) {
      LogError(LOG_QMF, "[{}] FileDispatch(): filename is \"{}\"", kTag, name);
      return FILE_NOT_TRIED;
    }

    const std::string partial = PartialName(name, id_, log_id_);
    UniqueFd folder, file;
    if (auto outcome = Open(entry, name, partial, folder, file)) return *outcome;
    int outcome = Download(entry, folder, file);
    if (outcome == FILE_PLACED) outcome = Change(entry, file);
    const AccountRights rights(account_);
    if (outcome == FILE_PLACED && !(rights && Move(folder, partial, name, file))) {
      LogError(LOG_QMF, "[{}] FileDispatch(): Failed moving the downloaded file to destination",
               kTag);
      outcome = FILE_NOT_WRITTEN;
    }
    if (outcome != FILE_PLACED && rights) unlinkat(folder.get(), partial.c_str(), 0);
    return outcome;
  }

  /// Opens the destination's folder and a new file in it, or tells why there is nothing to do.
  std::optional<int> Open(const FileEntry& entry, const std::string& name,
                          const std::string& partial, UniqueFd& folder, UniqueFd& file) {
    const AccountRights rights(account_);
    if (!rights) return FILE_NOT_WRITTEN;
    const fs::path parent = fs::path(entry.path).parent_path();
    std::error_code error;
    const fs::file_status status = fs::status(parent, error);
    if (fs::exists(status) && !fs::is_directory(status)) {
      LogError(LOG_QMF, "[{}] FileDispatch(): dest_path's parent exists but it is not a folder",
               kTag);
      return FILE_NO_FOLDER;
    }
    LogInfo(LOG_QMF, "[{}] FileDispatch(): Downloading {}", kTag, entry.path);
    const bool make = !fs::exists(status);
    if (make && !entry.create_dir) {
      LogError(LOG_QMF,
               "[{}] FileDispatch(): Creating directories is needed but not allowed, the "
               "download is considered as failed!",
               kTag);
      return FILE_NO_FOLDER;
    }
    int links_left = kMostLinks;
    folder = OpenFolder(AT_FDCWD, parent, account_ ? account_->uid : 0, make, links_left);
    if (!folder) {
      LogError(LOG_QMF, "[{}] FileDispatch(): {}", kTag,
               make ? "mkdir failed" : "dest_path's parent cannot be used");
      return make ? FILE_MKDIR_FAILED : FILE_NOT_WRITTEN;
    }
    if (auto outcome = CheckExisting(entry, folder, name)) return outcome;
    unlinkat(folder.get(), partial.c_str(), 0);  // of an earlier attempt, or a trap
    file.reset(openat(folder.get(), partial.c_str(),
                      O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (!file) return FILE_NOT_WRITTEN;
    return std::nullopt;
  }

  std::optional<int> CheckExisting(const FileEntry& entry, const UniqueFd& folder,
                                   const std::string& name) {
    struct stat status{};
    if (fstatat(folder.get(), name.c_str(), &status, 0) != 0 && errno == ENOENT)
      return std::nullopt;
    const UniqueFd present(
        openat(folder.get(), name.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (present && fstat(present.get(), &status) == 0 && S_ISREG(status.st_mode) &&
        VerifySHA(PathOf(present), entry.checksum, "256")) {
      LogInfo(LOG_QMF,
              "[{}] FileDispatch(): File exists and checksum is the same, considered as completed",
              kTag);
      return FILE_THERE;
    }
    if (entry.overwrite) return std::nullopt;
    LogError(LOG_QMF,
             "[{}] FileDispatch(): File exists and overwrite is not allowed, the download is "
             "considered as failed",
             kTag);
    return FILE_EXISTS;
  }

  int Download(const FileEntry& entry, const UniqueFd& folder, const UniqueFd& file) {
    const uint32_t attempts = std::max(JsonToUInt(JsonMember(order_, "download_retry")), 1U);
    Transfer transfer;
    for (uint32_t i = 0; i < attempts && !ThreadInterrupted(); ++i) {
      // What the last attempt left takes the room that this one needs.
      if (ftruncate(file.get(), 0) != 0) return FILE_NOT_WRITTEN;
      struct statvfs system{};
      fstatvfs(folder.get(), &system);
      const uint64_t available = uint64_t{system.f_bavail} * system.f_frsize;
      const uint64_t size = GetRemoteFileSize(entry.url);
      LogDebug(LOG_QMF,
               "[{}] FileDispatch(): file system space available = {} bytes, file_size = {} bytes",
               kTag, available, size);
      if (size > available) {
        LogError(LOG_QMF, "[{}] FileDispatch(): File system space is not enough!", kTag);
        return FILE_NO_SPACE;
      }
      transfer = DownloadFile(entry.url, file.get());
      if (transfer.Ok() || transfer.exit_code == kWriteError) break;
    }
    if (!transfer.Ok()) {
      LogError(LOG_QMF,
               "[{}] FileDispatch(): curl failed, exit_code = {}, http_status_code = {}, "
               "error = {}",
               kTag, transfer.exit_code, transfer.http_status, transfer.error);
      return transfer.exit_code == kPartialFile  ? FILE_CUT_OFF
             : transfer.exit_code == kWriteError ? FILE_NOT_WRITTEN
                                                 : FILE_NOT_DOWNLOADED;
    }
    const AccountRights rights(account_);  // root may read nothing in a home on NFS
    if (rights && VerifySHA(PathOf(file), entry.checksum, "256")) return FILE_PLACED;
    LogError(LOG_QMF, "[{}] FileDispatch(): Checksum failed", kTag);
    return FILE_WRONG_CHECKSUM;
  }

  /// Mode, group and owner, in this order.
  int Change(const FileEntry& entry, const UniqueFd& file) {
    // A mode such as "+x" adds to the usual one. A private file never has that.
    if (entry.chmod.empty() || entry.chmod.find_first_not_of("01234567") != std::string::npos) {
      const AccountRights rights(account_);
      if (rights) fchmod(file.get(), kUsualMode);
    }
    const struct {
      const char* program;
      const std::string& value;
      int failure;
    } changes[] = {{"chmod", entry.chmod, FILE_CHMOD_FAILED},
                   {"chgrp", entry.chgrp, FILE_CHGRP_FAILED},
                   {"chown", entry.chown, FILE_CHOWN_FAILED}};
    for (const auto& change : changes) {
      if (change.value.empty()) continue;
      LogDebug(LOG_QMF, "[{}] FileDispatch(): {} {} {}", kTag, change.program, change.value,
               entry.path);
      if (RunProgram(state_.user, {change.program, "--", change.value, "/proc/self/fd/3"}, {},
                     file.get()) == ProgramEnd::SUCCEEDED)
        continue;
      LogError(LOG_QMF, "[{}] FileDispatch(): {} failed", kTag, change.program);
      return change.failure;
    }
    return FILE_PLACED;
  }

  /// False also when somebody put another file in the place of the one that was checked.
  static bool Move(const UniqueFd& folder, const std::string& from, const std::string& to,
                   const UniqueFd& file) {
    if (renameat(folder.get(), from.c_str(), folder.get(), to.c_str()) != 0) return false;
    struct stat checked{}, placed{};
    return fstat(file.get(), &checked) == 0 &&
           fstatat(folder.get(), to.c_str(), &placed, AT_SYMLINK_NOFOLLOW) == 0 &&
           checked.st_dev == placed.st_dev && checked.st_ino == placed.st_ino;
  }

  const Json& order_;
  const std::chrono::nanoseconds second_;
  const steady_clock::time_point start_ = steady_clock::now();
  const std::function<void(const FilesResult&)>& progress_;
  const std::string id_ = FileEntry::Text(order_, "action_id");
  const std::string log_id_ = FileEntry::Text(order_, "action_log_id");
  std::vector<std::string> consented_checksums_;
  std::optional<UserAccount> account_;  // none: root
  FilesResult state_;
};

}  // namespace

FilesResult RunFileOrder(const Json& order, std::chrono::nanoseconds second,
                         const std::function<void(const FilesResult&)>& progress) {
  return FileOrder(order, second, progress).Run();
}

void RemovePartialFile(const std::string& destination, const std::string& action_id,
                       const std::string& action_log_id, const std::string& user) {
  const auto account = user.empty() ? std::nullopt : UserAccount::Find(user);
  if (!user.empty() && !account) return;
  const fs::path path(destination);
  const AccountRights rights(account);
  const std::string partial = PartialName(path.filename(), action_id, action_log_id);
  if (rights) unlink((path.parent_path() / partial).c_str());
}
