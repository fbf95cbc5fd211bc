#include <boost/asio/post.hpp>

#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "session/environment_mgr.h"
#include "session/farewell.h"

namespace {

constexpr char kTag[] = "Environ";

uint32_t DirectionBits(bool up, bool down) { return (up ? 1U : 0U) | (down ? 2U : 0U); }

}  // namespace

bool CEnvironmentMgr::SendState(CommandMsgType type, uint32_t wparam) {
  return SendCommand({.type = type, .wparam = wparam}) == sizeof(CommandMsg);
}

void CEnvironmentMgr::SetRights(const SessionPermission& permission) {
  EnableRemoteControl(permission.Test(PERMIT_REMOTE_CONTROL));
  EnableRemotePrint(permission.Test(PERMIT_PRINT));
  EnableRemoteMic(permission.Test(PERMIT_MICROPHONE));
  env_->clipboard_sync_ = permission.Test(PERMIT_CLIPBOARD);
  env_->clipboard_upstream_allowed_ = permission.Test(PERMIT_CLIPBOARD_UPSTREAM);
  env_->clipboard_downstream_allowed_ = permission.Test(PERMIT_CLIPBOARD_DOWNSTREAM);
  if (transfers_) transfers_->SetTransferControl(SessionTransfers::Allowed(permission));
  env_->file_transfer_allowed_ = permission.Test(PERMIT_FILE_TRANSFER);  // transfers may begin now
  if (files_ && !env_->file_transfer_allowed_) files_->SetUser("", false);
}

void CEnvironmentMgr::ApplyPermission(const SessionPermission& permission) {
  SetRights(permission);  // all first: a viewer who reads nothing must not keep any by that
  ShareFiles();
  SendClipboardSyncStatus(permission.Test(PERMIT_CLIPBOARD));
  SendPasteKeystrokeControl(permission.Test(PERMIT_PASTE_KEYSTROKES));
  SendRemoteControlStatus(permission.Test(PERMIT_REMOTE_CONTROL));
  SendFileTransferControl(permission.Test(PERMIT_FILE_UPSTREAM),
                          permission.Test(PERMIT_FILE_DOWNSTREAM));
  SendClipboardSyncControl(permission.Test(PERMIT_CLIPBOARD_UPSTREAM),
                           permission.Test(PERMIT_CLIPBOARD_DOWNSTREAM));
}

void CEnvironmentMgr::Dismiss(int reason) {
  if (!running()) return;
  SetRights({});
  if (env_->command_channel_) SayFarewell({client_stream_}, reason);
}

void CEnvironmentMgr::EnableRemoteControl(bool on) {
  LogDebug(LOG_OBJ, "[{}] Enable remote control: {}", kTag, on);
  env_->remote_control_ = on;
  if (input_) input_->SetRemoteControlEnabled(on);
  if (auto screen = ScreenMgr::Instance())
    screen->SetRemoteControl(static_cast<int32_t>(handle()), on);
}

void CEnvironmentMgr::EnableRemotePrint(bool on) {
  LogDebug(LOG_OBJ, "[{}] Enable remote print: {}", kTag, on);
  env_->remote_print_ = on;
  if (printer_) printer_->SetRemotePrintEnabled(on);
}

void CEnvironmentMgr::EnableRemoteMic(bool on) {
  LogDebug(LOG_OBJ, "[{}] Enable remote mic: {}", kTag, on);
  env_->remote_mic_ = on;
  if (media_) media_->EnableRemoteMic(on);
}

void CEnvironmentMgr::SendClipboardSyncStatus(bool on) {
  const bool sent = SendState(CMD_CLIPBOARD_SYNC_STATUS, on);
  LogInfo(LOG_OBJ, "[{}] Sent clipboard sync status: {}, success: {}", kTag, on, sent);
}

void CEnvironmentMgr::SendPasteKeystrokeControl(bool on) {
  const bool sent = SendState(CMD_PASTE_KEYSTROKE_CONTROL, on);
  LogInfo(LOG_OBJ, "[{}] Sent paste keystroke control status: {}, success: {}", kTag, on, sent);
}

void CEnvironmentMgr::SendRemoteControlStatus(bool on) {
  const bool sent = SendState(CMD_REMOTE_CONTROL_STATUS, on);
  LogInfo(LOG_OBJ, "[{}] Sent remote control status: {}, success: {}", kTag, on, sent);
}

void CEnvironmentMgr::SendFileTransferControl(bool up, bool down) {
  const bool sent = SendState(CMD_FILE_TRANSFER_CONTROL, DirectionBits(up, down));
  LogInfo(LOG_OBJ,
          "[{}] Sent file transfer control enable upstream: {}, downstream: {}, success: {}", kTag,
          up, down, sent);
}

void CEnvironmentMgr::SendClipboardSyncControl(bool up, bool down) {
  const bool sent = SendState(CMD_CLIPBOARD_SYNC_CONTROL, DirectionBits(up, down));
  LogInfo(LOG_OBJ,
          "[{}] Sent clipboard sync control enable upstream: {}, downstream: {}, success: {}", kTag,
          up, down, sent);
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
  std::lock_guard lock(file_status_mutex_);
  FileTransferState state = DISABLE;
  std::string user;
  if (files_ && files_in_reach_ && env_->file_transfer_allowed_) {
    const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
    if (!desktop.IsGreeter()) user = desktop.user;
    state = user.empty() ? PRELOGIN : ENABLE;
  }
  if (files_) files_->SetUser(user, HasHiddenFiles());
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
  const ssize_t sent = SendCommand(SessionIdCommand(id));
  LogDebug(LOG_OBJ, "[{}] SendSessionID({}, {}) => {}", kTag, handle(), id, sent);
}
