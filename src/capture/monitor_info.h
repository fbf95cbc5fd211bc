#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Where a monitor's picture lies in the encoded frame, and how far it was scaled there.
struct MonitorBorderInfo {
  int32_t border_x = 0;
  int32_t border_y = 0;
  int32_t scaled_width = 0;
  int32_t scaled_height = 0;
  float scale_x = 0;  // monitor pixels for one of the frame; 0 until a captor ran
  float scale_y = 0;
};

constexpr int32_t kAllInOneMonitorId = -1;
constexpr int32_t kMultiWindowMonitorId = -2;

/// One monitor that viewers can watch, or one of the entries that stand for all of them.
/// A plain value; every reader has its own copy.
struct MonitorInfo {
  int32_t id = 0;  // 1, 2, ... in list order, anew at each rebuild
  std::string name;
  std::string output_name;
  std::string edid_vendor;
  std::string edid_name;
  bool is_primary = false;
  bool is_virtual = false;  // no physical monitor: has no mode and no gamma
  int32_t x = 0;
  int32_t y = 0;
  uint32_t width = 0;  // captured size, even
  uint32_t height = 0;
  uint32_t mm_width = 0;
  uint32_t mm_height = 0;
  uint16_t gamma_size = 0;
  float gamma_red = 0;
  float gamma_green = 0;
  float gamma_blue = 0;
  float brightness = 0;
  uint32_t randr_width = 0;  // as the X server reports it
  uint32_t randr_height = 0;
  MonitorBorderInfo border;
  uint32_t crtc = 0;
  uint32_t output = 0;
  uint32_t mode = 0;
  uint32_t initial_mode = 0;
  uint32_t preferred_mode = 0;
  std::vector<uint32_t> modes;
};

/// What a captor needs for each frame.
struct MonitorView {
  int32_t id = 0;
  int32_t x = 0;
  int32_t y = 0;
  uint32_t width = 0;
  uint32_t height = 0;

  bool operator==(const MonitorView&) const = default;
};

struct MonitorMode {
  std::string name;
  uint32_t width = 0;
  uint32_t height = 0;
  double refresh_rate = 0;  // Hz
};
