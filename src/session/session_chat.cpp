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
  if (!first_pending_) return;
  LogDebug(LOG_OBJ, "[{}] Sending first chat message", kTag);
  desktop_->RequestTranscript(true, *session_);
  first_pending_ = false;
}
