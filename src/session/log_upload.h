#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "base/boost_asio.h"
#include "session/controller_links.h"

/// Collects logs, crash dumps and settings in the program directory's "uploads", and sends them
/// to the back end. That takes minutes, so it happens on a thread of its own, one run at a time;
/// more than a few requests at once are dropped.
class LogUpload {
 public:
  enum Reason : int { FOR_USER = 1, FOR_BACKEND = 2 };
  using Done = std::function<void(bool uploaded)>;

  explicit LogUpload(std::shared_ptr<ControllerLinks> links) : links_(std::move(links)) {}

  /// Leaves "uploads" filled.
  void GatherSystemInfo();
  /// The desktop program is told the outcome of an upload for the user. `done`: whether files went
  /// up and the back end accepted the final report.
  void UploadLogs(Reason reason, Done done = nullptr);
  /// Drops what has not begun; false when an upload still runs after that time.
  bool Stop(int milliseconds);

 private:
  void Gather();
  bool Upload(Reason reason);
  void Post(std::function<void()> job);
  /// Uploads each file. Returns whether all went up; `error` has the last bad HTTP status.
  bool UploadFiles(class CBackendApi& api, const std::string& session_code, const std::string& url,
                   int* count, int* error);

  const std::shared_ptr<ControllerLinks> links_;
  std::atomic<int> waiting_ = 0;
  BoostAsio worker_{"LogUpload", 1};
};
