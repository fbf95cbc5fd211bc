#pragma once

#include <chrono>
#include <cstdint>

#include "capture/monitor_info.h"
#include "capture/xcb.h"

/// Tells a captor whether the picture of its monitor has changed since it was last read, so that
/// it need not read, convert and encode the same again and again.
///
/// It works on the captor's connection, whose only events are its own. Without the extension
/// DAMAGE, or with a driver that draws without telling it, every picture counts as a new one.
class ScreenWatch {
 public:
  explicit ScreenWatch(Xcb& xcb) : xcb_(xcb) {}

  /// After each connect, and after XFIXES was asked for its version.
  void Start();
  /// The picture is to be read next.
  void BeginPicture(const MonitorView& monitor, bool with_pointer);
  /// Where the pointer is in it.
  void SetPointer(int x, int y);
  /// It could not be read.
  void DropPicture() { changed_ = true; }
  /// It shows something new, though Changed had said no.
  void MissedChange();

  /// Whether a picture of that monitor, with or without the pointer, would show anything new.
  bool Changed(const MonitorView& monitor, bool with_pointer);
  /// Until the server tells of something, or for that long.
  void Wait(std::chrono::milliseconds time);

 private:
  void TakeEvents();

  Xcb& xcb_;
  uint32_t damage_ = 0;  // 0: cannot watch
  uint8_t damage_event_ = 0;
  uint8_t pointer_event_ = 0;  // of a new shape; 0 without XFIXES
  bool changed_ = true;

  // The picture that was read last.
  bool told_ = true;  // that it would show something new
  MonitorView monitor_;
  bool with_pointer_ = false;
  int pointer_x_ = 0, pointer_y_ = 0;
};
