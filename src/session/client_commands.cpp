#include <utility>

#include "base/logger.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "media/media_factory.h"
#include "session/environment_mgr.h"

namespace {

constexpr char kTag[] = "Environ";
constexpr char kSyncMark[] = "sync";  // a command that another session has forwarded
constexpr uint32_t kHotswapAnswer = 0x83000000;
constexpr uint32_t kMicrophoneOn = 2;
constexpr uint32_t kHighestPlainProfile = 2;
constexpr uint32_t kHighestProfile = 4;

enum KeyboardLock : uint32_t { CAPS_LOCK = 0x2, NUM_LOCK = 0x8, SCROLL_LOCK = 0x20, ANY = 0x3F };

}  // namespace

void CEnvironmentMgr::HandleClientCommand(const CommandMsg& command) {
  switch (command.type) {
    case CMD_TRANSFER_CONFIG:
      return PostToMedia(EVENT_TRANSPORT_CONFIG);
    case CMD_FRAME_RATE:
      return SetFps(command);
    case CMD_CURSOR_BLENDING:
      return SetCursorBlending(command);
    case CMD_CURSOR_BLENDING_CAP: {
      CommandMsg answer = command;
      answer.wparam = media_ && media_->CanBlendCursor();
      Reply(answer, "reply get cursor blending cap cmd error");
      return PostStatus();
    }
    case CMD_CLIENT_INFO:
      if (client_info_) client_info_->HandleClientInfo(command);
      return;
    case CMD_DISCONNECT:
      LogInfo(LOG_OBJ, "[{}] Client disconnected, session idx = {}, id = {}", kTag, handle(),
              session()->id());
      return PostExit();
    case CMD_REQ_EXIT:
      return LogError(LOG_OBJ, "[{}] CMD_DESKTOP_TYPE_REQ_EXIT", kTag);
    case CMD_SEND_ICON_START:
      LogDebug(LOG_OBJ, "[{}] CMD_DESKTOP_TYPE_SEND_ICON_START", kTag);
      return EnableCursorTransport(true);
    case CMD_SEND_ICON_STOP:
      LogDebug(LOG_OBJ, "[{}] CMD_DESKTOP_TYPE_SEND_ICON_STOP", kTag);
      return EnableCursorTransport(false);
    case CMD_HOTSWAP: {
      CommandMsg answer = command;
      std::memcpy(answer.data.data() + 4, &kHotswapAnswer, sizeof kHotswapAnswer);
      return Reply(answer, "reply hotswap cmd error");
    }
    case CMD_CLIENT_REQUEST:
      return HandleClientRequest(command);
    case CMD_SET_ACTIVE_DISPLAY:
      LogDebug(LOG_OBJ, "[{}] CMD_DESKTOP_TYPE_SET_ACTIVE_DISPLAY {}", kTag, command.wparam);
      if (auto screen = ScreenMgr::Instance()) {
        if (screen->IsMultiWindowMode()) env_->active_display_ = command.wparam;
        screen->SetClientActiveId(command.wparam);
      }
      SendCommand(command);
      return;
    case CMD_MICROPHONE_STATUS:
      LogDebug(LOG_OBJ, "[{}] CMD_DESKTOP_TYPE_MICROPHONE_STATUS {}", kTag, command.wparam);
      if (command.wparam != kMicrophoneOn) return;
      if (!media_) return LogError(LOG_OBJ, "[{}] MediaMgr is nullptr", kTag);
      return media_->InitRemoteMic();
  }
}

void CEnvironmentMgr::HandleClientRequest(const CommandMsg& command) {
  const uint32_t value = command.lparam;
  switch (command.wparam) {
    case CLIENT_REQ_DISPLAY: {
      LogDebug(LOG_OBJ, "[{}] CLIENT_REQ_TYPE_DISPLAY = {}", kTag, value);
      ObjEvent event = {
          .type = EVENT_SWITCH_MONITOR_TO, .arg = static_cast<int32_t>(value), .latest = true};
      return PostEvent(&event, true);
    }
    case CLIENT_REQ_BLANK_SCREEN:
    case CLIENT_REQ_LOCK_INPUT:
    case CLIENT_REQ_SYNC_KEYBOARD_LOCK: {
      std::lock_guard lock(control_mutex_);
      if (env_->rights_known_) return HandleControlRequest(command);
      control_requests_[command.wparam] = command;
      return;
    }
    case CLIENT_REQ_SET_ENCODER_PROFILE:
      return SetEncoderProfile(command);
    default:
      LogDebug(LOG_OBJ, "[{}] Unhandled CMD_DESKTOP_TYPE_CLIENT_REQUEST tmp_msg.wparam = {}", kTag,
               command.wparam);
  }
}

void CEnvironmentMgr::BeginControl() {
  std::lock_guard lock(control_mutex_);
  if (env_->rights_known_) return;
  TellScreen();
  for (const auto& [kind, command] : std::exchange(control_requests_, {}))
    HandleControlRequest(command);
  env_->rights_known_ = true;
}

void CEnvironmentMgr::SettleUnconfirmedSettings() {
  std::lock_guard lock(control_mutex_);
  const auto settings = std::exchange(unconfirmed_settings_, {});
  if (env_->remote_control_) return;
  for (const auto& [name, switch_off] : settings) switch_off();
}

void CEnvironmentMgr::HandleControlRequest(const CommandMsg& command) {
  const uint32_t value = command.lparam;
  switch (command.wparam) {
    case CLIENT_REQ_BLANK_SCREEN:
      LogDebug(LOG_OBJ, "[{}] CLIENT_REQ_TYPE_BLANK_SCREEN = {}", kTag, value);
      return SwitchSetting("BlankScreen", value != 0, EVENT_APPLY_BLANK_SCREEN, "SyncBlankScreen");
    case CLIENT_REQ_LOCK_INPUT:
      LogDebug(LOG_OBJ, "[{}] CLIENT_REQ_TYPE_LOCK_INPUT = {}", kTag, value);
      return SwitchSetting("LockKBMS", value != 0, EVENT_APPLY_INPUT_LOCK, "SyncKBMS");
    case CLIENT_REQ_SYNC_KEYBOARD_LOCK:
      return SyncKeyboardLocks(value);
  }
}

void CEnvironmentMgr::SwitchSetting(const char* setting, bool on, SessionEvent type,
                                    const char* signal) {
  if (!env_->remote_control_) {
    // Who only watches may undo what nobody is left to undo.
    const auto screen = ScreenMgr::Instance();
    if (on || (screen && screen->IsRemoteControlled())) return;
  }
  Registry& registry = Registry::Instance();
  if (registry.HasKey(setting) && registry.ReadBool(setting) == on) return;
  registry.WriteBool(setting, on);
  ObjEvent event = {.type = type, .flag = on, .latest = true};
  SendSignal(signal, &event, true);
  if (on && session()->permission().text().empty())
    unconfirmed_settings_[setting] = [=, this] { SwitchSetting(setting, false, type, signal); };
}

void CEnvironmentMgr::PostToMedia(SessionEvent type, bool flag) {
  if (!media_) return;
  ObjEvent event = {.type = type, .flag = flag};
  media_->events().PostEvent(&event, false);
}

void CEnvironmentMgr::SetFps(const CommandMsg& command) {
  const auto sharp = static_cast<uint16_t>(command.lparam);
  const auto smooth = static_cast<uint16_t>(command.wparam);
  for (size_t i = 0; i < env_->VideoCount(); ++i) env_->SetFps(sharp, smooth, i);
  LogDebug(LOG_OBJ, "[{}] [{}] Set FPS to {}", kTag, handle(), env_->GetVideoCfg(0).fps);
  PostStatus();
  Forward(command);
}

void CEnvironmentMgr::SetCursorBlending(const CommandMsg& command) {
  if (media_ && media_->CanBlendCursor()) {
    PostToMedia(EVENT_CURSOR_BLENDING, command.wparam != 0);
    PostStatus();
  }
  Forward(command);
}

void CEnvironmentMgr::SetEncoderProfile(const CommandMsg& command) {
  const uint32_t profile = command.lparam;
  LogDebug(LOG_OBJ, "[{}] CLIENT_REQ_TYPE_SET_ENCODER_PROFILE = {}", kTag, profile);
  if (!env_->multi_video_type_ || profile > kHighestProfile) return;
  const bool plain = profile <= kHighestPlainProfile;
  if (!plain && media_ && media_->status().encoder_type == ENCODER_VIDEO_VAAPI) {
    LogDebug(LOG_OBJ, "[{}] VAAPI doesn't support YUV444 and higher profile settings", kTag);
    return PostStatus();
  }
  if (plain || (env_->pp_config_ & 1) != 0) {
    env_->encoder_profile_ = profile;
    PostToMedia(EVENT_ENCODER_PROFILE);
  } else {
    LogDebug(LOG_OBJ, "[{}] YUV444 and higher profile settings are not supported under legacy mode",
             kTag);
  }
  PostStatus();
  Forward(command);
}

void CEnvironmentMgr::SyncKeyboardLocks(uint32_t locks) {
  if (!env_->remote_control_ || Registry::Instance().ReadBool("NoSyncKeyboardLocks")) return;
  LogDebug(LOG_OBJ, "[{}] CLIENT_REQ_TYPE_SYNC_KEYBOARD_LOCK = {}", kTag, locks);
  if ((locks & ANY) == 0) return;
  if (input_) {
    input_->SyncKeyboardLocks((locks & CAPS_LOCK) != 0, (locks & NUM_LOCK) != 0,
                              (locks & SCROLL_LOCK) != 0);
  }
  ObjEvent event = {
      .type = EVENT_KEYBOARD_LOCKS, .arg = static_cast<int32_t>(handle()), .latest = true};
  SendSignal("SyncKbLksSessionIdx", &event, true);
}

void CEnvironmentMgr::EnableCursorTransport(bool on) {
  std::lock_guard lock(cursor_mutex_);
  if (!running()) return;  // HandleStop may have released it already
  if (!cursor_transport_ && on && data_)
    cursor_transport_ = std::make_shared<CursorTransport>(data_->items());
  if (cursor_transport_) cursor_transport_->Enable(on);
}

void CEnvironmentMgr::Forward(const CommandMsg& command) {
  if (command.text() == kSyncMark) return;
  CommandMsg forwarded = command;
  forwarded.set_text(kSyncMark);
  ObjEvent event = {.type = EVENT_CLIENT_COMMAND, .data = reinterpret_cast<uintptr_t>(&forwarded)};
  services_.post_to_others(event, false);
}

ssize_t CEnvironmentMgr::SendCommand(const CommandMsg& command) {
  if (!running()) return -1;
  const auto& stream = env_->cmd_s2c_stream_;
  if (!stream) return -1;  // he has no command channel
  const ssize_t sent = stream->send(&command, sizeof command);
  if (sent <= 0 && running()) {
    LogError(LOG_QMF, "[{}] Send failed, exit", kTag);
    PostExit();
  }
  return sent;
}

void CEnvironmentMgr::Reply(const CommandMsg& command, const char* error) {
  if (ssize_t sent = SendCommand(command); sent <= 0)
    LogNetworkError(error, static_cast<int>(sent));
}
