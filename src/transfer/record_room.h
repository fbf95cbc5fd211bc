#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <mutex>

/// The memory for long records that arrive on the file-transfer channels of one session, shared by
/// their readers.
///
/// Above the limit one record alone goes on, and makes room for others when it is whole.
class RecordRoom {
 public:
  /// For `size` more bytes of a reader's record. False when there is no room within `limit`.
  bool Take(const void* reader, size_t size, std::chrono::milliseconds limit);
  void GiveBack(size_t size);
  /// Whether others wait until this reader's record is whole.
  bool IsAlone(const void* reader);

 private:
  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  size_t taken_ = 0;
  const void* alone_ = nullptr;  // whose record goes on above the limit
};
