#pragma once

#include <cstddef>
#include <cstdint>

/// One action of the viewer's mouse or keyboard. On the wire, tag TLV_CONTROL, 12 bytes:
/// type, wparam and lparam, each u32 little-endian. Positions are packed into lparam, x in the
/// low half and y in the high one, and count pixels of the picture that the viewer sees.
struct ControlMsg {
  static constexpr size_t kSize = 12;

  uint32_t type = 0;
  uint32_t wparam = 0;
  uint32_t lparam = 0;
};

enum ControlMsgType : uint32_t {
  CONTROL_MSG_KEYDOWN = 1,
  CONTROL_MSG_KEYUP = 2,
  CONTROL_MSG_LBUTTONDOWN = 5,
  CONTROL_MSG_LBUTTONUP = 6,
  CONTROL_MSG_RBUTTONDOWN = 8,
  CONTROL_MSG_RBUTTONUP = 9,
  CONTROL_MSG_MOUSEMOVE = 10,
  CONTROL_MSG_WHEELMOVE = 11,  // wparam: horizontal and vertical direction, signed halves
  CONTROL_MSG_MBUTTONDOWN = 14,
  CONTROL_MSG_MBUTTONUP = 15,
  CONTROL_MSG_XBUTTONDOWN = 24,  // high half of wparam: 1 or 2
  CONTROL_MSG_XBUTTONUP = 25,
  CONTROL_MSG_USER1 = 64,       // lparam: a UTF-16 code unit
  CONTROL_MSG_LOCKSCREEN = 66,  // lparam: 2
  CONTROL_MSG_MOUSEMOVERELEX = 139,
};

constexpr uint16_t LowHalf(uint32_t value) { return static_cast<uint16_t>(value); }
constexpr uint16_t HighHalf(uint32_t value) { return static_cast<uint16_t>(value >> 16); }

/// The Windows virtual-key codes that more than one place knows.
enum : uint16_t { VKEY_LCONTROL = 162, VKEY_RMENU = 165 };

/// A key as a Windows keyboard reports it.
struct ViewerKey {
  explicit ViewerKey(const ControlMsg& message)
      : pressed(message.type == CONTROL_MSG_KEYDOWN),
        vkey(LowHalf(message.wparam)),
        scan(static_cast<uint8_t>(message.lparam >> 16)),
        extended(message.lparam >> 24 & 1),
        use_scan(message.lparam >> 25 & 1) {}

  bool pressed;
  uint16_t vkey;  // virtual-key code
  uint8_t scan;
  bool extended;
  bool use_scan;  // the key's place counts, not its meaning
};
