#include "base/base_event.h"

#include <chrono>

#include "base/base_thread.h"

namespace {
constexpr std::chrono::milliseconds kInterruptCheck{250};
}

int CBaseEvent::Init() {
  std::lock_guard lock(mutex_);
  if (!open_) count_ = 0;
  open_ = true;
  return 0;
}

int CBaseEvent::Set() {
  {
    std::lock_guard lock(mutex_);
    if (!open_) return 1;
    ++count_;
  }
  changed_.notify_one();
  return 0;
}

int CBaseEvent::Wait() {
  std::unique_lock lock(mutex_);
  while (!changed_.wait_for(lock, kInterruptCheck, [this] { return count_ > 0 || !open_; }))
    if (ThreadInterrupted()) return 1;
  if (!open_) return 1;
  --count_;
  return 0;
}

void CBaseEvent::Uninit() {
  {
    std::lock_guard lock(mutex_);
    open_ = false;
  }
  changed_.notify_all();
}
