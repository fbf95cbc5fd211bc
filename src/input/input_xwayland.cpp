#include "input/input_xwayland.h"

#include "capture/screen_mgr.h"

InputXWayland::~InputXWayland() {
  Stop();
  Join(0);
}

void InputXWayland::Adapt(MonitorInfo* monitor, bool scales_legacy_apps) {
  float scale = 1;
  if (monitor->fractal_scale_factor > 0) scale /= monitor->fractal_scale_factor;
  if (scales_legacy_apps && monitor->scale_factor > 0) {
    const auto factor = static_cast<uint32_t>(monitor->scale_factor);
    scale *= static_cast<float>(factor);
    monitor->width *= factor;
    monitor->height *= factor;
  }
  monitor->border.scale_x *= scale;
  monitor->border.scale_y *= scale;
}

void InputXWayland::AdaptMonitor(MonitorInfo* monitor) const {
  const auto screen = ScreenMgr::Instance();
  Adapt(monitor, screen && screen->DesktopScalesLegacyApps());
}
