#pragma once

#include <cstdint>

/// The events of session control: of one session's environment, of the controller above it, or
/// of both. `arg`, `flag` and `data` as noted; data pointers live for the call only.
enum SessionEvent : int32_t {
  EVENT_EXIT = 0,  // a part has failed or the viewer has gone; arg: session, 0: all
  EVENT_RAISE_FPS = 1,
  EVENT_LOWER_FPS = 2,
  EVENT_SWITCH_MONITOR = 3,     // to the next one
  EVENT_SWITCH_MONITOR_TO = 4,  // arg: monitor id
  EVENT_CURSOR_BLENDING = 12,   // flag
  EVENT_CLIENT_COMMAND = 18,    // data: CommandMsg of the viewer
  EVENT_FILE_PACKET = 19,       // data: packet for the file browser
  EVENT_TRANSPORT_CONFIG = 21,
  EVENT_SEND_COMMAND = 22,      // to an environment; data: CommandMsg
  EVENT_DROP_VIEWERS = 22,      // to the controller; arg: reason
  EVENT_ITEM_RECEIVED = 23,     // data: name of the item file, a C string
  EVENT_FILE_ITEM_DONE = 24,    // for the file browser; data: name of the item file, a C string
  EVENT_UPLOAD_LOGS = 30,       // for the back end
  EVENT_UPLOAD_LOGS_UI = 31,    // for the desktop user
  EVENT_VERIFY_CODE = 32,       // data: deployment code, a C string
  EVENT_END_SESSIONS = 33,      // arg: 1 remote sessions, 2 chats, 3 file sessions
  EVENT_FILE_ACTIVITY = 35,     // flag: a transfer runs
  EVENT_MONITOR_SWITCHED = 36,  // by another session
  EVENT_SEND_STATUS = 37,       // what the viewer shows of this host has changed
  EVENT_RELEASE_CLIPBOARD = 38,
  EVENT_SEND_CLIPBOARD = 39,
  EVENT_KEYBOARD_LOCKS = 40,  // arg: the session that has set them
  EVENT_APPLY_BLANK_SCREEN = 42,
  EVENT_APPLY_INPUT_LOCK = 43,
  EVENT_ENCODER_PROFILE = 44,
  EVENT_PRINTED = 45,  // data: PrintLogRecord
};

/// Why a viewer is told to leave.
enum DisconnectReason : int {
  DISCONNECT_SHUTDOWN = 0,
  DISCONNECT_TIME_IS_UP = 1,
  DISCONNECT_BY_BACKEND = 3,
  DISCONNECT_BY_USER = 4,
};
