#pragma once

#include <memory>
#include <mutex>

#include "base/boost_asio.h"
#include "session/controller_links.h"

/// Collects logs, crash dumps and settings in the program directory's "uploads", and sends them
/// to the back end. Takes minutes; one run at a time.
class LogUpload {
 public:
  enum Reason : int { FOR_USER = 1, FOR_BACKEND = 2 };

  explicit LogUpload(std::shared_ptr<ControllerLinks> links) : links_(std::move(links)) {}

  /// Leaves "uploads" filled.
  void GatherSystemInfo();
  /// Whether the back end accepted the final report. The desktop program is told the outcome of
  /// an upload for the user.
  bool UploadLogs(int reason);
  /// The same on a thread of its own.
  void Post(int reason);
  /// Drops what has not begun; false when an upload still runs after that time.
  bool Stop(int milliseconds);

 private:
  void Gather();
  /// Uploads each file. Returns whether all went up; `error` has the last bad HTTP status.
  bool UploadFiles(class CBackendApi& api, const std::string& session_code, const std::string& url,
                   int* count, int* error);

  const std::shared_ptr<ControllerLinks> links_;
  std::mutex mutex_;  // held by who uses the directory
  BoostAsio worker_{"LogUpload", 1};
};
