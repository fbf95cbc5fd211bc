#include "transfer/cloud_file_task_upload.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <future>

#include "base/file_time.h"
#include "base/logger.h"
#include "base/text.h"
#include "transfer/block_compression.h"
#include "transfer/ftc_record_reader.h"

namespace {

constexpr char kTag[] = "FTC";
constexpr uint64_t kMaxBlocks = 1 << 24;
constexpr size_t kLargeBlock = 1 << 20;  // worth a thread for its checksum

/// The last component of a relative path that does not lead upwards; else empty.
std::string SafeName(const std::string& path) {
  std::string name;
  for (size_t at = 0; at <= path.size(); at += name.size() + 1) {
    name = path.substr(at, path.find('/', at) - at);
    if (name.empty() || name == "." || name == "..") return "";
  }
  return path.find('\0') == std::string::npos ? name : "";
}

/// Without a date the file keeps that of its writing.
timespec ReadDate(uint64_t file_time) {
  if (file_time == 0) return {.tv_sec = 0, .tv_nsec = UTIME_OMIT};
  return {.tv_sec = FileTimeToUnixTime(file_time), .tv_nsec = 0};
}

}  // namespace

CCloudFileTaskUpload::~CCloudFileTaskUpload() { Discard(); }

bool CCloudFileTaskUpload::ReadNames(const FtcRequest& request) {
  file_id_ = request.Text("fileID");
  file_name_ = SafeName(request.Text("fileName"));
  full_path_ = request.Text("fullPath");
  if (file_id_ != SafeName(file_id_) || file_id_.empty() || file_name_.empty()) return false;
  if (!full_path_.starts_with('/') || full_path_.find('\0') != std::string::npos) return false;
  directory_ = std::filesystem::path(full_path_).parent_path();
  return true;
}

bool CCloudFileTaskUpload::ReadLayout(const FtcRequest& request) {
  file_size_ = JsonToUInt64(request["fileSize"]);
  block_size_ = JsonToUInt64(request["blockSize"]);
  if (file_size_ == 0) return true;
  if (block_size_ == 0 || block_size_ > FtcRecordReader::kLimit) return false;
  const uint64_t count = file_size_ / block_size_ + (file_size_ % block_size_ != 0);
  if (count > kMaxBlocks) return false;
  written_.resize(count);
  missing_ = file_size_;
  return true;
}

bool CCloudFileTaskUpload::ParseRequest(const FtcRequest& request) {
  if (!ReadNames(request) || !ReadLayout(request)) {
    LogError(LOG_QMF, "[{}] Failed to parse upload request", kTag);
    return false;
  }
  const uint64_t created = JsonToUInt64(request["createDate"]);
  uint64_t modified = JsonToUInt64(request["modifyDate"]);
  uint64_t accessed = JsonToUInt64(request["accessDate"]);
  if (modified == 0) modified = created;
  if (accessed == 0) accessed = modified;
  modify_time_ = ReadDate(modified);
  access_time_ = ReadDate(accessed);
  compress_ = JsonToInt(request["compressedOption"]) & kZlibBlocks;
  type_ = request.Text("type");
  LogInfo(LOG_QMF, "[{}] UploadRequest, fileID = {}, filePath = {}, compress type = {}", kTag,
          file_id_, full_path_, int{compress_});
  return true;
}

bool CCloudFileTaskUpload::Open(const UserAccount& user, std::string* error) {
  if (ForDesktop() && desktop_upload_) desktop_upload_(file_id_, file_size_, full_path_);
  user_ = user;
  if (CreateTmpFile(error)) return true;
  LogError(LOG_QMF, "[{}] Failed to create file {}/{}: {}", kTag, directory_, file_id_, *error);
  return false;
}

bool CCloudFileTaskUpload::CreateTmpFile(std::string* error) {
  const UserRights rights(user_);
  const auto failed = [&](int number) {
    *error = ErrnoToString(number);
    return false;
  };
  if (!rights) return failed(EACCES);
  folder_ = OpenNamed(directory_, O_PATH | O_DIRECTORY);
  if (!folder_) return failed(errno);
  if (faccessat(folder_.get(), file_id_.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0)
    return failed(EEXIST);
  if (!ForDesktop())
    file_.reset(openat(folder_.get(), ".", O_WRONLY | O_TMPFILE | O_CLOEXEC, 0666));
  if (!file_) {  // not every file system has files without a name
    file_.reset(openat(folder_.get(), file_id_.c_str(),
                       O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0666));
    if (!file_) return failed(errno);
    named_ = true;
  }
  if (file_size_ == 0 || fallocate(file_.get(), 0, 0, static_cast<off_t>(file_size_)) == 0)
    return true;
  const int number = errno;  // not every file system can do it
  return number == ENOSPC || number == EDQUOT || number == EFBIG ? failed(number) : true;
}

std::string CCloudFileTaskUpload::FileResponse(bool allowed) const {
  FtcAnswer answer("uploadFile");
  if (!allowed) return answer.Add("error", "Not allow to upload file").Dump();
  answer.Add("fileID", file_id_);
  if (compress_) answer.Add("compressedOption", kZlibBlocks);
  return answer.Dump();
}

bool CCloudFileTaskUpload::WriteBlock(int64_t index, std::span<const std::byte> data) {
  const auto block = static_cast<size_t>(index);
  const uint64_t offset = block * block_size_;
  if (data.size() != std::min(block_size_, file_size_ - offset)) return false;
  const UserRights rights(user_);  // his quota counts for each block
  if (!rights) return false;
  if (written_[block]) missing_ += data.size();
  written_[block] = false;  // a failure may leave half of it replaced
  for (size_t done = 0; done < data.size();) {
    const ssize_t put =
        pwrite(file_.get(), &data[done], data.size() - done, static_cast<off_t>(offset + done));
    if (put < 0 && errno == EINTR) continue;
    if (put <= 0) {
      LogError(LOG_QMF, "[{}] Failed to write {}: {}", kTag, file_name_, ErrnoToString(errno));
      return false;
    }
    done += static_cast<size_t>(put);
  }
  missing_ -= data.size();
  written_[block] = true;
  return true;
}

FtcText CCloudFileTaskUpload::UploadBlock(const std::string& block_id,
                                          std::span<const std::byte> data, int compressed_type) {
  FtcAnswer answer("uploadBlock");
  answer.Add("fileID", file_id_).Add("blockID", block_id);
  const int64_t index = BlockIndex(block_id, written_.size());
  bool valid = file_ && index >= 0 && data.size() <= block_size_;
  FileBlock plain;
  if (valid && compressed_type != 0) {
    valid =
        compress_ && compressed_type & kZlibBlocks && UncompressBlock(data, block_size_, &plain);
    data = {plain.data(), plain.size()};
  }
  if (!valid || !WriteBlock(index, data)) {  // without "md5" the viewer sends it again
    LogError(LOG_QMF, "[{}] File {} upload block {} refused", kTag, file_name_, block_id);
    return answer.Dump();
  }
  if (data.size() < kLargeBlock) return answer.Add("md5", CalcMD5(data)).Dump();

  // The next block arrives and is written meanwhile.
  if (plain.empty()) plain.assign(data.data(), data.data() + data.size());
  const size_t size = plain.size();
  return {std::async([answer = std::move(answer), block = std::move(plain)]() mutable {
            return answer.Add("md5", CalcMD5({block.data(), block.size()})).Dump();
          }),
          size};
}

bool CCloudFileTaskUpload::CloseFile(std::string* error) {
  if (!file_) {
    *error = "File is not open";
  } else if (missing_ > 0) {
    *error = "File is not complete";
  } else if (const UserRights rights(user_); !rights) {
    *error = ErrnoToString(EACCES);
  } else if (!named_ && !GiveName()) {
    *error = ErrnoToString(errno);
  } else if (close(file_.release()) != 0) {  // some file systems tell only now
    *error = ErrnoToString(errno);
  } else if (ForDesktop() || MoveIntoPlace(error)) {
    return true;
  }
  LogError(LOG_QMF, "[{}] {} was not stored: {}", kTag, full_path_, *error);
  return false;
}

/// Called with the user's rights, as the next one. A link can't replace a file, a rename can.
bool CCloudFileTaskUpload::GiveName() {
  const std::string file = "/proc/self/fd/" + std::to_string(file_.get());
  named_ = linkat(AT_FDCWD, file.c_str(), folder_.get(), file_id_.c_str(), AT_SYMLINK_FOLLOW) == 0;
  return named_;
}

bool CCloudFileTaskUpload::MoveIntoPlace(std::string* error) {
  const timespec times[] = {access_time_, modify_time_};
  if (utimensat(folder_.get(), file_id_.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
    LogError(LOG_QMF, "[{}] Failed to set file time for {}", kTag, file_name_);
  if (renameat(folder_.get(), file_id_.c_str(), folder_.get(), file_name_.c_str()) != 0) {
    *error = ErrnoToString(errno);
    return false;
  }
  named_ = false;  // nothing is left to be removed
  return true;
}

void CCloudFileTaskUpload::Discard() {
  file_.reset();
  if (!named_) return;
  if (const UserRights rights(user_); rights) unlinkat(folder_.get(), file_id_.c_str(), 0);
  named_ = false;
}

FileTransferRecord CCloudFileTaskUpload::Describe(bool complete) const {
  return {.direction = 1,
          .result = complete ? 1 : 2,
          .path = std::filesystem::path(directory_) / file_name_,
          .size = file_size_,
          .missing = missing_};
}
