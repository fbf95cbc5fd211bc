// The thread of CInput, its mouse and the lock screen. Keys are in input_keys.cpp.
#include "input/input.h"

#include <unistd.h>

#include <array>
#include <thread>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "desktop/screen_lock.h"
#include "transport/socket_stream_virtual.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Control";
constexpr char kFile[] = "input.cpp";
constexpr auto kRightsRetry = 10ms;
constexpr auto kDisplayRetry = 1s;
constexpr auto kNoMonitorPause = 100ms;
/// After a click, so that its effect comes before what the viewer does next.
constexpr auto kClickPause = 50ms;

enum XButton : uint8_t { kLeft = 1, kMiddle = 2, kRight = 3, kFirstExtra = 8 };

/// Only root can have the virtual mice, and the settings may rule them out.
bool ChooseXTest(UInput& mice) {
  if (geteuid() != 0) return true;
  Registry& settings = Registry::Instance();
  return settings.HasKey("XTestInput") ? settings.ReadBool("XTestInput") : !mice.IsReady();
}

uint16_t RepeatInterval() {
  Registry& settings = Registry::Instance();
  if (settings.HasKey("KeyAutoRepeatInterval"))
    return static_cast<uint16_t>(settings.ReadInt("KeyAutoRepeatInterval"));
  auto screen = ScreenMgr::Instance();
  return screen ? screen->GetXcb().get_repeat_interval() : 0;
}

}  // namespace

CInput::CInput(CBaseObj* parent, std::shared_ptr<BoostAsio> pool,
               std::shared_ptr<CEnvData> env_data, std::chrono::milliseconds key_hold, UInput& mice)
    : CBaseObj(parent),
      pool_(std::move(pool)),
      env_data_(std::move(env_data)),
      key_hold_(key_hold),
      injector_(std::make_shared<InputInjector>(ChooseXTest(mice), mice)) {
  SetOwnThread(true);  // nobody sends it anything but news of monitors, which it looks up
  LogInfo(LOG_QMF, "[{}] Fake keyboard/mouse input with {}", kTag,
          injector_->use_xtest() ? "XTEST" : "UINPUT");
  const bool detect_repeat = Registry::Instance().ReadBool("DetectKeyAutoRepeat");
  const uint16_t interval = RepeatInterval();
  if (detect_repeat) release_delay_ = std::chrono::milliseconds(interval);
  LogInfo(LOG_QMF, "[{}] detect_key_auto_repeat_ = {}, key_auto_repeat_interval_ = {}", kTag,
          detect_repeat, interval);
}

CInput::~CInput() {
  Stop();
  Join(0);  // wakes it, should the stream still be open
}

int CInput::Init() { return CBaseThread::Init(0) == 0 ? 0 : -1; }

void CInput::ReleaseAll() { injector_->ReleaseAll(); }

void CInput::Run() {
  SetThreadName("Input");
  int result = 1;
  while (result > 0 && !stop_requested()) {
    ControlMsg message;
    result = Receive(&message);
    if (result <= 0) continue;
    WaitForRights();
    WaitForDisplay();
    if (!env_data_->rights_known_ || !env_data_->remote_control_) continue;
    Handle(message);
    // Whoever took the right away meanwhile may have missed what this message pressed.
    if (!env_data_->remote_control_) injector_->ReleaseAll();
  }
  release_timers_.clear();
  injector_->ReleaseAll();
  if (result > 0) return;
  LogNetworkError("Recv input msg failed", result);
  ObjEvent exit{.arg = result};
  SendSignal("Exit", &exit, false);
}

/// What the viewer does meanwhile stays in his stream, which holds only so much.
void CInput::WaitForRights() {
  const auto& stream = env_data_->control_stream_;
  while (!env_data_->rights_known_ && !stop_requested() && stream && stream->connected())
    std::this_thread::sleep_for(kRightsRetry);
}

void CInput::WaitForDisplay() {
  const auto& stream = env_data_->control_stream_;
  while (!stop_requested() && stream && stream->connected()) {
    auto screen = ScreenMgr::Instance();
    const bool paused = !screen || screen->IsPaused();
    const bool broken = !screen || screen->GetXcb().has_error();
    if (!paused && !broken) return;
    screen.reset();
    LogTrace(LOG_QMF, "[{}] ({}:{}) CInput sleeping, IsPaused() = {}, has_error() = {}", kTag,
             kFile, __LINE__, paused, broken);
    std::this_thread::sleep_for(kDisplayRetry);
  }
}

int CInput::Receive(ControlMsg* message) {
  std::array<std::byte, ControlMsg::kSize> bytes;
  for (size_t received = 0; received < bytes.size();) {
    const auto& stream = env_data_->control_stream_;
    const ssize_t count =
        stream ? stream->recv(bytes.data() + received, bytes.size() - received, -1) : -1;
    if (count <= 0) return static_cast<int>(count);
    received += static_cast<size_t>(count);
  }
  ByteReader reader(bytes);
  *message = {.type = reader.U32Le(), .wparam = reader.U32Le(), .lparam = reader.U32Le()};
  return static_cast<int>(bytes.size());
}

void CInput::Handle(const ControlMsg& message) {
  last_input_time_ = Clock::now();
  auto screen = ScreenMgr::Instance();
  const int32_t window = screen ? Window(*screen) : 0;
  if (!screen || !(window != 0 ? screen->GetMonitorInfo(window, &monitor_)
                               : screen->GetActiveMonitorInfo(&monitor_))) {
    std::this_thread::sleep_for(kNoMonitorPause);
    return;
  }
  // Asked each time: the login screen and the desktop behind it may be of different kinds.
  UseScreenPixels(&monitor_);
  monitor_id_ = monitor_.id;

  switch (message.type) {
    // These are in no log: they may spell a password.
    case CONTROL_MSG_KEYDOWN:
    case CONTROL_MSG_KEYUP:
      return OnKey(message);
    case CONTROL_MSG_USER1:
      return OnCharacter(message.lparam);
    default:
      LogTrace(LOG_QMF,
               "[{}] ({}:{}) Dump Control Message\ntype = {}({:x}), wparam = {}({:x}), lparam = "
               "{}({:x})",
               kTag, kFile, __LINE__, message.type, message.type, message.wparam, message.wparam,
               message.lparam, message.lparam);
  }
  switch (message.type) {
    case CONTROL_MSG_LBUTTONDOWN:
    case CONTROL_MSG_LBUTTONUP:
      return OnButton(kLeft, message, message.type == CONTROL_MSG_LBUTTONDOWN);
    case CONTROL_MSG_RBUTTONDOWN:
    case CONTROL_MSG_RBUTTONUP:
      return OnButton(kRight, message, message.type == CONTROL_MSG_RBUTTONDOWN);
    case CONTROL_MSG_MBUTTONDOWN:
    case CONTROL_MSG_MBUTTONUP:
      return OnButton(kMiddle, message, message.type == CONTROL_MSG_MBUTTONDOWN);
    case CONTROL_MSG_XBUTTONDOWN:
    case CONTROL_MSG_XBUTTONUP:
      return OnExtraButton(message);
    case CONTROL_MSG_WHEELMOVE:
      return OnWheel(message);
    case CONTROL_MSG_MOUSEMOVE: {
      const PointerPosition position = ToScreen(message.lparam, monitor_);
      return MouseMove(position.x, position.y, false);
    }
    case CONTROL_MSG_MOUSEMOVERELEX: {
      const PointerPosition position =
          relative_pointer_.Move(static_cast<int16_t>(LowHalf(message.lparam)),
                                 static_cast<int16_t>(HighHalf(message.lparam)), monitor_);
      return MouseMove(position.x, position.y, false);
    }
    case CONTROL_MSG_LOCKSCREEN:
      if (message.lparam != 2) return;
      LogInfo(LOG_QMF, "[{}] Received Win+L key, locking screen", kTag);
      LockScreen(Systemd::ActiveSessionMonitor::Instance().GetActiveSession());
      return;
    default:
      return;
  }
}

void CInput::PressAt(uint8_t button, PointerPosition position, const ControlMsg& message) {
  PressWaitingCtrl();
  // A viewer that doesn't know the position sends 0.
  if (LowHalf(message.lparam) != 0 && HighHalf(message.lparam) != 0)
    MouseMove(position.x, position.y, false);
  MouseClick(button, true);
}

void CInput::OnButton(uint8_t button, const ControlMsg& message, bool pressed) {
  const PointerPosition position = ToScreen(message.lparam, monitor_);
  relative_pointer_.SetAnchor(position);
  if (pressed) return PressAt(button, position, message);
  MouseClick(button, false);
  if (button == kLeft) std::this_thread::sleep_for(kClickPause);
}

void CInput::OnExtraButton(const ControlMsg& message) {
  const uint16_t which = HighHalf(message.wparam);
  if (which != 1 && which != 2) return;
  const auto button = static_cast<uint8_t>(kFirstExtra + which - 1);
  if (message.type == CONTROL_MSG_XBUTTONDOWN)
    PressAt(button, ToScreen(message.lparam, monitor_), message);
  else
    MouseClick(button, false);
}

void CInput::OnWheel(const ControlMsg& message) {
  const auto horizontal = static_cast<int16_t>(LowHalf(message.wparam));
  const auto vertical = static_cast<int16_t>(HighHalf(message.wparam));
  PressWaitingCtrl();
  injector_->Wheel(horizontal, vertical == -1 ? 0 : vertical);
}

int32_t CInput::Window(const ScreenMgr& screen) const {
  if (!screen.IsMultiWindowMode()) return 0;
  if (!env_data_->multi_video_stream_) return static_cast<int32_t>(screen.GetClientActiveId());
  const uint32_t own = env_data_->active_display_;
  const bool known = own != 0 && own <= screen.GetMonitorCount(true);
  return known ? static_cast<int32_t>(own) : 1;  // he begins in the first window
}

void CInput::MouseMove(int16_t x, int16_t y, bool relative) {
  auto screen = ScreenMgr::Instance();
  const int32_t window = screen ? Window(*screen) : 0;
  if (const int32_t id = monitor_id_; window != 0 && id != window) {
    LogWarning(LOG_QMF, "[{}] Skip mouse move, client changed active display ID from {} to {}",
               kTag, id, window);
    return;
  }
  injector_->Move(x, y, relative);
}

void CInput::MouseClick(uint8_t button, bool pressed) { injector_->Button(button, pressed); }
bool CInput::IsPressed(uint8_t button) const { return injector_->IsPressed(button); }
