#include <initializer_list>
#include <optional>

#include "base/logger.h"
#include "sessiontable/command_msg.h"
#include "sessiontable/session.h"

namespace {

constexpr char kTag[] = "SessionMgr";
/// The last state of the back-end machine before the login is complete.
constexpr int kLoggingIn = BackendStates::PUT_SERVINFO;

// Redirection modes
constexpr int kRedirectRefused = 1;
constexpr int kRedirectNothing = 2;
constexpr int kRedirectHid = 0x08;
constexpr int kRedirectPrinters = 0x10;
constexpr int kRedirectCardReaders = 0x20;

/// The permissions in an answer, as SessionPermission reads them.
///
/// Older back ends name features in place of numbers. They know no directions, and don't forbid
/// remote control.
std::optional<std::string> PermissionText(const Json& commands) {
  if (const Json& text = JsonMember(commands, "aggregate_permission"); !text.is_null())
    return JsonToString(text);
  const Json& files = JsonMember(commands, "file_transfer");
  const Json& clipboard = JsonMember(commands, "copy_paste");
  const Json& devices = JsonMember(commands, "device_redirect");
  if (files.is_null() && clipboard.is_null() && devices.is_null()) return std::nullopt;
  uint64_t bits = 1 << PERMIT_REMOTE_CONTROL;
  const auto add = [&bits](const Json& allowed, std::initializer_list<SessionPermissionBit> named) {
    if (!JsonToBool(allowed)) return;
    for (const auto bit : named) bits |= 1 << bit;
  };
  add(files, {PERMIT_FILE_TRANSFER, PERMIT_FILE_UPSTREAM, PERMIT_FILE_DOWNSTREAM});
  add(clipboard, {PERMIT_CLIPBOARD, PERMIT_CLIPBOARD_UPSTREAM, PERMIT_CLIPBOARD_DOWNSTREAM});
  add(JsonMember(devices, "hid"), {PERMIT_HID_REDIRECTION});
  add(JsonMember(devices, "printer"), {PERMIT_PRINTER_REDIRECTION});
  add(JsonMember(devices, "card_reader"), {PERMIT_CARD_READER_REDIRECTION});
  return fmt::format("{:x}", bits);
}

/// The kinds of devices that the viewer may lend, as redirection modes.
int LentDevices(const SessionPermission& permission) {
  return (permission.Test(PERMIT_HID_REDIRECTION) ? kRedirectHid : 0) |
         (permission.Test(PERMIT_PRINTER_REDIRECTION) ? kRedirectPrinters : 0) |
         (permission.Test(PERMIT_CARD_READER_REDIRECTION) ? kRedirectCardReaders : 0);
}

}  // namespace

bool Session::HandleCommands(const Json& answer) {
  const Json& commands = JsonMember(answer, "commands");
  if (commands.is_null()) return false;
  if (JsonToBool(JsonMember(commands, "force_logoff"))) return ForceLogoff();

  bool handled = false;
  if (JsonToBool(JsonMember(commands, "force_disconn"))) {
    LogInfo(LOG_QMF, "[{}] Command force_disconn", kTag);
    if (started_) links_->DisconnectAll(DISCONNECT_BY_BACKEND);
    handled = true;
  }
  if (JsonToBool(JsonMember(commands, "update_policy"))) {
    LogInfo(LOG_QMF, "[{}] Command update_policy", kTag);
    if (links_->BackendState() > kLoggingIn) {
      links_->SignalBackend(PROSIG_SYS2BE_POLICY_UPDATE);
      handled = true;
    }
  }
  if (std::string url = JsonToString(JsonMember(commands, "chat_transcript")); !url.empty())
    UpdateTranscript([&](ChatTranscript& transcript) { transcript.url = std::move(url); });
  return handled;
}

bool Session::ForceLogoff() {
  LogInfo(LOG_QMF, "[{}] Command force_logoff", kTag);
  if (links_->BackendState() <= kLoggingIn) return false;
  links_->SignalBackend(started_ ? PROSIG_SYS2BE_DISCONNECT_NOTIFY : PROSIG_SYS2BE_FORCE_RESTART);
  links_->ForceRestart();
  return true;
}

bool Session::ApplyPermission(const Json& answer) {
  const auto text = PermissionText(JsonMember(answer, "commands"));
  if (!text || *text == permission().text()) return false;
  SessionPermission permission;
  if (!permission.SetFromHex(*text)) {
    LogError(LOG_QMF, "[{}] SESSION ({}) failed parsing aggregate_permission = {}", kTag, id(),
             *text);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] SESSION ({}) aggregate_permission = {}", kTag, id(), *text);
  {
    std::lock_guard lock(mutex_);
    permission_ = permission;
  }
  if (permission.Test(PERMIT_FILE_TRANSFER)) had_file_right_ = true;
  if (IsRemoteSession()) ApplyToRemoteSession(permission);
  if (KindOf(category_) == SessionKind::File) ApplyToFileSession();
  return permission.Any();
}

void Session::ApplyToRemoteSession(const SessionPermission& permission) {
  links_->ApplyPermission(permission, static_cast<int>(handle_));
  int mode = LentDevices(permission);
  if (mode == 0) {
    mode = kRedirectNothing;
  } else if (!links_->CanRedirectDevices(viewer().usb_op)) {
    mode = kRedirectRefused;
  }
  if (redirection_mode_.exchange(mode) != mode) links_->SendDeviceRedirectionStatus(id());
}

bool Session::MayLendDevices() const {
  // The mode changes only when the viewer was told of all else.
  return redirection_mode_ > kRedirectNothing && LentDevices(permission()) != 0;
}

void Session::ApplyToFileSession() {
  if (pool_->stopped()) return;
  // The channel comes into being only after this report.
  RunLater(*pool_, std::chrono::milliseconds(500), [weak = weak_from_this()] {
    const auto live = weak.lock();
    if (!live) return;
    const SessionPermission permission = live->permission();
    live->links_->SetFileTransferControl(permission.Test(PERMIT_FILE_UPSTREAM),
                                         permission.Test(PERMIT_FILE_DOWNSTREAM),
                                         static_cast<int>(live->handle_));
  });
}
