#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

/// Watches over the back-end machine (thread "CtrlMon"): one that stays in a working state
/// for more than 60 polls of a second each hangs, and the process is killed to be started
/// again.
class CtrlMon {
 public:
  struct State {
    int index = 0;
    std::string name;
    uint64_t step = 0;  // another one: the machine moved, if only to try the same again
  };

  /// `read` gives the machine's present state. Tests take a shorter poll and another end.
  explicit CtrlMon(std::function<State()> read,
                   std::chrono::milliseconds poll = std::chrono::seconds(1),
                   std::function<void()> restart = nullptr);
  ~CtrlMon();

  void Start();
  void Stop();

 private:
  void Run();

  const std::function<State()> read_;
  const std::chrono::milliseconds poll_;
  const std::function<void()> restart_;
  std::mutex mutex_;  // guards stop_
  std::condition_variable stopped_;
  bool stop_ = false;
  std::thread thread_;
};
