#pragma once

#include <cstdint>
#include <memory>
#include <string>

struct xcb_connection_t;

/// The X server's keyboard description, as the screen manager keeps it for the input
/// injector. The manager makes one through ScreenHooks and binds it anew whenever it
/// connects. Used from several threads.
class KeyboardMap {
 public:
  struct Extension {
    uint16_t major = 0;
    uint16_t minor = 0;
    uint8_t first_event = 0;
    uint8_t first_error = 0;
  };
  virtual ~KeyboardMap() = default;

  /// Sets up XKB on this connection, which the object keeps open as long as it uses it.
  virtual bool Init(std::shared_ptr<xcb_connection_t> connection, Extension* extension) = 0;
  virtual int32_t GetDeviceId() = 0;
  virtual uint32_t GetLayoutCount() = 0;
  virtual std::string GetLayoutName(uint32_t index) = 0;
  virtual uint32_t GetActiveLayout() = 0;
  /// Reads keymap and state again.
  virtual bool get_x11_keymap_and_state() = 0;
  virtual void UpdateMask(uint32_t base_mods, uint32_t latched_mods, uint32_t locked_mods,
                          uint32_t base_group, uint32_t latched_group, uint32_t locked_group) = 0;
};
