#include "input/input_injector.h"

#include <linux/input-event-codes.h>

#include <array>

#include "capture/screen_mgr.h"
#include "input/scan_codes.h"
#include "input/uinput.h"

namespace {

enum XButton : uint8_t { kScrollUp = 4, kScrollDown = 5, kScrollLeft = 6, kScrollRight = 7 };

/// The kernel's codes of the X buttons; 0: those of the wheel, and button 0.
constexpr std::array<uint16_t, 10> kButtonCodes = {0, BTN_LEFT, BTN_MIDDLE, BTN_RIGHT, 0,
                                                   0, 0,        0,          BTN_SIDE,  BTN_EXTRA};

}  // namespace

void InputInjector::SendKey(uint8_t keycode, bool pressed) {
  keys_[keycode] = pressed;
  if (!use_xtest_)
    mice_.SendKey(keycode - kEvdevOffset, pressed);
  else if (auto screen = ScreenMgr::Instance())
    screen->GetXcb().fake_key(keycode, pressed ? XCB_KEY_PRESS : XCB_KEY_RELEASE);
}

void InputInjector::SendButton(uint8_t button, bool pressed) {
  buttons_[button] = pressed;
  if (use_xtest_) {
    if (auto screen = ScreenMgr::Instance())
      screen->GetXcb().fake_button(button, pressed ? XCB_BUTTON_PRESS : XCB_BUTTON_RELEASE);
  } else if (button < kButtonCodes.size() && kButtonCodes[button] != 0) {
    mice_.SendButton(kButtonCodes[button], pressed);
  }
}

void InputInjector::Key(uint8_t keycode, bool pressed) {
  std::lock_guard lock(mutex_);
  SendKey(keycode, pressed);
}

void InputInjector::Button(uint8_t button, bool pressed) {
  std::lock_guard lock(mutex_);
  SendButton(button, pressed);
}

bool InputInjector::IsPressed(uint8_t button) {
  std::lock_guard lock(mutex_);
  return buttons_[button];
}

void InputInjector::Move(int16_t x, int16_t y, bool relative) {
  if (use_xtest_) {
    if (auto screen = ScreenMgr::Instance()) screen->GetXcb().fake_motion(x, y, relative);
  } else if (relative) {
    mice_.MoveRelative(x, y);
  } else {
    mice_.MoveAbsolute(x, y);
  }
}

void InputInjector::Wheel(int horizontal, int vertical) {
  if (!use_xtest_) {
    if (horizontal != 0) mice_.EmitAbsolute(EV_REL, REL_HWHEEL, horizontal < 0 ? 1 : -1);
    if (vertical != 0) mice_.EmitAbsolute(EV_REL, REL_WHEEL, vertical < 0 ? 1 : -1);
    mice_.EmitAbsolute(EV_SYN, SYN_REPORT, 0);
    return;
  }
  auto click = [this](uint8_t button) {
    Button(button, true);
    Button(button, false);
  };
  if (horizontal != 0) click(horizontal < 0 ? kScrollRight : kScrollLeft);
  if (vertical != 0) click(vertical < 0 ? kScrollUp : kScrollDown);
}

void InputInjector::ReleaseAll() {
  std::lock_guard lock(mutex_);
  for (int code = 0; code < 256; ++code) {
    if (buttons_[static_cast<size_t>(code)]) SendButton(static_cast<uint8_t>(code), false);
    if (keys_[static_cast<size_t>(code)]) SendKey(static_cast<uint8_t>(code), false);
  }
}
