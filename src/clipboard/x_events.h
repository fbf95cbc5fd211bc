#pragma once

#include <chrono>

#include "capture/xcb.h"

/// The property that a read of this service goes through; its own owner knows it by that.
constexpr char kReaderProperty[] = "QUILLMERE_SEL";
constexpr char kClipboardWindow[] = "Quillmere clipboard";

/// How long another program may take for an answer, or for each piece of a long one.
constexpr auto kSelectionTimeout = std::chrono::seconds(1);

using XDeadline = std::chrono::steady_clock::time_point;

/// The next event of a connection that only this thread reads. Null when the time is up, the
/// connection broke, or the descriptor `wake` became readable.
XReply<xcb_generic_event_t> WaitForXEvent(Xcb& xcb, XDeadline until, int wake = -1);

constexpr uint8_t XEventType(const xcb_generic_event_t& event) {
  return event.response_type & 0x7f;  // the top bit: sent by a program
}

/// Tells who asked for a selection that the value is in that property, or with none that there is
/// no value.
void SendSelectionNotify(Xcb& xcb, const xcb_selection_request_event_t& request,
                         xcb_atom_t property);
