#include "transfer/cloud_file_task_manager.h"

#include <chrono>
#include <future>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "base/logger.h"
#include "base/text.h"
#include "transfer/cloud_file_task_download.h"

namespace {

constexpr char kTag[] = "FTC";
constexpr int kUpload = 1;
constexpr int kDownload = 2;
constexpr size_t kMaxTasks = 256;  // each holds files open
constexpr std::chrono::seconds kDiscardLimit{2};

}  // namespace

void CCloudFileTaskManager::AddAction(int64_t session_id, int channel, std::string_view json,
                                      std::span<const std::byte> data) {
  const auto request = FtcRequest::Parse(json);
  if (!request) return LogError(LOG_QMF, "[{}] AddAction(): Failed to parse a request", kTag);
  const std::string name = request->Text("request");
  const std::string file_id = request->Text("fileID");
  if (file_id.empty()) return LogError(LOG_QMF, "[{}] No fileID in request {}", kTag, name);

  if (name == "downloadFile") {
    OnFileRequest(channel, *request, std::make_shared<CCloudFileTaskDownload>(), kDownload);
  } else if (name == "uploadFile") {
    OnFileRequest(channel, *request, std::make_shared<CCloudFileTaskUpload>(links_.desktop_upload),
                  kUpload);
  } else if (name == "downloadBlock" || name == "uploadBlock") {
    if (const Task task = FindTask(file_id)) OnBlockRequest(*task, channel, *request, data);
  } else if (name == "closeFile" || name == "cancelFile") {
    OnEndRequest(session_id, channel, *request);
  } else {
    LogError(LOG_QMF, "[{}] AddAction(): unknown request {}", kTag, name);
  }
}

void CCloudFileTaskManager::OnFileRequest(int channel, const FtcRequest& request, Task task,
                                          int direction) {
  const std::string file_id = request.Text("fileID");
  if (const Task old = TakeTask(file_id)) Discard({&old, 1});  // the viewer starts anew
  const int control = transfer_control_;
  const bool allowed = control == 0 || (control & direction) != 0;
  std::unique_lock lock(task->mutex);
  std::string error;
  if (!task->ParseRequest(request)) {
    error = "parameter error";
  } else if (allowed) {
    const auto user = links_.user();
    if (!user)
      error = ErrnoToString(EACCES);
    else if (task->Open(*user, &error) && !AddTask(file_id, task))
      error = ErrnoToString(EMFILE);
    if (!error.empty() && direction == kUpload) error = "create file error: " + error;
  }
  const std::string answer =
      error.empty() ? task->FileResponse(allowed) : TransferErrorAnswer(request, error);
  lock.unlock();
  if (!allowed) NoteRefusal(file_id);
  if (!answer.empty()) links_.answer(channel, answer, {});
}

void CCloudFileTaskManager::OnBlockRequest(CCloudFileTaskBase& task, int channel,
                                           const FtcRequest& request,
                                           std::span<const std::byte> data) {
  const std::string block_id = request.Text("blockID");
  if (block_id.empty()) return LogError(LOG_QMF, "[{}] AddAction(): failed to get blockID", kTag);
  CCloudFileTaskBase::Block block;
  {
    std::lock_guard lock(task.mutex);
    if (request.Text("request") == "downloadBlock")
      block = task.DownloadBlock(block_id);
    else
      block.answer = task.UploadBlock(block_id, data, JsonToInt(request["compressedType"]));
  }
  if (!block.answer.empty()) links_.answer(channel, std::move(block.answer), std::move(block.data));
}

void CCloudFileTaskManager::OnEndRequest(int64_t session_id, int channel,
                                         const FtcRequest& request) {
  const std::string name = request.Text("request");
  const std::string file_id = request.Text("fileID");
  const Task task = TakeTask(file_id);
  FtcAnswer answer(name);
  answer.Add("fileID", file_id);
  if (!task) {
    if (TakeRefusal(file_id)) links_.answer(channel, answer.Dump(), {});
    return;
  }
  std::string error;
  bool complete = false;
  if (name == "closeFile") {
    std::lock_guard lock(task->mutex);
    complete = task->CloseFile(&error);
    task->Discard();
  } else {
    Discard({&task, 1});
  }
  if (!error.empty()) answer.Add("error", error);
  links_.answer(channel, answer.Dump(), {});
  if (links_.finished) links_.finished(session_id, task->Describe(complete));
}

bool CCloudFileTaskManager::AddTask(const std::string& file_id, const Task& task) {
  std::lock_guard lock(mutex_);
  return !stopped_ && tasks_.size() < kMaxTasks && tasks_.emplace(file_id, task).second;
}

CCloudFileTaskManager::Task CCloudFileTaskManager::FindTask(const std::string& file_id) {
  std::lock_guard lock(mutex_);
  const auto found = tasks_.find(file_id);
  return found == tasks_.end() ? nullptr : found->second;
}

CCloudFileTaskManager::Task CCloudFileTaskManager::TakeTask(const std::string& file_id) {
  std::lock_guard lock(mutex_);
  const auto found = tasks_.extract(file_id);
  return found ? found.mapped() : nullptr;
}

void CCloudFileTaskManager::NoteRefusal(const std::string& file_id) {
  std::lock_guard lock(mutex_);
  if (refused_.size() < kMaxTasks) refused_.insert(file_id);
}

bool CCloudFileTaskManager::TakeRefusal(const std::string& file_id) {
  std::lock_guard lock(mutex_);
  return refused_.erase(file_id) > 0;
}

void CCloudFileTaskManager::Discard(std::span<const Task> tasks) {
  std::vector<std::future<void>> ends;
  for (const Task& task : tasks) {
    std::packaged_task<void()> discard([task] {
      std::lock_guard lock(task->mutex);
      task->Discard();
    });
    ends.push_back(discard.get_future());
    try {
      std::thread(std::move(discard)).detach();
    } catch (const std::system_error& error) {  // no thread to be had
      LogError(LOG_QMF, "[{}] {}", kTag, error.what());
    }
  }
  const auto deadline = std::chrono::steady_clock::now() + kDiscardLimit;
  for (const auto& end : ends)
    if (end.wait_until(deadline) != std::future_status::ready)
      LogError(LOG_QMF, "[{}] A transfer does not end, left behind", kTag);
}

void CCloudFileTaskManager::Stop() {
  std::vector<Task> tasks;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    for (auto& [id, task] : std::exchange(tasks_, {})) tasks.push_back(std::move(task));
  }
  Discard(tasks);
}
