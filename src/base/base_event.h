#pragma once

#include <condition_variable>
#include <mutex>

/// Counting wake-up event: each Set lets one Wait through.
///
/// Usable from any thread at any time, also before Init and after Uninit, when
/// Wait returns at once. Its owner ends the waiting threads before it dies.
class CBaseEvent {
 public:
  /// Opens the event with a count of 0, unless it is open. Always 0.
  int Init();
  /// Adds one to the count. 1 when not initialised.
  int Set();
  /// Blocks until the count is above 0 and takes one: 0. Returns 1 when the event is
  /// closed or the calling thread was interrupted (see ThreadInterrupted).
  int Wait();
  /// Closes the event and wakes all waiters.
  void Uninit();

 private:
  std::mutex mutex_;  // guards open_ and count_
  std::condition_variable changed_;
  bool open_ = false;
  unsigned count_ = 0;
};
