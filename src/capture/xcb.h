#pragma once

#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>
#include <xcb/xfixes.h>
#include <xcb/xtest.h>

#include <atomic>
#include <boost/signals2/connection.hpp>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/owned.h"
#include "capture/monitor_info.h"
#include "desktop/x_connect.h"

/// A reply or event from the X server.
template <typename T>
using XReply = Owned<T, std::free>;

/// The reply, if all its lists really came. `size` gives their bytes, as fields of the reply count
/// them: the server may be a program of the desktop user that tells anything.
template <typename T, typename Size>
XReply<T> Whole(XReply<T> reply, Size size) {
  if (!reply) return nullptr;
  const uint64_t received = 32 + uint64_t{4} * reply->length;
  return received >= sizeof(T) && received - sizeof(T) >= size(*reply) ? std::move(reply) : nullptr;
}

/// What an extension reports of itself; the event and error codes are where its own begin.
struct XExtension {
  int major = 0;
  int minor = 0;
  uint8_t first_event = 0;
  uint8_t first_error = 0;
};

/// One connection to an X server, and everything the service asks of it.
///
/// Any thread may call any method at any time, also while another one connects anew: a call
/// works on the connection it found when it began, and the last one to use an old connection
/// closes it. Without a healthy connection a method does nothing and gives an empty result;
/// requests that the server refuses are logged and give the same.
///
/// A connection ends 3 s after the active user has changed, so that nobody waits for ever for a
/// display that hangs and whose user has left.
class Xcb {
 public:
  Xcb() = default;
  ~Xcb();
  Xcb(const Xcb&) = delete;
  Xcb& operator=(const Xcb&) = delete;

  /// Connects to `display`, or to DISPLAY. An earlier connection is given up first.
  std::shared_ptr<xcb_connection_t> connect(const char* display = nullptr);
  void disconnect();
  bool has_error() const;
  /// For requests that this class doesn't wrap. Holding it keeps the connection open.
  std::shared_ptr<xcb_connection_t> get_connection() const;
  void flush();
  /// Waits until the server has handled every earlier request.
  void sync();
  XReply<xcb_generic_event_t> poll_for_event();
  /// The event's name for the log; empty when libxcb-util is not installed.
  static const char* event_label(uint8_t response_type);

  uint32_t get_maximum_request_length() const;
  /// As it is now; false when the server doesn't tell.
  bool get_screen_size(int* width, int* height);
  xcb_window_t get_root_window() const;
  uint8_t get_root_depth() const;
  uint8_t get_bits_per_pixel(uint8_t depth) const;
  uint8_t get_root_bits_per_pixel() const;
  /// The red bits of the root window's pixels.
  uint32_t get_root_red_mask() const;

  // False when the server lacks the extension. `info` may be null.
  bool query_shm_version(XExtension* info = nullptr);
  bool query_xtest_version(XExtension* info = nullptr);
  bool query_xfixes_version(XExtension* info = nullptr);
  bool query_randr_version(XExtension* info = nullptr);
  bool query_damage_version(XExtension* info = nullptr);

  // Atoms, properties, windows and selections.
  xcb_atom_t intern_atom(const std::string& name, bool create);
  std::string get_atom_name(xcb_atom_t atom);
  /// Offset and length count 4-byte units.
  XReply<xcb_get_property_reply_t> get_property(xcb_window_t window, bool remove,
                                                xcb_atom_t property, xcb_atom_t type,
                                                uint32_t offset, uint32_t length);
  /// `format`: bits of one element.
  bool change_property(uint8_t mode, xcb_window_t window, xcb_atom_t property, xcb_atom_t type,
                       uint8_t format, uint32_t count, const void* data);
  std::string get_window_name(xcb_window_t window);
  /// An invisible window; 0 on failure. `parent` 0: the root window.
  xcb_window_t create_window(const std::string& name, uint32_t value_mask, const uint32_t* values,
                             xcb_window_t parent = 0);
  bool destroy_window(xcb_window_t window);
  bool change_window_attributes(xcb_window_t window, uint32_t value_mask, const uint32_t* values);
  bool set_event_mask(xcb_window_t window, uint32_t event_mask);
  /// `event`: 32 bytes.
  bool send_event(bool propagate, xcb_window_t destination, uint32_t event_mask, const void* event);
  xcb_window_t get_selection_owner(xcb_atom_t selection);
  bool set_selection_owner(xcb_window_t owner, xcb_atom_t selection, xcb_timestamp_t time);

  // Input through XTEST.
  /// `type`: XCB_KEY_PRESS or XCB_KEY_RELEASE. Window 0: the root window.
  bool fake_key(uint8_t keycode, uint8_t type, xcb_window_t window = 0);
  /// `type`: XCB_BUTTON_PRESS or XCB_BUTTON_RELEASE.
  bool fake_button(uint8_t button, uint8_t type);
  bool fake_motion(int16_t x, int16_t y, bool relative);
  void release_all_buttons();
  /// Releases the keys that XTEST still holds down, which nobody at the keyboard could.
  void release_stuck_keys();

  // Keyboard.
  xcb_keysym_t get_keysym(xcb_keycode_t keycode, int column);
  /// The first keycode with that keysym, 0 when there is none. `column` may be null.
  xcb_keycode_t get_keycode(xcb_keysym_t keysym, int* column);
  /// Makes the keycode give this keysym, also with Shift. Only lifting Caps Lock keeps a letter
  /// small.
  bool remap_keycode(uint8_t keycode, xcb_keysym_t keysym);
  /// Takes Caps Lock off until the last copy of the result goes. Null when it isn't on.
  std::shared_ptr<void> lift_caps_lock();
  uint16_t get_repeat_interval();

  // Idle time, pictures and pointer.
  XReply<xcb_get_image_reply_t> get_image(uint8_t format, int16_t x, int16_t y, uint16_t width,
                                          uint16_t height, uint32_t plane_mask);
  /// Reads the picture into the attached segment.
  XReply<xcb_shm_get_image_reply_t> shm_get_image(int16_t x, int16_t y, uint16_t width,
                                                  uint16_t height, uint32_t plane_mask,
                                                  uint8_t format);
  bool shm_attach(int shm_id, bool read_only);
  bool shm_detach();
  /// Its place on the root window; false when the server doesn't tell.
  bool get_pointer(int* px, int* py);
  /// The server answers only a connection that has asked for the version of XFIXES.
  XReply<xcb_xfixes_get_cursor_image_reply_t> get_cursor_image();

  // Monitors. An index is a position in the last result of update_outputs.
  /// Reads the connected outputs that show a picture.
  std::vector<MonitorInfo> update_outputs();
  XReply<xcb_randr_get_output_info_reply_t> get_output_info(xcb_randr_output_t output);
  static std::string get_output_name(const xcb_randr_get_output_info_reply_t* info);
  xcb_randr_output_t get_primary_output();
  void read_edid(xcb_randr_output_t output, MonitorInfo* monitor);
  std::map<uint32_t, MonitorMode> get_mode_table() const;
  static double get_refresh_rate(const xcb_randr_mode_info_t* mode);
  /// The mode of exactly that size whose rate is nearest; 0 when there is none.
  uint32_t find_output_mode(uint32_t index, uint32_t width, uint32_t height, double rate);
  /// The same, or else the largest mode of that shape that fits in the size, which then
  /// becomes the mode's.
  uint32_t find_nearest_output_mode(uint32_t index, uint32_t* width, uint32_t* height, double rate);
  bool set_monitor_mode(uint32_t index, uint32_t mode);
  bool set_screen_size(uint32_t width, uint32_t height);

  // Gamma ramps: all red values of a CRTC, then all green, then all blue.
  std::vector<xcb_randr_crtc_t> get_crtcs();
  uint16_t get_crtc_gamma_size(xcb_randr_crtc_t crtc);
  bool get_crtc_gamma(xcb_randr_crtc_t crtc, std::vector<uint16_t>* ramps);
  bool set_crtc_gamma(xcb_randr_crtc_t crtc, const std::vector<uint16_t>& ramps);
  static std::vector<uint16_t> make_gamma_ramps(uint16_t size, float red, float green, float blue,
                                                float brightness);
  /// Fills gamma and brightness from the ramps.
  bool read_output_gamma(MonitorInfo* monitor);
  /// Sets the ramps from gamma and brightness.
  bool apply_output_gamma(MonitorInfo* monitor);

 private:
  struct Connection;
  using Resources = xcb_randr_get_screen_resources_current_reply_t;

  /// The healthy connection, or null.
  std::shared_ptr<Connection> Use() const;
  bool Check(const Connection& connection, xcb_void_cookie_t cookie, const char* failure);
  bool QueryExtension(xcb_extension_t* extension, XExtension* info);
  bool UseXkb(const Connection& connection);
  bool FakeInput(const Connection& connection, uint8_t type, uint8_t detail, xcb_window_t root,
                 int16_t x, int16_t y);

  // The callers of these hold outputs_mutex_.
  void RefreshResources(const Connection& connection);
  const xcb_randr_mode_info_t* FindMode(uint32_t mode) const;
  std::string ModeName(uint32_t mode) const;
  std::vector<uint32_t> ListModes(const xcb_randr_get_output_info_reply_t* info);
  uint32_t PreferredMode(const Connection& connection,
                         const xcb_randr_get_output_info_reply_t* info) const;
  uint32_t FindOutputMode(uint32_t index, uint32_t width, uint32_t height, double rate) const;
  void LogModes(const MonitorInfo& monitor) const;

  static bool RunXrandr(const std::vector<std::string>& arguments);

  mutable std::mutex connection_mutex_;  // guards connection_, held for copying it only
  std::shared_ptr<Connection> connection_;

  mutable std::mutex outputs_mutex_;  // guards the three below
  std::vector<MonitorInfo> outputs_;
  std::map<uint32_t, MonitorMode> mode_table_;
  XReply<Resources> resources_;
};

/// An open connection with what belongs to it.
struct Xcb::Connection {
  explicit Connection(xcb_connection_t* opened) : raw(opened) {}
  ~Connection() { xcb_disconnect(raw); }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  xcb_connection_t* const raw;
  const xcb_setup_t* setup = nullptr;
  const xcb_screen_t* screen = nullptr;   // never null once connected
  std::atomic<uint32_t> shm_segment = 0;  // 0: none attached
  std::optional<XTimeLimit> farewell;     // since the user has left
  boost::signals2::scoped_connection user_changed;
};
