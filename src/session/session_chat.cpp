#include "session/session_chat.h"

#include "base/logger.h"
#include "desktop/active_session_monitor.h"

namespace {
constexpr char kTag[] = "Environ";
}

void SessionChat::Show(const std::string& text) {
  const std::string id = std::to_string(session_->id());
  const std::string user = session_->viewer().display_name;
  LogInfo(LOG_OBJ, "[{}] HandleChat(QMC => QMS): [{}] {}", kTag, id, user);
  if (user.empty() || text.empty()) return;
  if (Systemd::ActiveSessionMonitor::Instance().GetActiveSession().IsGreeter()) return;

  std::lock_guard lock(mutex_);
  if (!desktop_->WaitChatLaunched()) return;
  desktop_->SendChatMessage(true, id, user, text);
  const auto window = g_PipeMgrs.Get(PIPE_CHAT);
  if (window_.lock() == window && !session_->transcript().path.empty()) return;
  window_ = window;
  desktop_->RequestTranscript(true, *session_);
}
