#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What the service and the screencast program tell each other.
///
/// Each message is a header of 12 bytes, little-endian, and its argument:
///
///   command (i32; of a received one the low 16 bits count) | number (i32) | size (u32) | argument
struct PortalMsgHeader {
  static constexpr size_t kSize = 12;
  static constexpr uint32_t kLargestArgument = 1 << 20;

  int32_t cmd = 0;
  int32_t arg = 0;
  uint32_t arg_size = 0;
};

/// To the program.
enum PortalCmd : int32_t {
  START = 0,  // number: the monitor; argument: the user's restore token
  STOP = 1,
  SWITCH_MONITOR = 2,  // number: the monitor
  SHOW_CURSOR = 3,     // number: 1 or 0
  SET_MONITOR_RESOLUTION = 4,
};
/// From the program.
enum PortalNews : uint16_t { MONITOR_LAYOUT = 0, UPDATE_RESTORE_TOEKN = 1 };

/// A message as it travels.
std::string PortalMessage(PortalCmd command, int32_t number, std::string_view argument = {});

/// A wish for another mode of a monitor.
struct PortalResolution {
  std::string output;
  int32_t width = 0;
  int32_t height = 0;
  bool nearest = false;    // another size may be taken when there is no such mode
  bool requested = false;  // by a viewer; else the user's own mode comes back
  double refresh_rate = 0;

  /// The argument of SET_MONITOR_RESOLUTION, 52 bytes: the name in 32 | width (i32) |
  /// height (i32) | nearest (u8) | rate (double) | requested (u8) | 2 zero bytes.
  std::string Pack() const;
};

/// What the compositor knows of a monitor and its X server doesn't.
struct PortalOutput {
  std::string name;
  int32_t output_width = 0;
  int32_t output_height = 0;
  int32_t scale_factor = 0;
  float fractal_scale_factor = 0;  // 0 or 1: none
};

struct PortalLayout {
  std::vector<PortalOutput> outputs;

  /// Takes over what the program's JSON says; a text without outputs leaves them as they are.
  /// False for a text that is no layout.
  bool Update(std::string_view json);
};
