#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

/// What a record of the command channel asks for. Those with another plugin than 0 are ignored.
enum CommandMsgType : uint16_t {
  CMD_TRANSFER_CONFIG = 0,
  CMD_KEEP_ALIVE = 1,  // comes back unchanged
  CMD_FRAME_RATE = 2,
  CMD_CURSOR_BLENDING = 3,
  CMD_CURSOR_BLENDING_CAP = 4,
  CMD_CLIENT_INFO = 6,
  CMD_DISCONNECT = 7,  // either side leaves; wparam: the host's DisconnectReason
  CMD_REQ_EXIT = 8,
  CMD_SEND_ICON_START = 13,
  CMD_SEND_ICON_STOP = 14,
  CMD_HOST_REQUEST = 17,
  CMD_SESSION_ID = 18,
  CMD_HOTSWAP = 21,
  CMD_CLIENT_REQUEST = 23,
  CMD_SET_ACTIVE_DISPLAY = 26,
  CMD_MICROPHONE_STATUS = 27,
  CMD_DEVICE_REDIRECTION = 28,
  CMD_PASTE_KEYSTROKE_CONTROL = 31,
  CMD_FILE_TRANSFER_CONTROL = 33,
  CMD_CLIPBOARD_SYNC_CONTROL = 34,
  CMD_CLIPBOARD_SYNC_STATUS = 35,
  CMD_REMOTE_CONTROL_STATUS = 37,
  CMD_FILE_TRANSFER_STATUS = 99,
};

/// Why a viewer is told to leave.
enum DisconnectReason : int {
  DISCONNECT_SHUTDOWN = 0,
  DISCONNECT_TIME_IS_UP = 1,
  DISCONNECT_USER_CHANGED = 2,  // at the desktop
  DISCONNECT_BY_BACKEND = 3,
  DISCONNECT_BY_USER = 4,
};

/// wparam of CMD_CLIENT_REQUEST; the value is in lparam.
enum ClientRequest : uint32_t {
  CLIENT_REQ_DISPLAY = 5,
  CLIENT_REQ_BLANK_SCREEN = 6,
  CLIENT_REQ_LOCK_INPUT = 7,
  CLIENT_REQ_SYNC_KEYBOARD_LOCK = 10,
  CLIENT_REQ_SET_ENCODER_PROFILE = 11,
};

/// One record of the command channel, in both directions: 64 bytes, little-endian. Each travels
/// in a frame of its own; what a short one lacks is zero.
struct CommandMsg {
  uint16_t plugin = 0;
  uint16_t type = 0;
  uint32_t wparam = 0;
  uint32_t lparam = 0;
  std::array<char, 52> data{};

  /// The text in `data`, up to its NUL or the end.
  std::string text() const { return {data.data(), strnlen(data.data(), data.size())}; }
  /// Cuts a longer text; always leaves a NUL.
  void set_text(std::string_view text) {
    data.fill(0);
    text.substr(0, data.size() - 1).copy(data.data(), data.size() - 1);
  }
};
/// Tells a viewer the back end's id of its session.
inline CommandMsg SessionIdCommand(int64_t id) {
  CommandMsg command = {.type = CMD_SESSION_ID};
  const uint32_t halves[] = {static_cast<uint32_t>(id >> 32), static_cast<uint32_t>(id)};
  std::memcpy(command.data.data(), halves, sizeof halves);
  return command;
}
static_assert(sizeof(CommandMsg) == 64 && std::endian::native == std::endian::little);
