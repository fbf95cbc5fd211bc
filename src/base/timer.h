#pragma once

#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

#include "base/boost_asio.h"

/// Runs an action on a pool after a while. Any thread may use it.
///
/// Arming it again, Cancel and the destructor take back an action that has not begun, also one
/// whose time is over and that only waits for a free thread of the pool. They don't wait for one
/// that has: it must not count on the timer's owner, unless it holds it.
class Timer {
 public:
  explicit Timer(BoostAsio& pool) : timer_(pool.context()) {}
  ~Timer() { Cancel(); }
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  void Arm(std::chrono::steady_clock::duration delay, std::function<void()> action) {
    std::lock_guard lock(wait_->mutex);
    wait_->armed = true;
    timer_.expires_after(delay);
    timer_.async_wait([wait = wait_, number = ++wait_->number,
                       action = std::move(action)](const boost::system::error_code& error) {
      {
        std::lock_guard lock(wait->mutex);
        if (error || number != wait->number) return;
        wait->armed = false;
      }
      action();
    });
  }

  void Cancel() {
    std::lock_guard lock(wait_->mutex);
    ++wait_->number;
    wait_->armed = false;
    timer_.cancel();
  }

  /// Whether an action is still to begin.
  bool armed() const {
    std::lock_guard lock(wait_->mutex);
    return wait_->armed;
  }

 private:
  struct Wait {
    std::mutex mutex;  // guards the timer and what follows
    uint64_t number = 0;
    bool armed = false;
  };
  const std::shared_ptr<Wait> wait_ = std::make_shared<Wait>();
  boost::asio::steady_timer timer_;
};

/// Runs the action once after a while, unless the pool is stopped before.
inline void RunLater(BoostAsio& pool, std::chrono::steady_clock::duration delay,
                     std::function<void()> action) {
  auto timer = std::make_shared<boost::asio::steady_timer>(pool.context(), delay);
  timer->async_wait([timer, action = std::move(action)](const boost::system::error_code& error) {
    if (!error) action();
  });
}
