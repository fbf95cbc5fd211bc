#pragma once

#include <cstdint>

#include "capture/monitor_info.h"

/// In pixels of the whole screen.
struct PointerPosition {
  int16_t x = 0;
  int16_t y = 0;
  bool operator==(const PointerPosition&) const = default;
};

/// For input that reaches a Wayland desktop through its X server. Where the compositor scales, that
/// one counts in other pixels than the picture: in larger ones, in smaller ones, or as another
/// monitor needs it.
void UseScreenPixels(MonitorInfo* monitor);

/// Where a packed position of the viewer's picture lies on the screen; one outside the
/// monitor's picture gives the nearest edge.
PointerPosition ToScreen(uint32_t packed, const MonitorInfo& monitor);

/// The pointer of a viewer that sends relative moves: the position of its last click and the
/// way since. Stops at the monitor's edges, so that a move back starts there at once.
class RelativePointer {
 public:
  void SetAnchor(PointerPosition anchor);
  PointerPosition Move(int16_t x, int16_t y, const MonitorInfo& monitor);

 private:
  PointerPosition anchor_;
  float offset_x_ = 0;
  float offset_y_ = 0;
};
