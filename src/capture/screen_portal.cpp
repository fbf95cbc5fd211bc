// The screen manager and the screencast program of a Wayland desktop.
#include <algorithm>
#include <boost/asio/post.hpp>

#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "screencast/portal_manager.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "ScreenMgr";
constexpr int kMostFailures = 3;
constexpr int kLargestScale = 16;
constexpr auto kRestart = 3s;      // after the program has gone
constexpr auto kStartRetry = 30s;  // when it can't be started
constexpr auto kLayoutDelay = 1s;  // changes come in groups
constexpr double kWantedRate = 60;

bool IsSide(int32_t pixels) { return pixels > 0 && pixels <= 16384; }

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
}

void ScreenMgr::OnPortalLayout() {
  Arm(monitor_update_timer_, kLayoutDelay, &ScreenMgr::SendUpdatedMonitorInfos);
}

void ScreenMgr::OnPortalFailure() {
  const int failures = ++portal_failures_;
  if (paused_ || stop_) return;
  if (failures < kMostFailures) return Arm(portal_timer_, kRestart, &ScreenMgr::StartPortal);
  LogError(LOG_QMF, "[{}] QMPortal failed {} times, stop remote session", kTag, failures);
  connect_failed_signal_();
}

bool ScreenMgr::SetPortalShowCursor(bool show) {
  portal_show_cursor_ = show;  // also for a Wayland desktop that follows this one
  const auto portal = Portal();
  return portal && portal->SendShowCursor(show);
}

std::shared_ptr<PortalManager> ScreenMgr::PortalOrComplain() const {
  auto portal = Portal();
  if (!portal) LogError(LOG_QMF, "[{}] Failed to send portal cmd: no portal mgr", kTag);
  return portal;
}

bool ScreenMgr::SetPortalResolution(const std::string& output, uint32_t width, uint32_t height,
                                    bool nearest, double restored_rate) {
  const auto portal = PortalOrComplain();
  const bool requested = restored_rate == 0;
  return portal && portal->SendSetMonitorResolution(
                       {.output = output,
                        .width = static_cast<int32_t>(width),
                        .height = static_cast<int32_t>(height),
                        .nearest = nearest,
                        .requested = requested,
                        .refresh_rate = requested ? kWantedRate : restored_rate});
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
      monitor.scale_factor = std::clamp(output.scale_factor, 1, kLargestScale);
      monitor.fractal_scale_factor = output.fractal_scale_factor;
    }
  }
}

bool ScreenMgr::DesktopScalesLegacyApps() const {
  const auto portal = Portal();
  if (!portal) return false;
  const PortalLayout layout = portal->layout();
  return layout.current_desktop_is_gnome && layout.gnome_builtin_scaling_for_legacy_apps;
}
