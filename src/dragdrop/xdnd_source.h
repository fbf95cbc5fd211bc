#pragma once

#include <string>
#include <vector>

#include "capture/xcb.h"

/// Drags files over the desktop in the viewer's place: tells the window under the pointer of them,
/// and drops them there.
///
/// Works in Tick, which its owner calls about ten times a second, on one thread.
class XdndSource {
 public:
  /// `paths`: what is dragged.
  explicit XdndSource(std::vector<std::string> paths) : paths_(std::move(paths)) {}
  ~XdndSource();
  XdndSource(const XdndSource&) = delete;
  XdndSource& operator=(const XdndSource&) = delete;

  bool Open();
  enum class State { Dragged, Taken, Failed };
  State Tick();

  /// Whether the window under the pointer wants the files; the log says why not.
  bool CanDrop();
  void Drop();

 private:
  void FollowPointer();
  State Handle(const xcb_generic_event_t& event);
  void Answer(const xcb_selection_request_event_t& request);

  const std::vector<std::string> paths_;
  Xcb xcb_;
  xcb_window_t window_ = 0;
  xcb_window_t target_ = 0;
  int16_t x_ = 0, y_ = 0;  // last told
  bool accepted_ = false;
  bool dropped_ = false;
};
