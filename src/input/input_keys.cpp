// The keyboard of CInput.
#include <array>
#include <mutex>
#include <thread>
#include <utility>

#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "input/input.h"
#include "input/scan_codes.h"
#include "input/xkb_common.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Control";
constexpr uint16_t kWindowsClient = 5;
constexpr uint8_t kMinKeycode = 8;
/// Lets clients read the new mapping before it changes again.
constexpr auto kCharacterPause = 150ms;

std::shared_ptr<XkbCommon> Keyboard() {
  auto screen = ScreenMgr::Instance();
  return screen ? std::dynamic_pointer_cast<XkbCommon>(screen->GetXkbCommon()) : nullptr;
}

/// Their scan codes are shared with the number pad, or mean another key on some layouts.
bool ScanCodeMisleads(const ViewerKey& key) {
  constexpr uint16_t kPause = 19, kPageUp = 33, kDown = 40, kInsert = 45, kDelete = 46;
  return key.scan != 0 && ((key.vkey >= kPageUp && key.vkey <= kDown) || key.vkey == kPause ||
                           key.vkey == kInsert || key.vkey == kDelete || key.vkey == VKEY_RMENU);
}

/// Tells the viewer's keys apart, by their places if they are known.
size_t KeyId(const ViewerKey& key) {
  return key.scan != 0 ? size_t{key.extended} << 8 | key.scan : 2 << 8 | (key.vkey & 0xFF);
}

}  // namespace

void CInput::InjectKeycode(uint8_t keycode, bool pressed) {
  if (keycode < kMinKeycode) {
    LogError(LOG_QMF, "[{}] illegal x11 keycode: {}", kTag, keycode);
    return;
  }
  injector_->Key(keycode, pressed);
}

void CInput::OnKey(const ControlMsg& message) {
  ViewerKey key(message);
  if (ScanCodeMisleads(key)) key.use_scan = false;
  bool toggle = false;
  uint8_t& pressed_as = pressed_as_[KeyId(key)];
  const uint8_t earlier = std::exchange(pressed_as, 0);
  const uint8_t keycode = !key.pressed && earlier != 0 ? earlier : ToKeycode(key, &toggle);
  if (key.pressed) pressed_as = keycode;
  if (earlier != 0 && earlier != keycode) InjectKeycode(earlier, false);
  if (keycode < kMinKeycode) {
    LogError(LOG_QMF, "[{}] Unknown key", kTag);
    return;
  }
  const bool windows = env_data_->client_platform_ == kWindowsClient;
  if (windows) {
    switch (alt_gr_.OnKey(key, keycode)) {
      case AltGrFilter::Action::kDrop:
        return;
      case AltGrFilter::Action::kPressCtrlFirst:
        InjectKeycode(alt_gr_.ctrl_keycode(), true);
        break;
      case AltGrFilter::Action::kPass:
        break;
    }
  }
  if (!key.pressed && release_delay_ > 0ms) return ReleaseLater(keycode);
  InjectKeycode(keycode, key.pressed);
  if (windows && key.pressed && toggle) {
    std::this_thread::sleep_for(key_hold_);
    InjectKeycode(keycode, false);
  }
}

uint8_t CInput::ToKeycode(const ViewerKey& key, bool* toggle) {
  const uint8_t by_place = ScanCodeToKeycode(key.scan, key.extended);
  if (key.use_scan) return by_place;
  if (key.vkey < 1 || key.vkey > 254) return 0;
  if (auto keyboard = Keyboard()) {
    keyboard->get_x11_keymap_and_state();  // the user may have switched the layout
    if (uint8_t keycode = keyboard->VirtualKeyToKeycode(key.vkey, key.scan, key.extended, toggle))
      return keycode;
  }
  return by_place;
}

void CInput::PressWaitingCtrl() {
  if (alt_gr_.OnOtherInput()) InjectKeycode(alt_gr_.ctrl_keycode(), true);
}

void CInput::ReleaseLater(uint8_t keycode) {
  auto& timer = release_timers_.try_emplace(keycode, pool_->context()).first->second;
  timer.expires_after(release_delay_);
  timer.async_wait([injector = injector_, keycode](boost::system::error_code error) {
    if (!error) injector->Key(keycode, false);
  });
}

void CInput::OnCharacter(uint32_t unit) {
  if (!env_data_->client_unicode_key_) {
    LogError(LOG_QMF, "[{}] Not support unicode key!", kTag);
    return;
  }
  const uint32_t high = std::exchange(utf16_high_, 0);
  if (high == 0 && unit >= 0xD800 && unit <= 0xDBFF) {
    utf16_high_ = unit;
    return;
  }
  // One spare key serves all viewers.
  static std::mutex scratch_key_mutex;  // guards free_at
  static std::chrono::steady_clock::time_point free_at;
  std::lock_guard lock(scratch_key_mutex);
  std::this_thread::sleep_until(free_at);
  const bool pair = high != 0 && unit >= 0xDC00 && unit <= 0xDFFF;
  TypeCodePoint(pair ? ((high & 0x3FF) << 10 | (unit & 0x3FF)) + 0x10000 : unit);
  free_at = std::chrono::steady_clock::now() + kCharacterPause;
}

void CInput::TypeCodePoint(uint32_t code_point) {
  auto screen = ScreenMgr::Instance();
  if (!screen || !screen->GetXcb().remap_keycode(XkbCommon::kScratchKeycode,
                                                 XkbCommon::Utf32ToKeysym(code_point))) {
    LogError(LOG_QMF, "[{}] Failed to change keysym!", kTag);
    return;
  }
  // GTK makes a capital of the letter otherwise, whatever the type of its key.
  std::lock_guard lock(lock_keys_mutex_);
  const auto lifted = screen->GetXcb().lift_caps_lock();
  InjectKeycode(XkbCommon::kScratchKeycode, true);
  std::this_thread::sleep_for(key_hold_);
  InjectKeycode(XkbCommon::kScratchKeycode, false);
}

void CInput::SyncKeyboardLocks(bool caps, bool num, bool scroll) {
  std::lock_guard lock(lock_keys_mutex_);
  LogInfo(LOG_QMF, "[{}] Client caps_lock = {}, num_lock = {}, scroll_lock = {}", kTag, caps, num,
          scroll);
  auto keyboard = Keyboard();
  if (!keyboard || !keyboard->get_x11_keymap_and_state()) return;
  struct LockKey {
    const char* name;
    uint8_t keycode;
    bool wanted;
    bool on;
  };
  const std::array<LockKey, 3> keys = {{
      {"CapsLock", 66, caps, keyboard->IsCapsLockOn()},
      {"NumLock", 77, num, keyboard->IsNumLockOn()},
      {"ScrollLock", 78, scroll, keyboard->IsScrollLockOn()},
  }};
  LogInfo(LOG_QMF, "[{}] Server caps_lock = {}, num_lock = {}, scroll_lock = {}", kTag, keys[0].on,
          keys[1].on, keys[2].on);
  const auto hold = injector_->use_xtest() ? 250ms : 80ms;
  for (const LockKey& key : keys) {
    if (key.wanted == key.on) continue;
    LogInfo(LOG_QMF, "[{}] Toggle {} ({})", kTag, key.name,
            injector_->use_xtest() ? "XTEST" : "UINPUT");
    InjectKeycode(key.keycode, true);
    std::this_thread::sleep_for(hold);
    InjectKeycode(key.keycode, false);
  }
}
