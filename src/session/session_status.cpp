#include <boost/asio/post.hpp>

#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "session/environment_mgr.h"
#include "session/farewell.h"

namespace {

constexpr char kTag[] = "Environ";

}  // namespace

void CEnvironmentMgr::SetRights(const SessionPermission& permission) {
  const bool control = permission.Test(PERMIT_REMOTE_CONTROL);
  LogDebug(LOG_OBJ, "[{}] Enable remote control: {}", kTag, control);
  env_->remote_control_ = control;
  TellScreen();

  const bool print = permission.Test(PERMIT_PRINT);
  LogDebug(LOG_OBJ, "[{}] Enable remote print: {}", kTag, print);
  if (printer_) printer_->SetRemotePrintEnabled(print);

  const bool microphone = permission.Test(PERMIT_MICROPHONE);
  LogDebug(LOG_OBJ, "[{}] Enable remote mic: {}", kTag, microphone);
  if (media_) media_->EnableRemoteMic(microphone);

  env_->clipboard_sync_ = permission.Test(PERMIT_CLIPBOARD);
  env_->clipboard_upstream_allowed_ = permission.Test(PERMIT_CLIPBOARD_UPSTREAM);
  env_->clipboard_downstream_allowed_ = permission.Test(PERMIT_CLIPBOARD_DOWNSTREAM);
  const int directions = SessionTransfers::Allowed(permission);
  const bool files = permission.Test(PERMIT_FILE_TRANSFER);
  const auto allowed = [=](int direction) {
    return files && (directions == SessionTransfers::NO_LIMIT || (directions & direction) != 0);
  };
  env_->file_upstream_allowed_ = allowed(SessionTransfers::UPSTREAM);
  env_->file_downstream_allowed_ = allowed(SessionTransfers::DOWNSTREAM);
  if (transfers_) transfers_->SetTransferControl(directions);
  env_->file_transfer_allowed_ = files;  // transfers may begin now
  if (files_ && !env_->file_transfer_allowed_) files_->SetUser("", false);
}

void CEnvironmentMgr::TellScreen() {
  std::lock_guard lock(screen_mutex_);
  const auto screen = ScreenMgr::Instance();
  if (screen && phase_ != Phase::Ended)
    screen->SetRemoteControl(static_cast<int32_t>(handle()), env_->remote_control_);
}

void CEnvironmentMgr::ApplyPermission(const SessionPermission& permission) {
  SetRights(permission);  // all first: a viewer who reads nothing must not keep any by that
  SettleUnconfirmedSettings();
  if (input_ && !env_->remote_control_) input_->ReleaseAll();
  BeginControl();  // already here, since the USB program that follows takes seconds to start
  ShareFiles();
  const auto tell = [&](CommandMsgType type, const char* name, SessionPermissionBit right) {
    const bool on = permission.Test(right);
    const bool sent = SendCommand({.type = type, .wparam = on}) == sizeof(CommandMsg);
    LogInfo(LOG_OBJ, "[{}] Sent {} status: {}, success: {}", kTag, name, on, sent);
  };
  const auto tell_directions = [&](CommandMsgType type, const char* name,
                                   SessionPermissionBit upstream, SessionPermissionBit downstream) {
    const bool up = permission.Test(upstream), down = permission.Test(downstream);
    const uint32_t directions = (up ? 1U : 0U) | (down ? 2U : 0U);
    const bool sent = SendCommand({.type = type, .wparam = directions}) == sizeof(CommandMsg);
    LogInfo(LOG_OBJ, "[{}] Sent {} control enable upstream: {}, downstream: {}, success: {}", kTag,
            name, up, down, sent);
  };
  tell(CMD_CLIPBOARD_SYNC_STATUS, "clipboard sync", PERMIT_CLIPBOARD);
  tell(CMD_PASTE_KEYSTROKE_CONTROL, "paste keystroke control", PERMIT_PASTE_KEYSTROKES);
  tell(CMD_REMOTE_CONTROL_STATUS, "remote control", PERMIT_REMOTE_CONTROL);
  tell_directions(CMD_FILE_TRANSFER_CONTROL, "file transfer", PERMIT_FILE_UPSTREAM,
                  PERMIT_FILE_DOWNSTREAM);
  tell_directions(CMD_CLIPBOARD_SYNC_CONTROL, "clipboard sync", PERMIT_CLIPBOARD_UPSTREAM,
                  PERMIT_CLIPBOARD_DOWNSTREAM);
}

void CEnvironmentMgr::Dismiss(int reason) {
  if (!running()) return;
  SetRights({});  // the input's thread releases his keys when it ends: the desktop may hang
  if (env_->command_channel_) SayFarewell({client_stream_}, reason);
}

void CEnvironmentMgr::UpdateFileTransferStatus(bool enable) {
  files_in_reach_ = enable;
  if (files_ && !enable) files_->SetUser("", false);
  // Waits for a slow viewer, which the screen and the other sessions need not.
  boost::asio::post(pool_->context(), [this, weak = weak_from_this()] {
    if (const auto held = weak.lock(); held && running()) ShareFiles();
  });
}

void CEnvironmentMgr::ShareFiles() {
  if (file_changes_++ != 0) return;  // whoever is at it looks once more
  int seen;
  do {
    seen = file_changes_;
    ShareFilesAsTheyAre();
  } while (!file_changes_.compare_exchange_strong(seen, 0));
}

void CEnvironmentMgr::ShareFilesAsTheyAre() {
  const auto may_share = [this] { return files_in_reach_ && env_->file_transfer_allowed_; };
  FileTransferState state = DISABLE;
  std::string user;
  if (files_ && may_share()) {
    const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
    if (!desktop.IsGreeter()) user = desktop.user;
    state = user.empty() ? PRELOGIN : ENABLE;
  }
  if (files_) files_->SetUser(user, HasHiddenFiles());
  if (!user.empty() && !may_share()) return files_->SetUser("", false);  // withdrawn meanwhile
  if (state != file_status_ && SendFileTransferState(state)) file_status_ = state;
}

bool CEnvironmentMgr::HasHiddenFiles() const {
  return (session()->viewer().feature_options & kHiddenFilesOption) != 0;
}

bool CEnvironmentMgr::SendFileTransferState(FileTransferState state) {
  static constexpr const char* kNames[] = {"NOT_SUPPORT",     "ENABLE",  "DISABLE",
                                           "DISABLE_MEETING", "WAIT_HB", "PRELOGIN"};
  const bool sent =
      SendCommand({.type = CMD_FILE_TRANSFER_STATUS, .lparam = state}) == sizeof(CommandMsg);
  LogInfo(LOG_OBJ, "[{}] {} file transfer status: {}", kTag, sent ? "Sent" : "Failed sending",
          kNames[state]);
  return sent;
}

void CEnvironmentMgr::SendSessionID(int64_t id) {
  // His rights come with the same answer. Whoever began without it waits for them again: he may
  // read nothing, and hold up all that follows.
  env_->rights_known_ = false;
  const ssize_t sent = SendCommand(SessionIdCommand(id));
  LogDebug(LOG_OBJ, "[{}] SendSessionID({}, {}) => {}", kTag, handle(), id, sent);
}
