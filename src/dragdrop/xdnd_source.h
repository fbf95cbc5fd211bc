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

  /// Where the pointer is now they will fall. False when the window there doesn't want them; the
  /// log says why not. It has half a second to answer, then what it said last counts.
  bool Aim();
  bool aimed() const { return aimed_; }
  void Drop();

 private:
  /// The first window under the pointer that takes drops: frames of window managers don't.
  xcb_window_t FindTarget(xcb_connection_t* connection, xcb_window_t window);
  void FollowPointer();
  void SendPosition();
  State Handle(const xcb_generic_event_t& event);
  void Answer(const xcb_selection_request_event_t& request);

  const std::vector<std::string> paths_;
  Xcb xcb_;
  xcb_window_t window_ = 0;
  xcb_window_t target_ = 0;
  int16_t x_ = 0, y_ = 0;  // last told
  int unanswered_ = 0;     // positions that the target was told
  bool accepted_ = false;  // its last answer
  bool aimed_ = false;
  bool dropped_ = false;
};
