#pragma once

#include <cstdint>

#include "input/control_msg.h"

/// Takes out the left Ctrl that Windows sends along with AltGr.
///
/// A press of left Ctrl waits for what follows it: AltGr shows that nobody pressed it,
/// anything else that somebody did.
class AltGrFilter {
 public:
  enum class Action { kPass, kDrop, kPressCtrlFirst };

  Action OnKey(const ViewerKey& key, uint8_t keycode);
  /// A click or the like follows: true when left Ctrl must be pressed first.
  bool OnOtherInput();
  /// Of the left Ctrl that waited.
  uint8_t ctrl_keycode() const { return ctrl_keycode_; }

 private:
  enum class State { kIdle, kCtrlWaits, kAltGrDown, kCtrlReleased };

  State state_ = State::kIdle;
  uint8_t ctrl_keycode_ = 0;
};
