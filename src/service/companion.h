#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/unique_fd.h"

/// One program that the service starts and waits for, on the caller's thread.
class Companion {
 public:
  /// `environment`: null hands on the service's own. With `output` the program's standard
  /// output goes into a pipe whose end is returned there. False when it can't be started.
  bool Start(const std::string& program, const std::vector<std::string>& arguments,
             const std::vector<std::string>* environment, UniqueFd* output = nullptr);
  /// The program's status as of waitpid, or -1 when it can't be waited for.
  int Wait();
  /// From any thread; nothing when the program has ended.
  void Signal(int signal);
  pid_t pid();

 private:
  std::mutex mutex_;  // guards pid_, so that no signal goes to a successor of that number
  pid_t pid_ = 0;
};

/// Keeps the agent QMAgent alive (thread "QMAgent"): starts it 10 s after the start of the
/// service, unless one has connected by then, and again 10 s after each end.
class AgentSupervisor {
 public:
  /// `on_end`: called after each end of an agent.
  explicit AgentSupervisor(std::function<void()> on_end) : on_end_(std::move(on_end)) {}

  void Start();
  /// Ends the agent too.
  void Stop();

 private:
  void CheckQMAgent();
  void StartQMAgent();
  bool Pause();

  const std::function<void()> on_end_;
  std::mutex mutex_;  // guards stop_
  std::condition_variable stopped_;
  bool stop_ = false;
  bool reported_missing_ = false;
  Companion agent_;
  std::thread thread_;
};

/// The on-demand edition's window. Its end is the end of the service.
class KivWindow {
 public:
  void Start();
  void Stop();

 private:
  void StartKIVGui();

  Companion window_;
  std::thread thread_;
};
