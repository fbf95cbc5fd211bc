#pragma once

#include <cstdint>

#include "capture/media_pkg.h"
#include "datachannel/data_ch_receiver.h"

/// The events of session control: of one session's environment, of the controller above it, or
/// of both. Some have names of their own where they come from. `arg`, `flag` and `data` as noted;
/// data pointers live for the call only.
enum SessionEvent : int32_t {
  EVENT_EXIT = E_EXIT,  // a part has failed or the viewer has gone; arg: session, 0: all
  EVENT_RAISE_FPS = 1,
  EVENT_LOWER_FPS = 2,
  EVENT_SWITCH_MONITOR = E_SWITCH_MONITOR,          // to the next one
  EVENT_SWITCH_MONITOR_TO = 4,                      // arg: monitor id
  EVENT_CURSOR_BLENDING = E_VIDEO_CURSOR_BLENDING,  // flag
  EVENT_CLIENT_COMMAND = 18,                        // data: CommandMsg of the viewer
  EVENT_FILE_PACKET = CDataCHReceiver::FILE_REQUEST,
  EVENT_TRANSPORT_CONFIG = E_TRANSPORT_CONFIG,
  EVENT_ITEM_RECEIVED = CDataCHReceiver::ITEM_ARRIVED,
  EVENT_FILE_ITEM_DONE = CDataCHReceiver::FILE_ITEM_DONE,
  EVENT_MONITOR_SWITCHED = 36,  // by another session
  EVENT_SEND_STATUS = 37,       // what the viewer shows of this host has changed
  EVENT_RELEASE_CLIPBOARD = 38,
  EVENT_SEND_CLIPBOARD = 39,
  EVENT_KEYBOARD_LOCKS = 40,  // arg: the session that has set them
  EVENT_APPLY_BLANK_SCREEN = 42,
  EVENT_APPLY_INPUT_LOCK = 43,
  EVENT_ENCODER_PROFILE = E_VIDEO_ENCODER_PROFILE,
};
