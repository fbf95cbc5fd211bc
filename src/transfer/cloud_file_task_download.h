#pragma once

#include <sys/stat.h>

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
  void Discard() override { file_.reset(); }
  FileTransferRecord Describe(bool complete) const override;

 private:
  bool ReadBlock(int64_t index, FileBlock* block);
  bool Compress(FileBlock* block);

  std::string file_id_;
  std::string file_name_;
  std::string full_path_;
  bool compress_ = false;
  int compress_failures_ = 0;      // less the successes since
  int max_compress_failures_ = 0;  // then the rest travels as it is

  UniqueFd file_;
  struct stat status_{};
  Layout layout_;
  uint64_t position_ = 0;  // end of the last block that was read
};
