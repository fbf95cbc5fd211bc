// The requests of Xcb about keyboard, pointer and pictures.
#include <xcb/xcb_keysyms.h>
#include <xcb/xinput.h>
#define explicit explicit_  // a field name in this C header
#include <xcb/xkb.h>
#undef explicit

#include <string_view>
#include <vector>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/owned.h"
#include "capture/xcb.h"

namespace {

constexpr char kTag[] = "XCB";

using KeySymbols = Owned<xcb_key_symbols_t, xcb_key_symbols_free>;

KeySymbols AllocateKeySymbols(xcb_connection_t* connection) {
  KeySymbols symbols(xcb_key_symbols_alloc(connection));
  if (!symbols) LogError(LOG_OBJ, "[{}] xcb_key_symbols_alloc() failed!", kTag);
  return symbols;
}

// The library's own iterators go wherever the counts in these replies lead them.

/// What follows the fixed part of a reply.
template <typename T>
ByteReader Lists(const T& reply) {
  return {&reply + 1, size_t{4} * reply.length};
}

/// The id of the device whose keys XTEST presses, or -1.
int FindXTestKeyboard(const xcb_input_list_input_devices_reply_t& reply) {
  ByteReader reader = Lists(reply);
  std::vector<uint8_t> ids;
  size_t classes = 0;
  for (int i = 0; i < reply.devices_len; ++i) {
    reader.Skip(4);
    ids.push_back(reader.U8());
    classes += reader.U8();
    reader.Skip(2);
  }
  for (; classes > 0 && reader.ok(); --classes) {
    reader.Skip(1);
    const size_t size = reader.U8();
    reader.Skip(size < 2 ? 0 : size - 2);
  }
  int found = -1;
  for (uint8_t id : ids) {
    const auto name = reader.Bytes(reader.U8());
    const std::string_view text(reinterpret_cast<const char*>(name.data()), name.size());
    if (text.find("XTEST keyboard") != text.npos) found = id;
  }
  return found;
}

std::vector<uint8_t> KeysDown(const xcb_input_query_device_state_reply_t& reply) {
  ByteReader reader = Lists(reply);
  std::vector<uint8_t> keycodes;
  for (int i = 0; i < reply.num_classes && reader.ok(); ++i) {
    const uint8_t kind = reader.U8();
    const size_t size = reader.U8();
    const auto state = reader.Bytes(size < 2 ? 0 : size - 2);
    if (kind != XCB_INPUT_INPUT_CLASS_KEY) continue;
    ByteReader keys(state);
    keys.Skip(2);  // their count and a gap
    for (int first = 0; first < 256; first += 8)
      for (int bit = 0, eight = keys.U8(); bit < 8; ++bit)
        if (eight >> bit & 1) keycodes.push_back(static_cast<uint8_t>(first + bit));
  }
  return keycodes;
}

/// Returns when it is done: keys may reach the server by another way than this connection.
void SetCapsLock(xcb_connection_t* connection, bool on) {
  auto cookie =
      xcb_xkb_latch_lock_state_checked(connection, XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK,
                                       on ? XCB_MOD_MASK_LOCK : 0, false, 0, 0, false, 0);
  if (XReply<xcb_generic_error_t> error(xcb_request_check(connection, cookie)); error)
    LogError(LOG_OBJ, "[{}] xcb_xkb_latch_lock_state_checked() failed, error_code = {}", kTag,
             error->error_code);
}

}  // namespace

bool Xcb::UseXkb(const Connection& x) {
  if (!QueryExtension(&xcb_xkb_id, nullptr)) return false;
  // The server answers nothing of XKB before a client has named its version.
  XReply<void>(xcb_xkb_use_extension_reply(x.raw, xcb_xkb_use_extension(x.raw, 1, 0), nullptr));
  return true;
}

bool Xcb::FakeInput(const Connection& x, uint8_t type, uint8_t detail, xcb_window_t root,
                    int16_t px, int16_t py) {
  xcb_test_fake_input(x.raw, type, detail, XCB_CURRENT_TIME, root, px, py, 0);
  return xcb_flush(x.raw) > 0;
}

bool Xcb::fake_key(uint8_t keycode, uint8_t type, xcb_window_t window) {
  if (type != XCB_KEY_PRESS && type != XCB_KEY_RELEASE) return false;
  auto x = Use();
  return x && FakeInput(*x, type, keycode, window ? window : x->screen->root, 0, 0);
}

bool Xcb::fake_button(uint8_t button, uint8_t type) {
  if (type != XCB_BUTTON_PRESS && type != XCB_BUTTON_RELEASE) return false;
  auto x = Use();
  return x && FakeInput(*x, type, button, XCB_NONE, 0, 0);
}

bool Xcb::fake_motion(int16_t px, int16_t py, bool relative) {
  auto x = Use();
  return x &&
         FakeInput(*x, XCB_MOTION_NOTIFY, relative,
                   relative ? XCB_NONE : xcb_setup_roots_iterator(x->setup).data->root, px, py);
}

void Xcb::release_all_buttons() {
  for (uint8_t button = 1; button <= 5; ++button) fake_button(button, XCB_BUTTON_RELEASE);
}

void Xcb::release_stuck_keys() {
  auto x = Use();
  if (!x || !QueryExtension(&xcb_input_id, nullptr)) return;
  XReply<xcb_input_list_input_devices_reply_t> devices(
      xcb_input_list_input_devices_reply(x->raw, xcb_input_list_input_devices(x->raw), nullptr));
  if (!devices) return;
  const int id = FindXTestKeyboard(*devices);
  if (id < 0) return;

  // The state of a device can be asked only while it is open.
  XReply<xcb_input_open_device_reply_t> opened(xcb_input_open_device_reply(
      x->raw, xcb_input_open_device(x->raw, static_cast<uint8_t>(id)), nullptr));
  XReply<xcb_input_query_device_state_reply_t> state(xcb_input_query_device_state_reply(
      x->raw, xcb_input_query_device_state(x->raw, static_cast<uint8_t>(id)), nullptr));
  if (!state) {
    LogError(LOG_OBJ, "[{}] Failed to query down keys: {}", kTag, "no reply");
    return;
  }
  for (uint8_t keycode : KeysDown(*state)) {
    LogInfo(LOG_OBJ, "[{}] Release keycode {}", kTag, keycode);
    fake_key(keycode, XCB_KEY_RELEASE);
  }
  xcb_input_close_device(x->raw, static_cast<uint8_t>(id));
  xcb_flush(x->raw);
}

xcb_keysym_t Xcb::get_keysym(xcb_keycode_t keycode, int column) {
  auto x = Use();
  if (!x) return 0;
  auto symbols = AllocateKeySymbols(x->raw);
  return symbols ? xcb_key_symbols_get_keysym(symbols.get(), keycode, column) : 0;
}

xcb_keycode_t Xcb::get_keycode(xcb_keysym_t keysym, int* column) {
  auto x = Use();
  if (!x) return 0;
  auto symbols = AllocateKeySymbols(x->raw);
  if (!symbols) return 0;
  XReply<xcb_keycode_t> keycodes(xcb_key_symbols_get_keycode(symbols.get(), keysym));
  if (!keycodes || *keycodes == XCB_NO_SYMBOL) return 0;
  for (int i = 0; column && i < x->setup->min_keycode; ++i) {
    if (xcb_key_symbols_get_keysym(symbols.get(), *keycodes, i) != keysym) continue;
    *column = i;
    break;
  }
  return *keycodes;
}

bool Xcb::remap_keycode(uint8_t keycode, xcb_keysym_t keysym) {
  auto x = Use();
  if (!x) return false;
  if (keycode < x->setup->min_keycode || keycode > x->setup->max_keycode) {
    LogError(LOG_OBJ, "[{}] keysym: {} out of range from min: {} to max: {}", kTag, keysym,
             x->setup->min_keycode, x->setup->max_keycode);
    return false;
  }
  if (!UseXkb(*x)) return false;
  // The same keysym with and without Shift. No type of key keeps all programs from making a
  // capital of a letter while Caps Lock is on; lifting the lock does.
  constexpr uint8_t kAlphabetic = 2;  // one of the types that every keymap begins with
  struct {
    xcb_xkb_key_sym_map_t map;
    xcb_keysym_t keysyms[2];
  } const key = {{{kAlphabetic, kAlphabetic, kAlphabetic, kAlphabetic}, 1, 2, 2}, {keysym, keysym}};
  auto cookie =
      xcb_xkb_set_map_checked(x->raw, XCB_XKB_ID_USE_CORE_KBD, XCB_XKB_MAP_PART_KEY_SYMS, 0,
                              x->setup->min_keycode, x->setup->max_keycode, 0, 0, keycode, 1, 2, 0,
                              0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, &key);
  if (XReply<xcb_generic_error_t> error(xcb_request_check(x->raw, cookie)); error) {
    LogError(LOG_OBJ, "[{}] xcb_xkb_set_map_checked() failed, error_code = {}", kTag,
             error->error_code);
    return false;
  }
  return true;
}

std::shared_ptr<void> Xcb::lift_caps_lock() {
  auto x = Use();
  if (!x || !UseXkb(*x)) return nullptr;
  const XReply<xcb_xkb_get_state_reply_t> state(
      xcb_xkb_get_state_reply(x->raw, xcb_xkb_get_state(x->raw, XCB_XKB_ID_USE_CORE_KBD), nullptr));
  if (!state || (state->lockedMods & XCB_MOD_MASK_LOCK) == 0) return nullptr;
  SetCapsLock(x->raw, false);
  // On the same display, whichever one is connected by then.
  return {x->raw, [x](void*) { SetCapsLock(x->raw, true); }};
}

uint16_t Xcb::get_repeat_interval() {
  auto x = Use();
  if (!x || !UseXkb(*x)) return 0;
  XReply<xcb_xkb_get_controls_reply_t> reply(xcb_xkb_get_controls_reply(
      x->raw, xcb_xkb_get_controls(x->raw, XCB_XKB_ID_USE_CORE_KBD), nullptr));
  reply = Whole(std::move(reply), [](auto&) { return 0u; });
  return reply ? reply->repeatInterval : 0;
}

XReply<xcb_get_image_reply_t> Xcb::get_image(uint8_t format, int16_t px, int16_t py, uint16_t width,
                                             uint16_t height, uint32_t plane_mask) {
  auto x = Use();
  if (!x) return nullptr;
  auto cookie = xcb_get_image(x->raw, format, x->screen->root, px, py, width, height, plane_mask);
  return XReply<xcb_get_image_reply_t>(xcb_get_image_reply(x->raw, cookie, nullptr));
}

XReply<xcb_shm_get_image_reply_t> Xcb::shm_get_image(int16_t px, int16_t py, uint16_t width,
                                                     uint16_t height, uint32_t plane_mask,
                                                     uint8_t format) {
  auto x = Use();
  const uint32_t segment = x ? x->shm_segment.load() : 0;
  if (segment == 0) return nullptr;
  auto cookie = xcb_shm_get_image(x->raw, x->screen->root, px, py, width, height, plane_mask,
                                  format, segment, 0);
  return XReply<xcb_shm_get_image_reply_t>(xcb_shm_get_image_reply(x->raw, cookie, nullptr));
}

bool Xcb::shm_attach(int shm_id, bool read_only) {
  auto x = Use();
  if (!x) return false;
  const uint32_t segment = xcb_generate_id(x->raw);
  auto cookie = xcb_shm_attach_checked(x->raw, segment, static_cast<uint32_t>(shm_id), read_only);
  if (XReply<xcb_generic_error_t> error(xcb_request_check(x->raw, cookie)); error) {
    x->shm_segment = 0;
    LogError(LOG_OBJ, "[{}] xcb_shm_attach_checked() failed, shm_id = {}, shm_segment_ = {}", kTag,
             shm_id, segment);
    return false;
  }
  x->shm_segment = segment;
  LogDebug(LOG_OBJ, "[{}] xcb_shm_attach_checked() succeeded, shm_id = {}, shm_segment_ = {}", kTag,
           shm_id, segment);
  return true;
}

bool Xcb::shm_detach() {
  auto x = Use();
  const uint32_t segment = x ? x->shm_segment.exchange(0) : 0;
  if (segment == 0) return false;
  if (XReply<xcb_generic_error_t> error(
          xcb_request_check(x->raw, xcb_shm_detach_checked(x->raw, segment)));
      error) {
    LogError(LOG_OBJ, "[{}] xcb_shm_detach_checked() failed, shm_segment_ = {}", kTag, segment);
    return false;
  }
  return true;
}

bool Xcb::get_pointer(int* px, int* py) {
  auto x = Use();
  if (!x) return false;
  XReply<xcb_query_pointer_reply_t> reply(
      xcb_query_pointer_reply(x->raw, xcb_query_pointer(x->raw, x->screen->root), nullptr));
  if (!reply) return false;
  *px = reply->root_x;
  *py = reply->root_y;
  return true;
}

XReply<xcb_xfixes_get_cursor_image_reply_t> Xcb::get_cursor_image() {
  auto x = Use();
  if (!x) return nullptr;
  XReply<xcb_xfixes_get_cursor_image_reply_t> reply(
      xcb_xfixes_get_cursor_image_reply(x->raw, xcb_xfixes_get_cursor_image(x->raw), nullptr));
  return Whole(std::move(reply),
               [](auto& r) { return uint64_t{r.width} * r.height * sizeof(uint32_t); });
}
