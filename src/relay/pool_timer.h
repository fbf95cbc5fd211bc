#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>
#include <functional>

/// A timer of a pool with one thread, used on that thread only. Arming replaces the pending
/// wait, also one whose time is over but whose action has not run yet.
class PoolTimer {
 public:
  explicit PoolTimer(boost::asio::io_context& context) : timer_(context) {}

  void Arm(std::chrono::milliseconds delay, std::function<void()> action) {
    timer_.expires_after(delay);
    timer_.async_wait([this, run = ++run_, action = std::move(action)](auto error) {
      if (!error && run == run_) action();
    });
  }
  void Cancel() {
    ++run_;
    timer_.cancel();
  }

 private:
  boost::asio::steady_timer timer_;
  uint64_t run_ = 0;
};
