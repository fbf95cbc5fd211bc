#pragma once

#include <cstdint>
#include <optional>

#include "input/control_msg.h"

/// Takes out the left Ctrl that Windows sends along with AltGr.
///
/// A press of left Ctrl waits for what follows it: AltGr shows that nobody pressed it,
/// anything else that somebody did.
class AltGrFilter {
 public:
  /// False drops the key. Comes before TakeHeldCtrl for the same key.
  bool Pass(const ViewerKey& key, uint8_t keycode);
  /// The keycode of a left Ctrl that turned out to be real and must be pressed now.
  std::optional<uint8_t> TakeHeldCtrl();
  /// The same when something other than a key follows.
  void OnOtherInput();

 private:
  enum class State { kIdle, kCtrlHeldBack, kAltGrDown, kCtrlReleased };

  State state_ = State::kIdle;
  uint8_t held_back_ = 0;
  std::optional<uint8_t> real_ctrl_;
};
