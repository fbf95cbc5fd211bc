#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <string_view>

#include "pipe/pipe_mgr.h"

/// The current pipe of each program, empty until it first connects. The listeners fill it;
/// everybody sends through it.
class PipeTable {
 public:
  std::shared_ptr<PipeMgr> Get(PIPE_TYPE type);
  bool IsRunning(PIPE_TYPE type);

  void Set(PIPE_TYPE type, std::shared_ptr<PipeMgr> pipe);
  /// Takes the pipe out, stops it and closes its connection. Not for the pipe's own handler.
  void Drop(PIPE_TYPE type);
  /// Stops the pipe and leaves it in its place.
  void Stop(PIPE_TYPE type);

  /// Sends one message to the program. False, with a line in the log, when it is not there
  /// or does not take it.
  bool Send(PIPE_TYPE type, int message, int cmd_id = 0, std::string_view data = {});

 private:
  std::mutex mutex_;  // guards pipes_; never held while a pipe works
  std::array<std::shared_ptr<PipeMgr>, kPipeCount> pipes_;
};

extern PipeTable g_PipeMgrs;
