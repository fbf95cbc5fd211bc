#pragma once

#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <functional>
#include <mutex>

#include "base/boost_asio.h"

/// Runs a task on the pool after a while. Arming it again replaces the pending task. Any
/// thread may call it.
class ScreenTimer {
 public:
  explicit ScreenTimer(BoostAsio& pool) : timer_(pool.context()) {}

  void Arm(std::chrono::milliseconds delay, std::function<void()> task) {
    std::lock_guard lock(mutex_);
    timer_.expires_after(delay);
    timer_.async_wait([task = std::move(task)](boost::system::error_code error) {
      if (!error) task();
    });
  }
  void Cancel() {
    std::lock_guard lock(mutex_);
    timer_.cancel();
  }

 private:
  std::mutex mutex_;  // guards timer_
  boost::asio::steady_timer timer_;
};
