#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "transfer/ftc_message.h"
#include "transport/socket_stream_virtual.h"

/// Sends the records of a file-transfer channel on a thread of its own, so that the next block is
/// read while the last one travels. Any thread may call it.
class CCloudFileStreamSendHandler {
 public:
  explicit CCloudFileStreamSendHandler(std::shared_ptr<socket_stream_virtual> stream);
  /// What still waits is not sent.
  ~CCloudFileStreamSendHandler();

  /// Queues one record; never waits. False for an empty text and after the end.
  bool Push(FtcText json, FileBlock data = {});
  /// For whoever causes the answers: waits while too much is queued. False after the end.
  bool WaitForRoom();
  /// Ends the sending, as a failed send does.
  void Stop();

 private:
  struct Record {
    FtcText json;
    FileBlock data;
    size_t size() const { return json.size() + data.size(); }
  };

  void Run();
  bool Send(Record& record);

  const std::shared_ptr<socket_stream_virtual> stream_;
  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::deque<Record> queue_;
  size_t queued_ = 0;  // bytes
  bool stop_ = false;
  std::thread thread_;
};
