#include "input/pointer_position.h"

#include <algorithm>
#include <cmath>

#include "input/control_msg.h"

namespace {

/// The last pixel of an extent that begins at `origin`.
int32_t LastPixel(int32_t origin, uint32_t size) {
  return origin + std::max(static_cast<int32_t>(size), 1) - 1;
}

/// Computed signed: a drag past the left or top edge comes as a negative number.
int16_t ToScreen(uint16_t viewer, int32_t border, float scale, int32_t origin, uint32_t size) {
  const auto inside = static_cast<float>(static_cast<int16_t>(viewer) - border) * scale;
  const int32_t last = LastPixel(origin, size);
  return static_cast<int16_t>(
      origin + static_cast<int32_t>(std::clamp(inside, 0.0f, static_cast<float>(last - origin))));
}

int16_t Advance(int16_t anchor, float* offset, float step, int32_t origin, uint32_t size) {
  *offset += step;
  const auto wanted = static_cast<int32_t>(static_cast<float>(anchor) + *offset);
  const int32_t reached = std::clamp(wanted, origin, LastPixel(origin, size));
  *offset += static_cast<float>(reached - wanted);
  return static_cast<int16_t>(reached);
}

}  // namespace

void UseScreenPixels(MonitorInfo* monitor) {
  // By the height: some versions of Xwayland tell a width that is rounded down.
  const uint32_t height = monitor->randr_height & ~1u;  // even, as the picture's
  if (height == 0 || monitor->height == 0 || height == monitor->height) return;
  const float scale = static_cast<float>(height) / static_cast<float>(monitor->height);
  monitor->width = static_cast<uint32_t>(std::lround(static_cast<float>(monitor->width) * scale));
  monitor->height = height;
  monitor->border.scale_x *= scale;
  monitor->border.scale_y *= scale;
}

PointerPosition ToScreen(uint32_t packed, const MonitorInfo& monitor) {
  const MonitorBorderInfo& border = monitor.border;
  return {
      ToScreen(LowHalf(packed), border.border_x, border.scale_x, monitor.x, monitor.width),
      ToScreen(HighHalf(packed), border.border_y, border.scale_y, monitor.y, monitor.height),
  };
}

void RelativePointer::SetAnchor(PointerPosition anchor) {
  anchor_ = anchor;
  offset_x_ = offset_y_ = 0;
}

PointerPosition RelativePointer::Move(int16_t x, int16_t y, const MonitorInfo& monitor) {
  return {
      Advance(anchor_.x, &offset_x_, x * monitor.border.scale_x, monitor.x, monitor.width),
      Advance(anchor_.y, &offset_y_, y * monitor.border.scale_y, monitor.y, monitor.height),
  };
}
