#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "envdata/env_data.h"
#include "session/session_parts.h"

/// The clipboard of one session: hands what is copied on one side to the other, as far as the
/// session's permissions go.
///
/// The session makes it when its parts are complete. Any thread may call.
class ClipboardSync {
 public:
  /// The parts are null when the session has none.
  ClipboardSync(std::shared_ptr<CEnvData> env, std::shared_ptr<SessionClipboard> clipboard,
                std::shared_ptr<SessionDragDrop> drag_drop)
      : env_(std::move(env)), clipboard_(std::move(clipboard)), drag_drop_(std::move(drag_drop)) {}

  /// An item with the viewer's clipboard has arrived.
  void Receive(const std::string& path);
  /// The desktop's selection has changed.
  void Send();
  /// Nothing of the viewer's is offered on the desktop any more.
  void Release();

 private:
  bool Usable(const char* direction) const;

  const std::shared_ptr<CEnvData> env_;
  const std::shared_ptr<SessionClipboard> clipboard_;
  const std::shared_ptr<SessionDragDrop> drag_drop_;
  std::mutex in_mutex_;  // one content at a time
};
