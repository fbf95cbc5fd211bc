// What the screen manager changes on the local user's desktop, and gives back: resolution,
// blank screen and input lock.
#include <algorithm>
#include <cstdlib>

#include "base/logger.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "screencast/portal_manager.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "ScreenMgr";
constexpr auto kBlankInterval = 10s;
constexpr auto kLockInterval = 60s;
constexpr auto kGiveBackRetry = 2s;
constexpr auto kPortalRetry = 30s;  // when the screencast program can't be started
constexpr double kWantedRate = 60;

bool IsInputLocked() { return Registry::Instance().ReadBool("LockKBMS"); }

}  // namespace

bool ScreenMgr::GetWatchedEntry(MonitorInfo* monitor) const {
  std::lock_guard lock(monitor_mutex_);
  if (active_monitor_ >= monitor_list_.size()) return false;
  *monitor = monitor_list_[active_monitor_];
  return true;
}

uint32_t ScreenMgr::FindOutputMode(uint32_t* width, uint32_t* height, bool nearest) {
  const uint32_t monitor = active_monitor_;
  return nearest ? xcb_.find_nearest_output_mode(monitor, width, height, kWantedRate)
                 : xcb_.find_output_mode(monitor, *width, *height, kWantedRate);
}

void ScreenMgr::SaveActiveMonitor() {
  std::lock_guard control(control_mutex_);
  const Owner owner = GetOwner();
  MonitorInfo monitor;
  const bool found = GetWatchedEntry(&monitor);
  BorrowedDesktops::Desktop& desktop = borrowed_.Of(owner.uid);
  const bool changed = desktop.set_mode != 0;
  if (found && changed) {
    // A further session must not take the mode that we set for an earlier one for the user's.
    if (monitor.is_virtual || monitor.output_name == desktop.monitor) return;
    // Nobody looks at that monitor any more, and only one mode of each user is remembered.
    if (!RestoreMode(desktop)) return;
  }
  desktop = {.blank = desktop.blank};
  if (found && !monitor.is_virtual && !owner.greeter) {
    desktop.monitor = monitor.output_name;
    desktop.mode =
        owner.wayland ? PortalMode(monitor.initial_mode) : std::to_string(monitor.initial_mode);
  }
  if (changed) borrowed_.Store();
}

bool ScreenMgr::SetMonitorResolution(uint32_t width, uint32_t height, bool nearest) {
  std::unique_lock control(control_mutex_);
  MonitorInfo monitor;
  if (!GetWatchedEntry(&monitor)) return false;
  if (monitor.is_virtual) {
    LogError(LOG_QMF, "[{}] Unable to change resolution for virtual monitor", kTag);
    return false;
  }
  if (monitor.width == width && monitor.height == height) return false;
  const Owner owner = GetOwner();
  BorrowedDesktops::Desktop& desktop = borrowed_.Of(owner.uid);
  if (owner.wayland) {
    desktop.wish = {.output = monitor.name,
                    .width = static_cast<int32_t>(width),
                    .height = static_cast<int32_t>(height),
                    .nearest = nearest,
                    .requested = true,
                    .refresh_rate = kWantedRate};
    SendPortalWish();
    return true;
  }
  const uint32_t wanted_width = width, wanted_height = height;
  const uint32_t mode = FindOutputMode(&width, &height, nearest);
  if (mode == 0) {
    LogError(LOG_QMF, "[{}] Resolution {}x{} is not supported", kTag, wanted_width, wanted_height);
    return false;
  }
  if (mode == monitor.mode) return false;
  const bool changed =
      ChangeMode(desktop, mode, [&] { return xcb_.set_monitor_mode(active_monitor_, mode); });
  control.unlock();
  UpdateMonitorInfo();  // the next viewer is told the new size
  return changed;
}

void ScreenMgr::RefreshMonitors() { UpdateMonitorInfo(); }

bool ScreenMgr::ChangeMode(BorrowedDesktops::Desktop& desktop, uint32_t mode,
                           const std::function<bool()>& change) {
  // Written down first, so that a crash at any moment leaves enough to undo it.
  const uint32_t earlier = std::exchange(desktop.set_mode, mode);
  borrowed_.Store();
  if (change()) return true;
  desktop.set_mode = earlier;
  borrowed_.Store();
  return false;
}

bool ScreenMgr::RestoreMode(const BorrowedDesktops::Desktop& desktop) {
  if (!RebuildMonitors(nullptr)) return false;  // the list may be older than our own change
  const std::vector<MonitorInfo> monitors = GetMonitorList();
  const auto monitor = std::ranges::find(monitors, desktop.monitor, &MonitorInfo::output_name);
  if (monitor == monitors.end()) return true;
  if (GetOwner().wayland) return RestorePortalMode(*monitor, desktop.mode);
  // In any other mode than ours the user has chosen for himself meanwhile.
  if (monitor->mode != desktop.set_mode) return true;
  LogInfo(LOG_QMF, "[{}] Restoring monitor {}'s resolution", kTag, monitor->name);
  const auto index = static_cast<uint32_t>(monitor - monitors.begin());
  const auto own = static_cast<uint32_t>(strtoul(desktop.mode.c_str(), nullptr, 10));
  if (xcb_.set_monitor_mode(index, own)) RebuildMonitors(nullptr);
  return true;
}

void ScreenMgr::RestoreMonitorResolution() {
  std::lock_guard control(control_mutex_);
  {
    std::lock_guard lock(monitor_mutex_);
    if (!data_channels_.empty()) return;
  }
  BorrowedDesktops::Desktop& desktop = borrowed_.Of(GetOwner().uid);
  const bool changed = desktop.set_mode != 0;
  if (changed && !RestoreMode(desktop)) return;
  desktop = {.blank = desktop.blank};
  if (changed) borrowed_.Store();
}

void ScreenMgr::GiveBack() {
  {
    std::lock_guard control(control_mutex_);
    // Who has served viewers knows better: the settings may have been cleared meanwhile.
    if (!started_) borrowed_.Load(GetOwner().uid);
  }
  SetBlankScreen(false);
  RestoreMonitorResolution();

  std::lock_guard control(control_mutex_);
  user_returns_.disconnect();
  borrowed_.Store();  // for the object that follows
  if (!borrowed_.AnyChanged()) return;
  const auto try_later = [weak = weak_from_this()](auto&&...) {
    if (auto self = weak.lock())
      self->Arm(self->give_back_timer_, kGiveBackRetry, &ScreenMgr::OnGiveBackTimer);
  };
  auto& desktop_user = Systemd::ActiveSessionMonitor::Instance();
  user_returns_ = desktop_user.connect(try_later);
  if (borrowed_.Of(desktop_user.ActiveUid()).changed()) try_later();
}

void ScreenMgr::OnGiveBackTimer() {
  // Whoever serves viewers does it at their end.
  const auto serving = [this] { return (started_ && !stop_) || Instance().get() != this; };
  if (serving()) return;
  ConnectXServer();  // anew, as it may be another user's
  const auto portal = MakePortalToGiveBack();
  const bool reached = !portal || portal->Start();
  if (serving()) return;  // that took seconds
  GiveBack();
  if (portal && portal == Portal()) ReplacePortal(nullptr);
  if (!reached) Arm(give_back_timer_, kPortalRetry, &ScreenMgr::OnGiveBackTimer);
}

void ScreenMgr::SetRemoteControl(int32_t session, bool enable) {
  LogInfo(LOG_QMF, "[{}] Set remote control() enable: {}", kTag, enable);
  std::lock_guard lock(monitor_mutex_);
  remote_control_[session] = enable;
}

bool ScreenMgr::IsRemoteControlled() const {
  std::lock_guard lock(monitor_mutex_);
  return remote_control_.empty() || std::any_of(remote_control_.begin(), remote_control_.end(),
                                                [](const auto& entry) { return entry.second; });
}

void ScreenMgr::SetBlankScreen(bool on) {
  std::lock_guard control(control_mutex_);
  bool& blank = borrowed_.Of(GetOwner().uid).blank;
  // Tested under the mutex: Stop gives the screen back after it has set stop_.
  if (on ? stop_ || paused_ || !IsRemoteControlled() : !blank) return;
  LogInfo(LOG_QMF, "[{}] Set blank screen: {}", kTag, on);
  if (on) {
    // Without the note a crash would leave the screen dark for good.
    const bool noted = std::exchange(blank, true) || borrowed_.Store();
    if (noted)
      SwitchBlank(true);
    else
      blank = false;
  } else if (SwitchBlank(false)) {
    blank = false;
    borrowed_.Store();
  }
}

bool ScreenMgr::SwitchBlank(bool on) {
  // Also those that drive no monitor now: the next one would come with the ramps that they keep.
  for (xcb_randr_crtc_t crtc : xcb_.get_crtcs()) {
    MonitorInfo monitor;
    monitor.crtc = crtc;
    monitor.gamma_red = monitor.gamma_green = monitor.gamma_blue = 1;
    monitor.brightness = on ? 0 : 1;
    xcb_.apply_output_gamma(&monitor);
  }
  return !xcb_.has_error();
}

void ScreenMgr::OnBlankScreenTimer() {
  if (!started_ || stop_) return;
  SetBlankScreen(Registry::Instance().ReadBool("BlankScreen"));
  Arm(blank_screen_timer_, kBlankInterval, &ScreenMgr::OnBlankScreenTimer);
}

void ScreenMgr::OnLockKbmsTimer() {
  if (!started_ || stop_) return;
  input_lock_.Release();
  if (IsInputLocked()) Post(&ScreenMgr::GrabDevices);
  Arm(lock_kbms_timer_, kLockInterval, &ScreenMgr::OnLockKbmsTimer);
}

void ScreenMgr::GrabDevices() { input_lock_.Grab(IsInputLocked); }
