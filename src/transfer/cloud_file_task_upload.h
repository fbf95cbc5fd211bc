#pragma once

#include <atomic>
#include <ctime>
#include <functional>
#include <vector>

#include "transfer/cloud_file_task.h"

/// A file of the viewer for this host.
///
/// It grows in the folder of its destination, without a name where the file system allows that,
/// else under the transfer's id. It takes its name, with one rename, when every block has arrived.
/// What does not get that far leaves nothing, and an older file as it was. A file for the desktop's
/// file system (type "fileCP" or "fileDrag") has its id as name throughout: the writing alone
/// delivers it.
class CCloudFileTaskUpload : public CCloudFileTaskBase {
 public:
  /// Told of a file for the desktop's file system before it is made there.
  using DesktopUpload =
      std::function<void(const std::string& file_id, uint64_t size, const std::string& path)>;

  explicit CCloudFileTaskUpload(DesktopUpload desktop_upload)
      : desktop_upload_(std::move(desktop_upload)) {}
  ~CCloudFileTaskUpload() override;

  bool ParseRequest(const FtcRequest& request) override;
  bool Open(const UserAccount& user, std::string* error) override;
  std::string FileResponse(bool allowed) const override;
  FtcText UploadBlock(const std::string& block_id, std::span<const std::byte> data,
                      int compressed_type) override;
  bool CloseFile(std::string* error) override;
  void Discard() override;
  FileTransferRecord Describe(bool complete) const override;

 private:
  bool ReadNames(const FtcRequest& request);
  bool ReadLayout(const FtcRequest& request);
  bool ForDesktop() const { return type_ == "fileCP" || type_ == "fileDrag"; }
  bool CreateTmpFile(std::string* error);
  bool WriteBlock(int64_t index, std::span<const std::byte> data);
  bool GiveName();
  bool MoveIntoPlace(std::string* error);

  const DesktopUpload desktop_upload_;
  std::string file_id_;
  std::string file_name_;  // the last component of what the viewer calls it
  std::string full_path_;
  std::string directory_;
  std::string type_;
  uint64_t file_size_ = 0;
  uint64_t block_size_ = 0;
  bool compress_ = false;
  timespec access_time_{};
  timespec modify_time_{};

  UserAccount user_;
  UniqueFd folder_;  // whatever its path leads to later
  UniqueFd file_;
  bool named_ = false;                 // the file is in the folder, under its id
  std::vector<bool> written_;          // by block
  std::atomic<uint64_t> missing_ = 0;  // bytes
};
