#pragma once

#include <functional>
#include <list>
#include <memory>
#include <mutex>

class CBaseThread;

/// Takes a job that may run for hours, and returns at once.
using StartJob = std::function<void(std::function<void()>)>;

/// Gives each job that may take long a thread of its own, so that it holds nothing else up.
/// Usable from any thread.
class JobThreads {
 public:
  explicit JobThreads(const char* name) : name_(name) {}
  /// Waits for the jobs that Stop did not leave behind.
  ~JobThreads();

  /// Nothing runs any more after Stop.
  void Start(std::function<void()> job);
  /// Interrupts all jobs and waits for them. False when one did not end; it was left behind.
  bool Stop();

 private:
  const char* const name_;
  std::mutex mutex_;  // guards all below
  bool stopped_ = false;
  std::list<std::shared_ptr<CBaseThread>> threads_;
};
