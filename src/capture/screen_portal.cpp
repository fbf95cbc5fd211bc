// The screen manager and the screencast program of a Wayland desktop.
#include <boost/asio/post.hpp>
#include <cstdio>
#include <thread>

#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "desktop/screen_lock.h"
#include "screencast/portal_manager.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "ScreenMgr";
constexpr int kMostFailures = 3;
constexpr auto kRestart = 3s;           // after the program has gone
constexpr auto kStartRetry = 30s;       // when it can't be started
constexpr auto kPortalRestore = 500ms;  // for the program to do so, before it is ended
constexpr auto kLayoutDelay = 1s;       // changes come in groups
constexpr double kUsualRate = 60;       // of a mode that has none

bool IsSide(int32_t pixels) { return pixels > 0 && pixels <= 16384; }

/// GNOME lets nobody film its login and lock screens. Who tries uses up the user's leave to film,
/// and GNOME asks him anew.
bool MayBeFilmed(const Systemd::Session& desktop) {
  return desktop.xdg_current_desktop.find("GNOME") == std::string::npos ||
         (!desktop.IsGreeter() && !GetSessionLockedHint(desktop) &&
          !GetGnomeScreenSaverActive(desktop));
}

}  // namespace

std::shared_ptr<PortalManager> ScreenMgr::Portal() const {
  std::lock_guard lock(portal_mutex_);
  return portal_;
}

void ScreenMgr::ReplacePortal(std::shared_ptr<PortalManager> portal) {
  {
    std::lock_guard lock(portal_mutex_);
    portal.swap(portal_);
  }
  if (portal) portal->Abandon();  // ends with its last user, who may be starting it still
}

void ScreenMgr::StartPortal() {
  ReplacePortal(nullptr);
  if (stop_ || paused_ || !GetOwner().wayland) return;
  const bool open = MayBeFilmed(Systemd::ActiveSessionMonitor::Instance().GetActiveSession());
  if (stop_ || paused_) return;  // that took its time
  if (!open) {
    portal_failures_ = 0;
    return Arm(portal_timer_, kRestart, &ScreenMgr::StartPortal);
  }
  auto portal = std::make_shared<PortalManager>();
  // On the pool, since this object may end with the task, and the program's with this object.
  const auto post = [weak = weak_from_this(), pool = pool_](Task task) {
    return [=] {
      boost::asio::post(pool->context(), [=] {
        if (auto self = weak.lock()) (self.get()->*task)();
      });
    };
  };
  portal->MonitorLayoutChanged.connect(post(&ScreenMgr::OnPortalLayout));
  portal->Disconnected.connect(post(&ScreenMgr::OnPortalFailure));
  ReplacePortal(portal);
  if (stop_) return ReplacePortal(nullptr);
  if (!portal->Start()) {
    if (portal == Portal()) Arm(portal_timer_, kStartRetry, &ScreenMgr::StartPortal);
    return;
  }
  portal->SendStart(GetActiveMonitorId());
  if (portal_show_cursor_) portal->SendShowCursor(true);
  std::lock_guard control(control_mutex_);
  SendPortalWish();
}

void ScreenMgr::OnPortalLayout() {
  Arm(monitor_update_timer_, kLayoutDelay, &ScreenMgr::SendUpdatedMonitorInfos);
}

void ScreenMgr::OnPortalFailure() {
  const int failures = ++portal_failures_;
  if (paused_ || stop_) return;
  if (failures < kMostFailures) return Arm(portal_timer_, kRestart, &ScreenMgr::StartPortal);
  LogError(LOG_QMF, "[{}] QMPortal failed {} times, stop remote session", kTag, failures);
  if (const auto end_sessions = Hooks().end_sessions) end_sessions();
}

bool ScreenMgr::SetPortalShowCursor(bool show) {
  portal_show_cursor_ = show;  // also for a Wayland desktop that follows this one
  const auto portal = Portal();
  return portal && portal->SendShowCursor(show);
}

void ScreenMgr::SendPortalWish() {
  BorrowedDesktops::Desktop& desktop = borrowed_.Of(GetOwner().uid);
  const auto portal = Portal();
  if (!desktop.wish || !portal || !portal->connected()) return;
  // Any mode but 0: what it is going to be is not known yet.
  if (!ChangeMode(desktop, 1, [&] { return portal->SendSetMonitorResolution(*desktop.wish); }))
    return;
  desktop.wish.reset();
  Post(&ScreenMgr::RefreshMonitors);
}

std::string ScreenMgr::PortalMode(uint32_t mode) const {
  const auto modes = xcb_.get_mode_table();
  const auto found = modes.find(mode);
  if (found == modes.end()) return "";
  const double rate = found->second.refresh_rate;
  return fmt::format("{}x{}@{}", found->second.width, found->second.height,
                     rate > 0 ? rate : kUsualRate);
}

bool ScreenMgr::RestorePortalMode(const MonitorInfo& monitor, const std::string& mode) {
  PortalResolution own{.output = monitor.name};
  if (sscanf(mode.c_str(), "%dx%d@%lf", &own.width, &own.height, &own.refresh_rate) != 3)
    return true;  // of an X11 desktop of his
  const auto portal = Portal();
  if (!portal) return false;
  LogInfo(LOG_QMF, "[{}] Restoring monitor {}'s resolution to {}x{}", kTag, monitor.name, own.width,
          own.height);
  if (stop_) portal->SendStop();
  if (!portal->SendSetMonitorResolution(own)) return false;
  std::this_thread::sleep_for(kPortalRestore);
  return true;
}

std::shared_ptr<PortalManager> ScreenMgr::MakePortalToGiveBack() {
  const Owner owner = GetOwner();
  {
    std::lock_guard control(control_mutex_);
    if (!owner.wayland || !borrowed_.Of(owner.uid).resized()) return nullptr;
  }
  const auto portal = std::make_shared<PortalManager>();
  ReplacePortal(portal);
  return portal;
}

void ScreenMgr::ApplyPortalLayout(std::vector<MonitorInfo>* monitors) const {
  const auto portal = Portal();
  if (!portal) return;
  const PortalLayout layout = portal->layout();
  for (MonitorInfo& monitor : *monitors) {
    for (const PortalOutput& output : layout.outputs) {
      if (output.name != monitor.name || !IsSide(output.output_width) ||
          !IsSide(output.output_height))
        continue;
      LogInfo(LOG_QMF,
              "[{}] Update {} output size: {}x{}, scale_factor: {}, fractal_scale_factor: {}", kTag,
              monitor.name, output.output_width, output.output_height, output.scale_factor,
              output.fractal_scale_factor);
      monitor.width = static_cast<uint32_t>(output.output_width);
      monitor.height = static_cast<uint32_t>(output.output_height);
    }
  }
}
