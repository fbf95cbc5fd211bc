// What the screen manager changes on the local user's desktop, and gives back: resolution,
// blank screen and input lock.
#include <algorithm>
#include <boost/asio/post.hpp>
#include <sstream>

#include "base/logger.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "screencast/portal_manager.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "ScreenMgr";
constexpr char kBlankedKey[] = "ScreenBrightnessModified";
/// "{uid} {mode to bring back} {mode set} {monitor}" for each user, with blanks between them
constexpr char kSavedModeKey[] = "SavedMonitorMode";
constexpr auto kBlankInterval = 10s;
constexpr auto kLockInterval = 60s;
constexpr auto kGiveBackRetry = 2s;
constexpr auto kPortalRestore = 500ms;  // for the program to do so, before it is ended
constexpr double kWantedRate = 60;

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
  const SavedMode saved = saved_modes_[owner.uid];
  if (found && saved.set_mode != 0) {
    // A further session must not take the mode that we set for an earlier one for the user's.
    if (monitor.is_virtual || monitor.output_name == saved.monitor) return;
    // Nobody looks at that monitor any more, and only one mode of each user is remembered.
    if (!owner.wayland) {
      if (!RebuildMonitors(nullptr)) return;
      RestoreMode(saved);
    }
  }
  ForgetSavedMode(owner.uid);
  if (found && !monitor.is_virtual && !owner.greeter)
    saved_modes_[owner.uid] = {monitor.output_name, monitor.initial_mode};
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
  SavedMode& saved = saved_modes_[owner.uid];
  if (owner.wayland) {
    if (!SetPortalResolution(monitor.name, width, height, nearest)) return false;
    saved.set_mode = monitor.mode;  // any but 0: what it is going to be is not known yet
    Post(&ScreenMgr::RefreshMonitors);
    return true;
  }
  const uint32_t wanted_width = width, wanted_height = height;
  const uint32_t mode = FindOutputMode(&width, &height, nearest);
  if (mode == 0) {
    LogError(LOG_QMF, "[{}] Resolution {}x{} is not supported", kTag, wanted_width, wanted_height);
    return false;
  }
  if (mode == monitor.mode) return false;
  // Written down first, so that a crash at any moment leaves enough to undo it.
  const uint32_t earlier = std::exchange(saved.set_mode, mode);
  StoreSavedModes();
  const bool changed = xcb_.set_monitor_mode(active_monitor_, mode);
  if (!changed) {
    saved.set_mode = earlier;
    StoreSavedModes();
  }
  control.unlock();
  UpdateMonitorInfo();  // the next viewer is told the new size
  return changed;
}

void ScreenMgr::RefreshMonitors() { UpdateMonitorInfo(); }

void ScreenMgr::StoreSavedModes() {
  std::string text;
  for (const auto& [uid, saved] : saved_modes_) {
    if (saved.set_mode == 0 || saved.mode == 0) continue;
    if (!text.empty()) text += ' ';
    text += fmt::format("{} {} {} {}", uid, saved.mode, saved.set_mode, saved.monitor);
  }
  if (text.empty())
    Registry::Instance().RemoveKey(kSavedModeKey);
  else
    Registry::Instance().WriteString(kSavedModeKey, text);
}

void ScreenMgr::LoadSavedModes() {
  std::istringstream text(Registry::Instance().ReadString(kSavedModeKey));
  int64_t uid;
  SavedMode saved;
  while (text >> uid >> saved.mode >> saved.set_mode >> saved.monitor) saved_modes_[uid] = saved;
}

void ScreenMgr::ForgetSavedMode(int64_t uid) {
  const auto saved = saved_modes_.extract(uid);
  if (saved && saved.mapped().set_mode != 0) StoreSavedModes();
}

void ScreenMgr::RestoreMonitorResolution() {
  std::lock_guard control(control_mutex_);
  const Owner owner = GetOwner();
  {
    std::lock_guard lock(monitor_mutex_);
    if (!data_channels_.empty()) return;
  }
  const auto found = saved_modes_.find(owner.uid);
  if (found != saved_modes_.end() && !owner.greeter) {
    if (found->second.set_mode != 0) {
      // The list may be older than our own change.
      if (!RebuildMonitors(nullptr)) return ArmGiveBack();
      RestoreMode(found->second);
    }
    ForgetSavedMode(owner.uid);
  }
  AwaitAbsentUsers();
}

void ScreenMgr::AwaitAbsentUsers() {
  user_returns_.disconnect();
  const bool any = std::any_of(saved_modes_.begin(), saved_modes_.end(),
                               [](const auto& entry) { return entry.second.set_mode != 0; });
  if (!any || (started_ && !stop_)) return;  // a running object does it at its end
  user_returns_ = Systemd::ActiveSessionMonitor::Instance().connect(
      [weak = weak_from_this()](unsigned, unsigned) {
        if (auto self = weak.lock())
          self->Arm(self->blank_screen_timer_, kGiveBackRetry, &ScreenMgr::RetryGiveBack);
      });
}

void ScreenMgr::RestorePortalMode(const SavedMode& saved) {
  for (const MonitorInfo& monitor : GetMonitorList()) {
    if (monitor.output_name != saved.monitor || monitor.mode == saved.mode) continue;
    const auto modes = xcb_.get_mode_table();
    const auto mode = modes.find(saved.mode);
    const auto portal = Portal();
    if (mode == modes.end() || !portal) return;
    LogInfo(LOG_QMF, "[{}] Restoring monitor {}'s resolution to {}x{}", kTag, monitor.name,
            mode->second.width, mode->second.height);
    portal->SendStop();
    SetPortalResolution(monitor.name, mode->second.width, mode->second.height, false,
                        mode->second.refresh_rate);
    std::this_thread::sleep_for(kPortalRestore);
    return;
  }
}

void ScreenMgr::RestoreMode(const SavedMode& saved) {
  if (GetOwner().wayland) return RestorePortalMode(saved);
  const std::vector<MonitorInfo> monitors = GetMonitorList();
  for (uint32_t i = 0; i < monitors.size(); ++i) {
    const MonitorInfo& monitor = monitors[i];
    // In any other mode than ours the user has chosen for himself meanwhile.
    if (monitor.output_name != saved.monitor || monitor.mode != saved.set_mode) continue;
    LogInfo(LOG_QMF, "[{}] Restoring monitor {}'s resolution", kTag, monitor.name);
    if (xcb_.set_monitor_mode(i, saved.mode)) RebuildMonitors(nullptr);
    return;
  }
}

void ScreenMgr::GiveBack() {
  SetBlankScreen(false);
  ReleaseDevices(false);
  {
    std::lock_guard control(control_mutex_);
    LoadSavedModes();
  }
  RestoreMonitorResolution();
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
  auto& registry = Registry::Instance();
  const bool blanked = registry.ReadBool(kBlankedKey);
  // Tested under the mutex: Stop gives the screen back after it has set stop_.
  if (on ? stop_ || paused_ || !IsRemoteControlled() : !blanked) return;
  LogInfo(LOG_QMF, "[{}] Set blank screen: {}", kTag, on);
  if (on) {
    // Without the note a crash would leave the screen dark for good.
    if (blanked || registry.WriteInt(kBlankedKey, 1)) SwitchBlank(true);
  } else if (SwitchBlank(false)) {
    registry.RemoveKey(kBlankedKey);
  } else {
    ArmGiveBack();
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

void ScreenMgr::ArmGiveBack() {
  // A running object tries again with its own timer.
  if (stop_ || !started_) Arm(blank_screen_timer_, kGiveBackRetry, &ScreenMgr::RetryGiveBack);
}

void ScreenMgr::RetryGiveBack() {
  if (xcb_.has_error()) ConnectXServer();
  UpdateMonitorInfo();
  GiveBack();
}

void ScreenMgr::OnBlankScreenTimer() {
  if (!started_ || stop_) return;
  SetBlankScreen(Registry::Instance().ReadBool("BlankScreen"));
  Arm(blank_screen_timer_, kBlankInterval, &ScreenMgr::OnBlankScreenTimer);
}

void ScreenMgr::OnLockKbmsTimer() {
  if (!started_ || stop_) return;
  ReleaseDevices(Registry::Instance().ReadBool("LockKBMS"));
  Arm(lock_kbms_timer_, kLockInterval, &ScreenMgr::OnLockKbmsTimer);
}

void ScreenMgr::ReleaseDevices(bool grab_again) {
  input_lock_.Release();
  if (grab_again) Post(&ScreenMgr::GrabDevices);
}

void ScreenMgr::GrabDevices() { input_lock_.Grab(); }
