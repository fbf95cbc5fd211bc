#pragma once

#include <xkbcommon/xkbcommon.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/owned.h"
#include "capture/keyboard_map.h"

/// The keymap and state of the X server's keyboard, and the way from a viewer's key to the
/// keycode that means the same in the layout which is active here.
///
/// What it answers is as old as the last load. Any thread may call any operation.
class XkbCommon : public KeyboardMap {
 public:
  /// Free on common keyboards, and remapped to each character that a viewer types. So no key is
  /// looked for there.
  static constexpr uint8_t kScratchKeycode = 248;

  XkbCommon() = default;

  bool Init(std::shared_ptr<xcb_connection_t> connection, Extension* extension) override;
  bool get_x11_keymap_and_state() override;
  void UpdateMask(uint32_t base_mods, uint32_t latched_mods, uint32_t locked_mods,
                  uint32_t base_group, uint32_t latched_group, uint32_t locked_group) override;

  int32_t GetDeviceId() override;
  uint32_t GetLayoutCount() override;
  std::string GetLayoutName(uint32_t index) override;
  uint32_t GetActiveLayout() override;

  bool IsCapsLockOn() { return IsLedActive("Caps Lock"); }
  bool IsNumLockOn() { return IsLedActive("Num Lock"); }
  bool IsScrollLockOn() { return IsLedActive("Scroll Lock"); }

  /// The X keycode for a Windows virtual-key code; 0 when only the scan code tells the key.
  /// `toggle`: the key is one that Japanese keyboards send without a release.
  uint8_t VirtualKeyToKeycode(uint16_t vkey, uint16_t scan, bool extended, bool* toggle);

  static xkb_keysym_t VirtualKeyToKeysym(uint16_t vkey, bool extended);
  static xkb_keysym_t Utf32ToKeysym(uint32_t code_point);

 private:
  bool IsLedActive(const char* name);

  // The callers of these hold mutex_; the last two need the keymap.
  bool Healthy() const;
  bool Load();
  bool IsJapaneseLayout() const;
  bool Gives(xkb_keycode_t key, xkb_level_index_t level, xkb_keysym_t keysym) const;
  uint8_t FindKeycode(xkb_keysym_t keysym) const;

  std::mutex mutex_;  // guards all below; held while the server answers
  std::shared_ptr<xcb_connection_t> connection_;
  Owned<xkb_context, xkb_context_unref> context_;
  Owned<xkb_keymap, xkb_keymap_unref> keymap_;
  Owned<xkb_state, xkb_state_unref> state_;
  int32_t device_id_ = -1;
  uint32_t active_layout_ = 0;
  std::vector<std::string> layout_names_;
};
