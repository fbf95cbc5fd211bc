#pragma once

#include <array>
#include <cstdint>

#include "capture/xcb.h"

constexpr uint32_t kXdndVersion = 5;

/// A message of the drag-and-drop protocol of X, which all go as client messages.
inline bool SendXdnd(Xcb& xcb, xcb_window_t to, const char* type,
                     const std::array<uint32_t, 5>& words) {
  xcb_client_message_event_t message = {.response_type = XCB_CLIENT_MESSAGE,
                                        .format = 32,
                                        .window = to,
                                        .type = xcb.intern_atom(type, true)};
  std::copy(words.begin(), words.end(), message.data.data32);
  return to != 0 && xcb.send_event(false, to, 0, &message);
}

inline void SetXdndProperty(Xcb& xcb, xcb_window_t window, const char* name, xcb_atom_t type,
                            uint32_t value) {
  xcb.change_property(XCB_PROP_MODE_REPLACE, window, xcb.intern_atom(name, true), type, 32, 1,
                      &value);
}
