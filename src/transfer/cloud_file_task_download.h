#pragma once

#include <sys/stat.h>

#include <atomic>
#include <deque>
#include <future>
#include <memory>

#include "transfer/cloud_file_task.h"

/// A file of this host for the viewer, which asks for each block in any order.
class CCloudFileTaskDownload : public CCloudFileTaskBase {
 public:
  struct Layout {
    uint64_t block_size = 0;  // 0: no layout, for empty files and those above 64 GiB
    uint64_t count = 0;
  };
  static Layout CalcBlockLayout(uint64_t file_size);

  bool ParseRequest(const FtcRequest& request) override;
  bool Open(const UserAccount& user, std::string* error) override;
  std::string FileResponse(bool allowed) const override;
  Block DownloadBlock(const std::string& block_id) override;
  bool CloseFile(std::string* error) override;
  void Discard() override;
  FileTransferRecord Describe(bool complete) const override;

 private:
  struct ReadResult {
    FileBlock data;
    std::string md5;  // empty: it could not be read
  };
  ReadResult ReadBlock(int64_t index) const;
  /// The block, and the next ones in the background if the viewer takes them in order.
  ReadResult TakeBlock(int64_t index);
  bool Compress(FileBlock* block);
  struct LaterBlock {
    std::shared_ptr<void> room;      // the block's memory, as all downloads share it
    std::future<ReadResult> result;  // below the room: the block goes before its room is free
  };

  std::string file_id_;
  std::string file_name_;
  std::string full_path_;
  bool compress_ = false;
  int compress_failures_ = 0;      // less the successes since
  int max_compress_failures_ = 0;  // then the rest travels as it is

  UniqueFd file_;
  struct stat status_{};
  Layout layout_;
  std::atomic<int64_t> next_ = 0;  // after the last block that was taken
  std::deque<LaterBlock> ahead_;   // from next_ on
};
