#include "input/xkb_common.h"

#include <xcb/xcb.h>
#include <xkbcommon/xkbcommon-keysyms.h>
#include <xkbcommon/xkbcommon-x11.h>

#include <algorithm>

#include "base/logger.h"
#include "input/scan_codes.h"

namespace {

constexpr char kTag[] = "XkbCommon";
constexpr xkb_keycode_t kMinKeycode = 8;
constexpr xkb_keycode_t kMaxKeycode = 255;

/// What only Japanese keyboards have.
struct JapaneseKey {
  uint16_t vkey;
  uint16_t scan;
  xkb_keysym_t keysym;
};
constexpr JapaneseKey kJapaneseKeys[] = {
    {240, 0x3A, XKB_KEY_Eisu_toggle},       {241, 0x70, XKB_KEY_Hiragana_Katakana},
    {242, 0x70, XKB_KEY_Hiragana_Katakana}, {243, 0x29, XKB_KEY_Zenkaku_Hankaku},
    {244, 0x29, XKB_KEY_Zenkaku_Hankaku},
};

}  // namespace

bool XkbCommon::Init(std::shared_ptr<xcb_connection_t> connection, Extension* extension) {
  std::lock_guard lock(mutex_);
  context_.reset(xkb_context_new(XKB_CONTEXT_NO_FLAGS));
  if (!context_) {
    LogError(LOG_QMF, "[{}] xkb_context_new() failed!", kTag);
    return false;
  }
  connection_ = std::move(connection);
  if (!Healthy()) return false;
  if (!xkb_x11_setup_xkb_extension(connection_.get(), 1, 0, XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS,
                                   &extension->major, &extension->minor, &extension->first_event,
                                   &extension->first_error)) {
    LogError(LOG_QMF, "[{}] xkb_x11_setup_xkb_extension() failed!", kTag);
    return false;
  }
  return Load();
}

bool XkbCommon::Healthy() const {
  return connection_ && xcb_connection_has_error(connection_.get()) == 0;
}

bool XkbCommon::get_x11_keymap_and_state() {
  std::lock_guard lock(mutex_);
  return Load();
}

bool XkbCommon::Load() {
  if (!Healthy() || !context_) {
    LogError(LOG_QMF, "[{}] get_x11_keymap_and_state() failed!", kTag);
    return false;
  }
  state_.reset();
  keymap_.reset();
  device_id_ = xkb_x11_get_core_keyboard_device_id(connection_.get());
  if (device_id_ == -1) {
    LogError(LOG_QMF, "[{}] xkb_x11_get_core_keyboard_device_id() failed!", kTag);
    return false;
  }
  keymap_.reset(xkb_x11_keymap_new_from_device(context_.get(), connection_.get(), device_id_,
                                               XKB_KEYMAP_COMPILE_NO_FLAGS));
  if (!keymap_) {
    LogError(LOG_QMF, "[{}] xkb_x11_keymap_new_from_device() failed!", kTag);
    return false;
  }
  state_.reset(xkb_x11_state_new_from_device(keymap_.get(), connection_.get(), device_id_));
  if (!state_) {
    LogError(LOG_QMF, "[{}] xkb_x11_state_new_from_device() failed!", kTag);
    return false;
  }

  layout_names_.assign(xkb_keymap_num_layouts(keymap_.get()), {});
  active_layout_ = 0;
  for (uint32_t i = 0; i < layout_names_.size(); ++i) {
    if (const char* name = xkb_keymap_layout_get_name(keymap_.get(), i)) layout_names_[i] = name;
    if (xkb_state_layout_index_is_active(state_.get(), i, XKB_STATE_LAYOUT_EFFECTIVE))
      active_layout_ = i;
  }
  return true;
}

void XkbCommon::UpdateMask(uint32_t base_mods, uint32_t latched_mods, uint32_t locked_mods,
                           uint32_t base_group, uint32_t latched_group, uint32_t locked_group) {
  std::lock_guard lock(mutex_);
  if (state_)
    xkb_state_update_mask(state_.get(), base_mods, latched_mods, locked_mods, base_group,
                          latched_group, locked_group);
}

int32_t XkbCommon::GetDeviceId() {
  std::lock_guard lock(mutex_);
  return Healthy() ? device_id_ : -1;
}

uint32_t XkbCommon::GetLayoutCount() {
  std::lock_guard lock(mutex_);
  return static_cast<uint32_t>(layout_names_.size());
}

std::string XkbCommon::GetLayoutName(uint32_t index) {
  std::lock_guard lock(mutex_);
  return index < layout_names_.size() ? layout_names_[index] : "";
}

uint32_t XkbCommon::GetActiveLayout() {
  std::lock_guard lock(mutex_);
  return active_layout_;
}

bool XkbCommon::IsLedActive(const char* name) {
  std::lock_guard lock(mutex_);
  if (!state_) {
    LogError(LOG_QMF, "[{}] state_led_name_is_active() failed", kTag);
    return false;
  }
  return xkb_state_led_name_is_active(state_.get(), name) != 0;
}

uint8_t XkbCommon::VirtualKeyToKeycode(uint16_t vkey, uint16_t scan, bool extended, bool* toggle) {
  std::lock_guard lock(mutex_);
  *toggle = false;
  if (!keymap_) return 0;
  // Turkish keyboards have I and i on two keys: the letter alone doesn't tell which one was meant.
  const uint8_t place = ScanCodeToKeycode(static_cast<uint8_t>(scan), extended);
  if (vkey >= 'A' && vkey <= 'Z' && Gives(place, 1, vkey)) return place;

  xkb_keysym_t keysym = VirtualKeyToKeysym(vkey, extended);
  // The Korean key has the same code.
  if (keysym == XKB_KEY_Katakana && !IsJapaneseLayout()) keysym = XKB_KEY_Hangul;
  if (keysym == XKB_KEY_NoSymbol && IsJapaneseLayout()) {
    const auto* key = std::ranges::find_if(
        kJapaneseKeys, [&](const auto& key) { return key.vkey == vkey && key.scan == scan; });
    if (key != std::end(kJapaneseKeys)) {
      keysym = key->keysym;
      *toggle = true;
    }
  }
  const uint8_t keycode = FindKeycode(keysym);
  // Where the right Alt key is AltGr.
  if (keycode == 0 && keysym == XKB_KEY_Alt_R) return FindKeycode(XKB_KEY_ISO_Level3_Shift);
  return keycode;
}

bool XkbCommon::IsJapaneseLayout() const {
  return active_layout_ < layout_names_.size() &&
         layout_names_[active_layout_].starts_with("Japanese");
}

bool XkbCommon::Gives(xkb_keycode_t key, xkb_level_index_t level, xkb_keysym_t keysym) const {
  const xkb_keysym_t* keysyms = nullptr;
  const int count =
      xkb_keymap_key_get_syms_by_level(keymap_.get(), key, active_layout_, level, &keysyms);
  return std::find(keysyms, keysyms + count, keysym) != keysyms + count;
}

uint8_t XkbCommon::FindKeycode(xkb_keysym_t keysym) const {
  if (keysym == XKB_KEY_NoSymbol) return 0;
  const xkb_keycode_t last = std::min(xkb_keymap_max_keycode(keymap_.get()), kMaxKeycode);
  uint8_t found = 0;
  for (auto key = std::max(xkb_keymap_min_keycode(keymap_.get()), kMinKeycode); key <= last;
       ++key) {
    if (key == kScratchKeycode) continue;
    const auto levels = xkb_keymap_num_levels_for_key(keymap_.get(), key, active_layout_);
    for (xkb_level_index_t level = 0; level < levels; ++level) {
      if (!Gives(key, level, keysym)) continue;
      // The key that gives it by itself, even if another has it with AltGr.
      if (level == 0) return static_cast<uint8_t>(key);
      if (found == 0) found = static_cast<uint8_t>(key);
    }
  }
  return found;
}
