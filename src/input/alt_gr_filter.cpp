#include "input/alt_gr_filter.h"

#include <utility>

AltGrFilter::Action AltGrFilter::OnKey(const ViewerKey& key, uint8_t keycode) {
  const bool ctrl = key.vkey == VKEY_LCONTROL && key.scan == 0x1D && !key.extended && key.use_scan;
  const bool alt_gr = key.vkey == VKEY_RMENU && key.scan == 0x38 && key.extended && !key.use_scan;
  switch (std::exchange(state_, State::kIdle)) {
    case State::kIdle:
      if (!ctrl || !key.pressed) return Action::kPass;
      ctrl_keycode_ = keycode;
      state_ = State::kCtrlWaits;
      return Action::kDrop;
    case State::kCtrlWaits:
      if (!alt_gr || !key.pressed) return Action::kPressCtrlFirst;
      state_ = State::kAltGrDown;
      return Action::kPass;
    case State::kAltGrDown:
      if (!ctrl) return Action::kPass;
      state_ = key.pressed ? State::kCtrlWaits : State::kCtrlReleased;
      return Action::kDrop;
    case State::kCtrlReleased:
      break;
  }
  return Action::kPass;
}

bool AltGrFilter::OnOtherInput() {
  if (state_ != State::kCtrlWaits) return false;
  state_ = State::kIdle;
  return true;
}
