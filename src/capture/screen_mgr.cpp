// The screen manager's life: its connection, its thread and the change of user.
#include "capture/screen_mgr.h"

#define explicit explicit_  // a field name in this C header
#include <xcb/xkb.h>
#undef explicit

#include <boost/asio/post.hpp>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/paths.h"
#include "desktop/active_session_monitor.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Systemd::ActiveSessionMonitor;

constexpr char kTag[] = "ScreenMgr";
constexpr auto kPass = 100ms;
constexpr auto kConnectLimit = 3s;       // for the first connect
constexpr auto kAnswerLimit = 10s;       // for all that is asked then; the machine may be busy
constexpr auto kFreshPause = 30s;        // a change of user older than this is over
constexpr int kReconnectAttempts = 120;  // one a second
constexpr auto kMonitorUpdateDelay = 1s;
constexpr auto kClipboardDelay = 150ms;
constexpr auto kPortalDelay = 3s;  // the desktop of a user who has just come is still starting

struct CurrentScreen {
  std::mutex mutex;  // guards screen
  std::shared_ptr<ScreenMgr> screen;
};
CurrentScreen& Current() {
  static auto* current = new CurrentScreen;  // threads may ask until the very end
  return *current;
}

template <typename Hook, typename... Args>
void Call(const Hook& hook, Args... args) {
  if (hook) hook(args...);
}

}  // namespace

ScreenHooks& ScreenMgr::Hooks() {
  static auto* hooks = new ScreenHooks;
  return *hooks;
}

std::shared_ptr<ScreenMgr> ScreenMgr::Instance() {
  std::lock_guard lock(Current().mutex);
  return Current().screen;
}

void ScreenMgr::SetInstance(std::shared_ptr<ScreenMgr> screen) {
  {
    std::lock_guard lock(Current().mutex);
    screen.swap(Current().screen);
  }
  if (screen) screen->Stop();
}

ScreenMgr::ScreenMgr(std::shared_ptr<BoostAsio> pool, bool multi_window_supported)
    : pool_(std::move(pool)),
      multi_window_supported_(multi_window_supported),
      keyboard_(Hooks().make_keyboard_map ? Hooks().make_keyboard_map() : nullptr),
      monitor_update_timer_(*pool_),
      blank_screen_timer_(*pool_),
      lock_kbms_timer_(*pool_),
      selection_timer_(*pool_),
      give_back_timer_(*pool_),
      portal_timer_(*pool_) {
  bool connected = ConnectXServer();
  if (!connected) {
    ActiveSessionMonitor::Instance().DisconnectX();
    const auto limit = Clock::now() + kConnectLimit;
    while (!connected && Clock::now() < limit) {
      ActiveSessionMonitor::Instance().SearchDisplay();
      std::this_thread::sleep_for(1s);
      connected = ConnectXServer();
    }
  }
  if (!connected) {
    LogError(LOG_QMF, "[{}] Failed to connect X server", kTag);
    return;
  }
  {
    const auto connection = xcb_.get_connection();
    if (!connection) return;
    const XTimeLimit limit(xcb_get_file_descriptor(connection.get()), kAnswerLimit);
    ReleaseInput();
    if (!UpdateMonitorInfo()) return;
  }
  Call(Hooks().notify_switch_monitor);
  ready_ = true;
}

ScreenMgr::~ScreenMgr() {
  stop_ = true;
  wake_.notify_all();
  if (!thread_.joinable()) return;
  // The thread itself may have held the last reference, for the length of one pass.
  if (thread_.get_id() == std::this_thread::get_id())
    thread_.detach();
  else
    thread_.join();
}

bool ScreenMgr::ConnectXServer() {
  const Systemd::Session session = ActiveSessionMonitor::Instance().GetActiveSession();
  {
    std::lock_guard lock(session_mutex_);
    session_ = session;
    if (session.uid != uid_) {
      if (uid_ != -1)
        LogInfo(LOG_QMF, "[{}] Detected UID changed from {} to {}", kTag, uid_, session.uid);
      uid_ = session.uid;
      pause_time_ = Clock::now();
    }
    connected_pause_ = pause_time_;
  }
  const auto connection = xcb_.connect();
  if (!connection) return false;
  const XTimeLimit limit(xcb_get_file_descriptor(connection.get()), kAnswerLimit);
  if (started_ && !stop_) SelectEvents();

  int width = 0, height = 0;
  const uint8_t depth = xcb_.get_root_depth();
  if (!xcb_.get_screen_size(&width, &height)) {
    LogError(LOG_QMF, "[{}] Missing screen info", kTag);
    return false;
  }
  if (depth != 24 && depth != 30) {
    LogError(LOG_QMF, "[{}] Screen depth {} is not supported", kTag, depth);
    xcb_.disconnect();
    return false;
  }
  LogInfo(LOG_QMF, "[{}] Screen {}x{}", kTag, width, height);
  xcb_.flush();
  return true;
}

void ScreenMgr::SelectEvents() {
  auto connection = xcb_.get_connection();
  const xcb_window_t root = xcb_.get_root_window();
  if (!connection) return;
  xfixes_first_event_ = randr_first_event_ = 0;

  XExtension info;
  if (xcb_.query_shm_version(&info))
    LogDebug(LOG_QMF, "[{}] XShm version = {}.{}", kTag, info.major, info.minor);
  else
    LogError(LOG_QMF, "[{}] Missing XShm extesion", kTag);

  if (xcb_.query_xfixes_version(&info)) {
    LogDebug(LOG_QMF, "[{}] XFixes version = {}.{}, first event = {}", kTag, info.major, info.minor,
             info.first_event);
    xfixes_first_event_ = info.first_event;
    xcb_xfixes_select_selection_input(connection.get(), root, xcb_.intern_atom("CLIPBOARD", true),
                                      XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER);
    // Under Wayland this server doesn't know the pointer that the user sees.
    if (!GetOwner().wayland)
      xcb_xfixes_select_cursor_input(connection.get(), root,
                                     XCB_XFIXES_CURSOR_NOTIFY_MASK_DISPLAY_CURSOR);
  } else {
    LogError(LOG_QMF, "[{}] Missing XFixes extesion", kTag);
  }

  if (xcb_.query_randr_version(&info)) {
    LogDebug(LOG_QMF, "[{}] XRandR version = {}.{}, first event = {}", kTag, info.major, info.minor,
             info.first_event);
    randr_first_event_ = info.first_event;
    xcb_randr_select_input(connection.get(), root,
                           XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE | XCB_RANDR_NOTIFY_MASK_CRTC_CHANGE |
                               XCB_RANDR_NOTIFY_MASK_OUTPUT_CHANGE |
                               XCB_RANDR_NOTIFY_MASK_OUTPUT_PROPERTY);
  } else {
    LogError(LOG_QMF, "[{}] Missing XRandR extesion", kTag);
  }

  if (xcb_.query_xtest_version(&info))
    LogDebug(LOG_QMF, "[{}] XTest version = {}.{}", kTag, info.major, info.minor);
  else
    LogError(LOG_QMF, "[{}] Missing XTest extesion", kTag);
  BindKeyboard();
}

void ScreenMgr::BindKeyboard() {
  xkb_first_event_ = 0;
  if (!keyboard_) return;
  KeyboardMap::Extension info;
  if (!keyboard_->Init(xcb_.get_connection(), &info)) {
    LogError(LOG_QMF, "[{}] Missing XKB extesion", kTag);
    return;
  }
  xkb_first_event_ = info.first_event;
  LogDebug(
      LOG_QMF, "[{}] XKB version = {}.{}, first event = {}, first error = {}, repeat_interval = {}",
      kTag, info.major, info.minor, info.first_event, info.first_error, xcb_.get_repeat_interval());
  LogDebug(LOG_QMF, "[{}] X11 core keyboard device (ID = {}) layouts:", kTag,
           keyboard_->GetDeviceId());
  for (uint32_t i = 0; i < keyboard_->GetLayoutCount(); ++i)
    LogDebug(LOG_QMF, "[{}]  {}{}: {}", kTag, i == keyboard_->GetActiveLayout() ? "*" : " ", i,
             keyboard_->GetLayoutName(i));
}

void ScreenMgr::ReleaseInput() {
  if (GetOwner().wayland) return;
  xcb_.release_stuck_keys();
  xcb_.release_all_buttons();
}

ScreenMgr::Owner ScreenMgr::GetOwner() const {
  std::lock_guard lock(session_mutex_);
  return {session_.uid, session_.IsGreeter(), session_.session_type == "wayland"};
}

void ScreenMgr::Post(Task task) {
  if (pool_->stopped()) return;
  boost::asio::post(pool_->context(), [weak = weak_from_this(), task] {
    if (auto self = weak.lock()) (self.get()->*task)();
  });
}

void ScreenMgr::Arm(Timer& timer, std::chrono::milliseconds delay, Task task) {
  timer.Arm(delay, [weak = weak_from_this(), task] {
    if (auto self = weak.lock()) (self.get()->*task)();
  });
}

void ScreenMgr::Start() {
  if (stop_ || started_.exchange(true)) return;
  paused_ = false;
  user_changed_ =
      ActiveSessionMonitor::Instance().connect([weak = weak_from_this()](unsigned uid, unsigned) {
        if (auto self = weak.lock()) self->OnActiveUserChanged(uid);
      });
  SelectEvents();
  if (GetOwner().wayland) Post(&ScreenMgr::StartPortal);
  const uint32_t uid = ActiveSessionMonitor::Instance().ActiveUid();
  if (uid != GetOwner().uid) OnActiveUserChanged(uid);  // since the connect
  thread_ = std::thread(&ScreenMgr::Run, weak_from_this());
  Arm(blank_screen_timer_, 0ms, &ScreenMgr::OnBlankScreenTimer);
  LogDebug(LOG_QMF, "[{}] Blank screen sync timer added", kTag);
  if (IsKivEdition()) return;
  input_lock_.Watch();
  Arm(lock_kbms_timer_, 0ms, &ScreenMgr::OnLockKbmsTimer);
  LogDebug(LOG_QMF, "[{}] Lock keyboard and mouse sync timer added", kTag);
}

void ScreenMgr::Stop() {
  {
    std::lock_guard lock(wake_mutex_);
    stop_ = true;
  }
  wake_.notify_all();
  monitor_update_timer_.Cancel();
  blank_screen_timer_.Cancel();
  lock_kbms_timer_.Cancel();
  portal_timer_.Cancel();
  input_lock_.Close();
  GiveBack();
  ReplacePortal(nullptr);
  xcb_.disconnect();
}

bool ScreenMgr::Sleep(std::chrono::milliseconds time) {
  std::unique_lock lock(wake_mutex_);
  return !wake_.wait_for(lock, time, [this] { return stop_.load(); });
}

void ScreenMgr::Run(std::weak_ptr<ScreenMgr> weak) {
  SetThreadName("ScreenMgr");
  while (auto self = weak.lock()) {
    if (self->RunOnce()) continue;
    LogInfo(LOG_QMF, "[{}] Thread stopped", kTag);
    self->user_changed_.disconnect();
    return;
  }
}

bool ScreenMgr::RunOnce() {
  if (xcb_.has_error() && !paused_ && !stop_) Pause();  // the user may start another X server
  if (stop_) return false;
  bool reconnect = paused_;
  if (reconnect) {
    std::lock_guard lock(session_mutex_);
    reconnect = Clock::now() - pause_time_ < kFreshPause;
  }
  if (reconnect && !ReconnectXServer()) {
    if (!stop_.exchange(true)) connect_failed_signal_();
    return false;
  }
  if (!xcb_.has_error()) {
    if (input_lock_.DevicesChanged()) Arm(lock_kbms_timer_, 0ms, &ScreenMgr::OnLockKbmsTimer);
    HandleXEvents();
  }
  return Sleep(kPass);
}

void ScreenMgr::HandleXEvents() {
  bool cursor_changed = false;
  while (auto event = xcb_.poll_for_event()) {
    const uint8_t type = event->response_type & 0x7F;
    if (type == 0) continue;  // the error of a request that nobody waits for
    if (type == randr_first_event_) {
      const auto* change =
          reinterpret_cast<const xcb_randr_screen_change_notify_event_t*>(event.get());
      LogInfo(LOG_QMF, "[{}] Received Screen Change, width = {}, height = {}", kTag, change->width,
              change->height);
      Arm(monitor_update_timer_, kMonitorUpdateDelay, &ScreenMgr::SendUpdatedMonitorInfos);
      LogDebug(LOG_QMF, "[{}] SendUpdatedMonitorInfos() scheduled in 1 sec", kTag);
    } else if (xfixes_first_event_ != 0 && type == xfixes_first_event_) {
      Arm(selection_timer_, kClipboardDelay, &ScreenMgr::PostClipboardChange);
    } else if (xfixes_first_event_ != 0 && type == xfixes_first_event_ + 1) {
      cursor_changed = true;
    } else if (type == xkb_first_event_) {
      HandleKeyboardEvent(event.get());
    } else {
      LogDebug(LOG_QMF, "[{}] Ignore X11 event type = {} ({})", kTag, event->response_type,
               Xcb::event_label(event->response_type));
    }
  }
  // Once for all changes of this pass: only the newest shape can still be read.
  if (cursor_changed && !cursor_signal_.empty()) Post(&ScreenMgr::OnCursorChanged);
}

void ScreenMgr::HandleKeyboardEvent(const xcb_generic_event_t* event) {
  switch (event->pad0) {  // the XKB event type
    case XCB_XKB_NEW_KEYBOARD_NOTIFY:
    case XCB_XKB_MAP_NOTIFY:
      LogDebug(
          LOG_QMF, "[{}] Got {}", kTag,
          event->pad0 == XCB_XKB_MAP_NOTIFY ? "XCB_XKB_MAP_NOTIFY" : "XCB_XKB_NEW_KEYBOARD_NOTIFY");
      keyboard_->get_x11_keymap_and_state();
      break;
    case XCB_XKB_STATE_NOTIFY: {
      const auto* state = reinterpret_cast<const xcb_xkb_state_notify_event_t*>(event);
      LogDebug(LOG_QMF, "[{}] Got XCB_XKB_STATE_NOTIFY", kTag);
      keyboard_->UpdateMask(state->baseMods, state->latchedMods, state->lockedMods,
                            static_cast<uint32_t>(state->baseGroup),
                            static_cast<uint32_t>(state->latchedGroup), state->lockedGroup);
      break;
    }
    default:
      LogDebug(LOG_QMF, "[{}] Unhandled XKB Event = {} ({}), pad0 = {}", kTag, event->response_type,
               Xcb::event_label(event->response_type), event->pad0);
  }
}

void ScreenMgr::OnCursorChanged() {
  auto cursor = xcb_.get_cursor_image();
  if (!cursor) return;
  cursor_signal_(
      cursor->width, cursor->height, cursor->xhot, cursor->yhot,
      static_cast<uint16_t>(4 * cursor->width),
      static_cast<uint64_t>(xcb_xfixes_get_cursor_image_cursor_image_length(cursor.get())),
      xcb_xfixes_get_cursor_image_cursor_image(cursor.get()));
}

void ScreenMgr::PostClipboardChange() { Call(Hooks().clipboard_changed); }

void ScreenMgr::OnActiveUserChanged(uint32_t uid) {
  {
    std::lock_guard lock(session_mutex_);
    uid_ = uid;
  }
  Pause();
}

void ScreenMgr::Pause() {
  {
    std::lock_guard lock(session_mutex_);
    pause_time_ = Clock::now();
  }
  portal_failures_ = 0;
  if (paused_.exchange(true)) return;
  LogInfo(LOG_QMF, "[{}] Pausing...", kTag);
  if (!xcb_.has_error()) Call(Hooks().display_pauses);
  Call(Hooks().update_file_transfer_status, false);
}

bool ScreenMgr::ReconnectXServer() {
  LogInfo(LOG_QMF, "[{}] Continue with UID = {}", kTag,
          ActiveSessionMonitor::Instance().ActiveUid());
  // The former user may come back when nobody can reach his display.
  SetBlankScreen(false);
  ReleaseInput();
  ReplacePortal(nullptr);
  bool connected = false;
  for (int i = 0; i < kReconnectAttempts && !connected; ++i) {
    ActiveSessionMonitor::Instance().SearchDisplay();
    if (!Sleep(1s)) return false;
    connected = ConnectXServer();
  }
  if (!connected) {
    LogError(LOG_QMF, "[{}] Failed to connect X server!", kTag);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] Connected to X server", kTag);
  ReleaseInput();
  Call(Hooks().update_file_transfer_status, true);
  Call(Hooks().request_sync_keyboard_locks);
  SendUpdatedMonitorInfos();
  ++move_count_;
  {
    // The user may have changed once more meanwhile: then the next pass follows him.
    std::lock_guard lock(session_mutex_);
    if (pause_time_ != connected_pause_) return true;
    paused_ = false;
  }
  if (GetOwner().wayland) Arm(portal_timer_, kPortalDelay, &ScreenMgr::StartPortal);
  Arm(blank_screen_timer_, 0ms, &ScreenMgr::OnBlankScreenTimer);
  return true;
}

void ScreenMgr::SendUpdatedMonitorInfos() {
  LogDebug(LOG_QMF, "[{}] SendUpdatedMonitorInfos()", kTag);
  int change = 0;
  if (!UpdateMonitorInfo(&change)) return;
  // A viewer with a window for each monitor must know of a new one before its picture comes.
  const bool tell_first = multi_window_ && change > 0;
  if (tell_first) SendMonitorInfoFile();
  Call(Hooks().notify_switch_monitor);
  // Waits for slow viewers, which the pictures of a user who has just come must not.
  if (!tell_first) Post(&ScreenMgr::SendMonitorInfoFile);
}
