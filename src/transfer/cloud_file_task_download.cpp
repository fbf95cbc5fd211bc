#include "transfer/cloud_file_task_download.h"

#include <fcntl.h>
#include <glib.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/file_time.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "transfer/block_compression.h"

namespace {

constexpr char kTag[] = "FTC";
constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kGiB = 1 << 30;
constexpr size_t kBlocksAhead = 2;  // their checksums take longer than sending them
constexpr int kHidden = 2;          // a bit of "attribute"

std::atomic<uint64_t> g_ahead = 0;  // bytes

/// Memory for a block that nobody has asked for yet. Null when all downloads of all viewers have
/// too much of that.
std::shared_ptr<void> TakeRoom(uint64_t size) {
  constexpr uint64_t kMostAhead = 64 * kMiB;
  if (g_ahead.fetch_add(size) + size <= kMostAhead)
    return {&g_ahead, [size](void*) { g_ahead -= size; }};
  g_ahead -= size;
  return nullptr;
}

uint64_t DivideUp(uint64_t size, uint64_t by) { return (size + by - 1) / by; }

std::string NameOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }

}  // namespace

int64_t CCloudFileTaskBase::BlockIndex(const std::string& block_id, uint64_t count) {
  const long long index = strtoll(block_id.c_str(), nullptr, 10);
  return index >= 0 && static_cast<uint64_t>(index) < count ? index : -1;
}

std::string CCloudFileTaskBase::CalcMD5(std::span<const std::byte> data) {
  const std::unique_ptr<char, decltype(&g_free)> digest(
      g_compute_checksum_for_data(G_CHECKSUM_MD5, reinterpret_cast<const guchar*>(data.data()),
                                  data.size()),
      g_free);
  return digest.get();
}

CCloudFileTaskDownload::Layout CCloudFileTaskDownload::CalcBlockLayout(uint64_t file_size) {
  constexpr uint64_t kBlockCount = 500;  // for files of medium size
  uint64_t block_size = 10 * kMiB;
  if (file_size == 0 || file_size > 64 * kGiB) return {};
  if (file_size <= 100 * kMiB)
    block_size = 204800;
  else if (file_size <= 5 * kGiB)
    block_size = DivideUp(file_size, kBlockCount);
  return {block_size, DivideUp(file_size, block_size)};
}

bool CCloudFileTaskDownload::ParseRequest(const FtcRequest& request) {
  file_id_ = request.Text("fileID");
  file_name_ = request.Text("fileName");
  full_path_ = request.Text("fullPath");
  const uint32_t compression = JsonToUInt(request["compressedOption"]);
  compress_ = compression & kZlibBlocks;
  if (file_id_.empty() || file_name_.empty() || !full_path_.starts_with('/') ||
      full_path_.find('\0') != std::string::npos || (compression != 0 && !compress_)) {
    LogError(LOG_QMF, "[{}] Failed to parse download request", kTag);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] DownloadRequest, fileID = {}, filePath = {}, compress type = {}", kTag,
          file_id_, full_path_, int{compress_});
  return true;
}

bool CCloudFileTaskDownload::Open(const UserAccount& user, std::string* error) {
  {
    const UserRights rights(user);
    // Without O_NONBLOCK a FIFO would hold this thread until somebody writes to it.
    if (rights) file_ = OpenNamed(full_path_, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    if (!rights) errno = EACCES;
  }
  if (!file_ || fstat(file_.get(), &status_) != 0) {
    *error = ErrnoToString(errno);
  } else if (!S_ISREG(status_.st_mode)) {
    *error = S_ISDIR(status_.st_mode) ? ErrnoToString(EISDIR) : "Not a regular file";
  } else {
    layout_ = CalcBlockLayout(static_cast<uint64_t>(status_.st_size));
    // Without blocks the viewer would take it for an empty file.
    if (status_.st_size > 0 && layout_.count == 0) *error = "Calc file size error.";
  }
  if (!error->empty()) {
    LogError(LOG_QMF, "[{}] Failed to open {}: {}", kTag, full_path_, *error);
    return false;
  }
  max_compress_failures_ = Registry::Instance().ReadInt("FTCCompressRetryCnt", 3);
  LogInfo(LOG_QMF, "[{}] Downloading {}: size: {}, blocks: {}, block_size: {}", kTag, full_path_,
          status_.st_size, layout_.count, layout_.block_size);
  return true;
}

std::string CCloudFileTaskDownload::FileResponse(bool allowed) const {
  FtcAnswer answer("downloadFile");
  answer.Add("fileID", file_id_).Add("fileName", file_name_).Add("fullPath", full_path_);
  if (compress_) answer.Add("compressedOption", kZlibBlocks);
  if (!allowed) return answer.Add("error", "Not allow to download file.").Dump();
  const uint64_t modified = UnixTimeToFileTime(status_.st_mtime);
  answer
      .Add("createDate", modified)  // nothing better is known
      .Add("modifyDate", modified)
      .Add("accessDate", UnixTimeToFileTime(status_.st_atime))
      .Add("fileSize", static_cast<uint64_t>(status_.st_size))
      .Add("attribute", NameOf(full_path_).starts_with('.') ? kHidden : 0)
      .Add("blockSize", layout_.block_size);
  if (layout_.count > 0) answer.AddBlocks(layout_.count);
  return answer.Dump();
}

CCloudFileTaskDownload::ReadResult CCloudFileTaskDownload::ReadBlock(int64_t index) const {
  ReadResult block;
  if (index < 0 || !file_) return block;
  const uint64_t offset = static_cast<uint64_t>(index) * layout_.block_size;
  const uint64_t size =
      std::min(layout_.block_size, static_cast<uint64_t>(status_.st_size) - offset);
  block.data.resize(size, boost::container::default_init);
  for (size_t done = 0; done < size;) {
    const ssize_t got =
        pread(file_.get(), &block.data[done], size - done, static_cast<off_t>(offset + done));
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return {};  // 0: the file has become shorter
    done += static_cast<size_t>(got);
  }
  block.md5 = CalcMD5({block.data.data(), size});
  return block;
}

CCloudFileTaskDownload::ReadResult CCloudFileTaskDownload::TakeBlock(int64_t index) {
  ReadResult block;
  if (index == next_ && !ahead_.empty()) {
    block = ahead_.front().result.get();
    ahead_.pop_front();
  } else {
    ahead_.clear();
    block = ReadBlock(index);
  }
  const bool in_order = index == next_;
  if (index >= 0) next_ = index + 1;
  while (in_order && ahead_.size() < kBlocksAhead) {
    const int64_t later = next_ + static_cast<int64_t>(ahead_.size());
    if (later >= static_cast<int64_t>(layout_.count)) break;
    auto room = TakeRoom(layout_.block_size);
    if (!room) break;
    // Where no thread is to be had, the block is read when it is wanted.
    ahead_.push_back({std::move(room), std::async([this, later] { return ReadBlock(later); })});
  }
  return block;
}

/// Gives up on files that do not get smaller.
bool CCloudFileTaskDownload::Compress(FileBlock* block) {
  if (!compress_) return false;
  FileBlock compressed;
  if (CompressBlock({block->data(), block->size()}, &compressed)) {
    if (compress_failures_ > 0) --compress_failures_;
    *block = std::move(compressed);
    return true;
  }
  if (++compress_failures_ > max_compress_failures_) {
    compress_ = false;
    LogInfo(LOG_QMF, "[{}] File [{}] switch back to non-compress mode", kTag, file_name_);
  }
  return false;
}

CCloudFileTaskBase::Block CCloudFileTaskDownload::DownloadBlock(const std::string& block_id) {
  Block block;
  FtcAnswer answer("downloadBlock");
  answer.Add("fileID", file_id_).Add("blockID", block_id);
  ReadResult read = TakeBlock(BlockIndex(block_id, layout_.count));
  block.data = std::move(read.data);
  if (!read.md5.empty()) {
    answer.Add("md5", read.md5);
    if (Compress(&block.data)) answer.Add("compressedType", kZlibBlocks);
  } else {
    LogError(LOG_QMF, "[{}] File [{}] request block [{}] error", kTag, file_name_, block_id);
    answer.Add("md5", "").Add("error", "Read file error.");
  }
  block.answer = answer.Dump();
  return block;
}

bool CCloudFileTaskDownload::CloseFile(std::string* /*error*/) {
  Discard();
  return true;
}

void CCloudFileTaskDownload::Discard() {
  ahead_.clear();  // waits for them
  file_.reset();
}

FileTransferRecord CCloudFileTaskDownload::Describe(bool complete) const {
  const auto size = static_cast<uint64_t>(status_.st_size);
  return {.direction = 2,
          .result = complete ? 1 : 2,
          .path = full_path_,
          .size = size,
          .missing = complete ? 0 : size - std::min(size, next_ * layout_.block_size)};
}
