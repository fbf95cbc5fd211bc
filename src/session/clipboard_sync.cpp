#include "session/clipboard_sync.h"

#include "base/logger.h"

namespace {
constexpr char kTag[] = "Environ";
}

bool ClipboardSync::Usable(const char* direction) const {
  LogInfo(LOG_OBJ, "[{}] HandleClipboard() {}", kTag, direction);
  const char* missing = !env_->has_clipboard_    ? "has_clipboard"
                        : !env_->clipboard_sync_ ? "can_handle_clipboard"
                        : !env_->remote_control_ ? "can_remote_control"
                                                 : nullptr;
  if (missing) LogError(LOG_OBJ, "[{}] {} is false", kTag, missing);
  return !missing && clipboard_;
}

void ClipboardSync::Receive(const std::string& path) {
  if (!Usable("QMC => QMS")) return;
  std::lock_guard lock(in_mutex_);
  if (!env_->clipboard_upstream_allowed_)
    return LogDebug(LOG_OBJ, "[{}] Not support copy paste upstream", kTag);
  clipboard_->Apply(path);
}

void ClipboardSync::Send() {
  if (!Usable("QMS => QMC")) return;
  if (!env_->clipboard_downstream_allowed_)
    return LogDebug(LOG_OBJ, "[{}] Not support copy paste downstream", kTag);
  clipboard_->Send([drag_drop = drag_drop_](const std::vector<std::string>& files) {
    if (drag_drop) drag_drop->OfferFiles(files);
  });
}

void ClipboardSync::Release() {
  if (clipboard_) clipboard_->StopSelectionOwner();
}
