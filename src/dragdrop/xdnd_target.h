#pragma once

#include <optional>
#include <string>

#include "capture/xcb.h"

/// Catches a drag that a program of the desktop has begun, with a window over the whole screen
/// that nobody sees, to learn which files it holds.
///
/// Works in Tick, which its owner calls about ten times a second, on one thread.
class XdndTarget {
 public:
  ~XdndTarget() { xcb_.destroy_window(window_); }
  bool Open();
  /// The text/uri-list of what is dragged, once it is known.
  std::optional<std::string> Tick();

 private:
  Xcb xcb_;
  xcb_window_t window_ = 0;
  xcb_window_t source_ = 0;
};
