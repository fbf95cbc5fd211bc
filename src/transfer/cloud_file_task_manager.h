#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "base/user_rights.h"
#include "transfer/cloud_file_task.h"
#include "transfer/cloud_file_task_upload.h"

/// What a session gives its transfers. All but `user` and `answer` may be empty.
struct FileTransferLinks {
  /// Whose files they are, asked for each new one; none: nobody's just now.
  std::function<std::optional<UserAccount>()> user;
  /// Sends a record on one of the viewer's file-transfer channels.
  std::function<void(int channel, FtcText json, FileBlock data)> answer;
  std::function<void(int64_t session_id, const FileTransferRecord&)> finished;
  CCloudFileTaskUpload::DesktopUpload desktop_upload;
};

/// The file transfers of one session.
///
/// They belong to the session and not to the channel that asked for them: when that breaks, the
/// viewer goes on over a new one. Requests are carried out on the callers' threads, several at
/// once, except those for one file.
class CCloudFileTaskManager {
 public:
  explicit CCloudFileTaskManager(FileTransferLinks links) : links_(std::move(links)) {}

  /// Carries out one request. `data` is the block of an "uploadBlock".
  void AddAction(int64_t session_id, int channel, std::string_view json,
                 std::span<const std::byte> data);
  /// For transfers that begin afterwards: 0: all, else bit 0: to this host, bit 1: to the viewer.
  void SetTransferControl(int directions) { transfer_control_ = directions; }
  bool busy() const {
    std::lock_guard lock(mutex_);
    return !tasks_.empty();
  }
  /// Gives up all transfers, and leaves behind what hangs. No further one begins.
  void Stop();

 private:
  using Task = std::shared_ptr<CCloudFileTaskBase>;

  void OnFileRequest(int channel, const FtcRequest& request, Task task, int direction);
  void OnBlockRequest(CCloudFileTaskBase& task, int channel, const FtcRequest& request,
                      std::span<const std::byte> data);
  void OnEndRequest(int64_t session_id, int channel, const FtcRequest& request);
  /// Gives transfers up, but waits only a little: a disk or server may hang.
  static void Discard(std::span<const Task> tasks);
  bool AddTask(const std::string& file_id, const Task& task);
  Task FindTask(const std::string& file_id);
  Task TakeTask(const std::string& file_id);
  void NoteRefusal(const std::string& file_id);
  bool TakeRefusal(const std::string& file_id);

  const FileTransferLinks links_;
  std::atomic<int> transfer_control_ = 0;
  mutable std::mutex mutex_;           // guards what follows
  std::map<std::string, Task> tasks_;  // by file id
  std::set<std::string> refused_;      // transfers that the viewer may still close
  bool stopped_ = false;
};
