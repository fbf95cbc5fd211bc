#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "pipe/pipe_table.h"
#include "session/desktop_programs.h"
#include "sessiontable/session.h"

/// The chat of one remote session: shows the desktop user what the viewer writes. Any thread may
/// call.
class SessionChat {
 public:
  SessionChat(std::shared_ptr<Session> session, std::shared_ptr<DesktopPrograms> desktop)
      : session_(std::move(session)), desktop_(std::move(desktop)) {}

  /// One line of the viewer's. Waits while the chat window comes up.
  void Show(const std::string& text);

 private:
  const std::shared_ptr<Session> session_;
  const std::shared_ptr<DesktopPrograms> desktop_;
  std::mutex mutex_;               // guards window_; held while the chat window comes up
  std::weak_ptr<PipeMgr> window_;  // the one that was asked for a record
};
