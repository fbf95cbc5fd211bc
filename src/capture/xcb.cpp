#include "capture/xcb.h"

#include <dlfcn.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/logger.h"
#include "base/process.h"
#include "desktop/active_session_monitor.h"

namespace {

constexpr char kTag[] = "XCB";
constexpr uint32_t kWholeProperty = std::numeric_limits<uint32_t>::max() / 4;

std::string PropertyText(const xcb_get_property_reply_t* reply) {
  const int length = xcb_get_property_value_length(reply);
  return {static_cast<const char*>(xcb_get_property_value(reply)), static_cast<size_t>(length)};
}

}  // namespace

Xcb::~Xcb() = default;

std::shared_ptr<Xcb::Connection> Xcb::Use() const {
  std::shared_ptr<Connection> connection;
  {
    std::lock_guard lock(connection_mutex_);
    connection = connection_;
  }
  return connection && !xcb_connection_has_error(connection->raw) ? connection : nullptr;
}

bool Xcb::Check(const Connection& connection, xcb_void_cookie_t cookie, const char* failure) {
  XReply<xcb_generic_error_t> error(xcb_request_check(connection.raw, cookie));
  if (!error) return true;
  LogError(LOG_OBJ, "[{}] {}", kTag, failure);
  return false;
}

std::shared_ptr<xcb_connection_t> Xcb::connect(const char* display) {
  disconnect();
  auto& desktop_user = Systemd::ActiveSessionMonitor::Instance();
  const uint32_t user = desktop_user.ActiveUid();
  int screen_number = 0;
  auto connection = std::make_shared<Connection>(ConnectX(display, &screen_number));
  if (xcb_connection_has_error(connection->raw)) {
    LogError(LOG_OBJ,
             "[{}] Unable to connect to X server (display = {}, DISPLAY = {}, XAUTHORITY = {})",
             kTag, display ? display : "(null)", GetProcessEnv("DISPLAY").value_or("(null)"),
             GetProcessEnv("XAUTHORITY").value_or("(null)"));
    return nullptr;
  }
  connection->setup = xcb_get_setup(connection->raw);
  auto screens = xcb_setup_roots_iterator(connection->setup);
  for (; screens.rem > 1 && screen_number > 0; --screen_number) xcb_screen_next(&screens);
  if (screens.rem < 1) {
    LogError(LOG_OBJ, "[{}] Unable to get default screen", kTag);
    return nullptr;
  }
  connection->screen = screens.data;
  connection->user_changed = desktop_user.connect([weak = std::weak_ptr(connection)](auto...) {
    const auto left = weak.lock();
    if (left && !left->farewell) left->farewell.emplace(xcb_get_file_descriptor(left->raw));
  });
  if (desktop_user.ActiveUid() != user) return nullptr;  // it may still be the former one's

  std::lock_guard lock(connection_mutex_);
  connection_ = connection;
  return {connection, connection->raw};
}

void Xcb::disconnect() {
  std::shared_ptr<Connection> old;
  {
    std::lock_guard lock(connection_mutex_);
    old.swap(connection_);
  }
  // For those who wait for an answer, which a server that hangs never gives.
  if (old) shutdown(xcb_get_file_descriptor(old->raw), SHUT_RD);
}

bool Xcb::has_error() const { return !Use(); }

std::shared_ptr<xcb_connection_t> Xcb::get_connection() const {
  auto x = Use();
  return x ? std::shared_ptr<xcb_connection_t>(x, x->raw) : nullptr;
}

void Xcb::flush() {
  if (auto x = Use()) xcb_flush(x->raw);
}

void Xcb::sync() {
  if (auto x = Use())
    XReply<void>(xcb_get_input_focus_reply(x->raw, xcb_get_input_focus(x->raw), nullptr));
}

XReply<xcb_generic_event_t> Xcb::poll_for_event() {
  auto x = Use();
  return XReply<xcb_generic_event_t>(x ? xcb_poll_for_event(x->raw) : nullptr);
}

const char* Xcb::event_label(uint8_t response_type) {
  // The library's name differs between distributions, and only log lines want it.
  using Label = const char*(uint8_t);
  static Label* const label = [] {
    void* library = dlopen("libxcb-util.so.1", RTLD_LAZY);
    if (!library) library = dlopen("libxcb-util.so.0", RTLD_LAZY);
    return library ? reinterpret_cast<Label*>(dlsym(library, "xcb_event_get_label")) : nullptr;
  }();
  const char* text = label ? label(response_type) : nullptr;
  return text ? text : "";
}

uint32_t Xcb::get_maximum_request_length() const {
  auto x = Use();
  return x ? xcb_get_maximum_request_length(x->raw) : 0;
}

bool Xcb::get_screen_size(int* width, int* height) {
  auto x = Use();
  if (!x) return false;
  XReply<xcb_get_geometry_reply_t> reply(
      xcb_get_geometry_reply(x->raw, xcb_get_geometry(x->raw, x->screen->root), nullptr));
  if (!reply) return false;
  *width = reply->width;
  *height = reply->height;
  return true;
}

xcb_window_t Xcb::get_root_window() const {
  auto x = Use();
  return x ? x->screen->root : 0;
}

uint8_t Xcb::get_root_depth() const {
  auto x = Use();
  return x ? x->screen->root_depth : 0;
}

uint8_t Xcb::get_bits_per_pixel(uint8_t depth) const {
  auto x = Use();
  if (!x) return 0;
  const xcb_format_t* formats = xcb_setup_pixmap_formats(x->setup);
  const xcb_format_t* end = formats + xcb_setup_pixmap_formats_length(x->setup);
  const auto* found =
      std::find_if(formats, end, [depth](const xcb_format_t& f) { return f.depth == depth; });
  return found == end ? 0 : found->bits_per_pixel;
}

uint8_t Xcb::get_root_bits_per_pixel() const { return get_bits_per_pixel(get_root_depth()); }

uint32_t Xcb::get_root_red_mask() const {
  auto x = Use();
  if (!x) return 0;
  for (auto depth = xcb_screen_allowed_depths_iterator(x->screen); depth.rem;
       xcb_depth_next(&depth))
    for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem;
         xcb_visualtype_next(&visual))
      if (visual.data->visual_id == x->screen->root_visual) return visual.data->red_mask;
  return 0;
}

bool Xcb::QueryExtension(xcb_extension_t* extension, XExtension* info) {
  auto x = Use();
  const auto* data = x ? xcb_get_extension_data(x->raw, extension) : nullptr;
  if (!data || !data->present) return false;
  if (info) {
    info->first_event = data->first_event;
    info->first_error = data->first_error;
  }
  return true;
}

namespace {

/// Stores the version of a reply, or logs why there is none.
template <typename Reply, typename Version>
void TakeVersion(XReply<Reply> reply, xcb_generic_error_t* failure, const char* function,
                 XExtension* info, Version version) {
  XReply<xcb_generic_error_t> error(failure);
  if (reply && info) std::tie(info->major, info->minor) = version(*reply);
  if (error) LogError(LOG_OBJ, "[{}] {}() returns err = {}", kTag, function, error->error_code);
}

}  // namespace

bool Xcb::query_shm_version(XExtension* info) {
  if (!QueryExtension(&xcb_shm_id, info)) return false;
  auto x = Use();
  if (!x) return false;
  xcb_generic_error_t* error = nullptr;
  XReply<xcb_shm_query_version_reply_t> reply(
      xcb_shm_query_version_reply(x->raw, xcb_shm_query_version(x->raw), &error));
  TakeVersion(std::move(reply), error, "xcb_shm_query_version_reply", info,
              [](auto& r) { return std::tuple(r.major_version, r.minor_version); });
  return true;
}

bool Xcb::query_xtest_version(XExtension* info) {
  if (!QueryExtension(&xcb_test_id, info)) return false;
  auto x = Use();
  if (!x) return false;
  xcb_generic_error_t* error = nullptr;
  XReply<xcb_test_get_version_reply_t> reply(
      xcb_test_get_version_reply(x->raw, xcb_test_get_version(x->raw, 2, 2), &error));
  TakeVersion(std::move(reply), error, "xcb_test_get_version_reply", info,
              [](auto& r) { return std::tuple(r.major_version, r.minor_version); });
  return true;
}

bool Xcb::query_xfixes_version(XExtension* info) {
  if (!QueryExtension(&xcb_xfixes_id, info)) return false;
  auto x = Use();
  if (!x) return false;
  xcb_generic_error_t* error = nullptr;
  XReply<xcb_xfixes_query_version_reply_t> reply(
      xcb_xfixes_query_version_reply(x->raw, xcb_xfixes_query_version(x->raw, 5, 0), &error));
  TakeVersion(std::move(reply), error, "xcb_xfixes_query_version_reply", info,
              [](auto& r) { return std::tuple(r.major_version, r.minor_version); });
  return true;
}

bool Xcb::query_randr_version(XExtension* info) {
  if (!QueryExtension(&xcb_randr_id, info)) return false;
  auto x = Use();
  if (!x) return false;
  xcb_generic_error_t* error = nullptr;
  XReply<xcb_randr_query_version_reply_t> reply(
      xcb_randr_query_version_reply(x->raw, xcb_randr_query_version(x->raw, 1, 4), &error));
  TakeVersion(std::move(reply), error, "xcb_randr_query_version_reply", info,
              [](auto& r) { return std::tuple(r.major_version, r.minor_version); });
  return true;
}

bool Xcb::query_damage_version(XExtension* info) {
  if (!QueryExtension(&xcb_damage_id, info)) return false;
  auto x = Use();
  if (!x) return false;
  xcb_generic_error_t* error = nullptr;
  XReply<xcb_damage_query_version_reply_t> reply(
      xcb_damage_query_version_reply(x->raw, xcb_damage_query_version(x->raw, 1, 1), &error));
  TakeVersion(std::move(reply), error, "xcb_damage_query_version_reply", info,
              [](auto& r) { return std::tuple(r.major_version, r.minor_version); });
  return true;
}

xcb_atom_t Xcb::intern_atom(const std::string& name, bool create) {
  auto x = Use();
  if (!x) return 0;
  auto cookie = xcb_intern_atom(x->raw, !create, static_cast<uint16_t>(name.size()), name.data());
  XReply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(x->raw, cookie, nullptr));
  return reply ? reply->atom : 0;
}

std::string Xcb::get_atom_name(xcb_atom_t atom) {
  auto x = Use();
  if (!x || atom == 0) return "";
  xcb_generic_error_t* failure = nullptr;
  XReply<xcb_get_atom_name_reply_t> reply(
      xcb_get_atom_name_reply(x->raw, xcb_get_atom_name(x->raw, atom), &failure));
  reply = Whole(std::move(reply), [](auto& r) { return r.name_len; });
  XReply<xcb_generic_error_t> error(failure);
  if (error)
    LogError(LOG_OBJ, "[{}] xcb_get_atom_name_reply() failed with error = {}", kTag,
             error->error_code);
  if (!reply) return "";
  return {xcb_get_atom_name_name(reply.get()),
          static_cast<size_t>(xcb_get_atom_name_name_length(reply.get()))};
}

XReply<xcb_get_property_reply_t> Xcb::get_property(xcb_window_t window, bool remove,
                                                   xcb_atom_t property, xcb_atom_t type,
                                                   uint32_t offset, uint32_t length) {
  auto x = Use();
  if (!x || window == 0) return nullptr;
  auto cookie = xcb_get_property(x->raw, remove, window, property, type, offset, length);
  XReply<xcb_get_property_reply_t> reply(xcb_get_property_reply(x->raw, cookie, nullptr));
  return Whole(std::move(reply), [](auto& r) { return uint64_t{r.value_len} * (r.format / 8); });
}

bool Xcb::change_property(uint8_t mode, xcb_window_t window, xcb_atom_t property, xcb_atom_t type,
                          uint8_t format, uint32_t count, const void* data) {
  auto x = Use();
  return x && Check(*x,
                    xcb_change_property_checked(x->raw, mode, window, property, type, format, count,
                                                data),
                    "xcb_change_property_checked() failed");
}

std::string Xcb::get_window_name(xcb_window_t window) {
  auto reply = get_property(window, false, intern_atom("_NET_WM_NAME", true), XCB_ATOM_ANY, 0,
                            kWholeProperty);
  if (!reply || xcb_get_property_value_length(reply.get()) == 0)
    reply = get_property(window, false, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 0, kWholeProperty);
  return reply ? PropertyText(reply.get()) : "";
}

xcb_window_t Xcb::create_window(const std::string& name, uint32_t value_mask,
                                const uint32_t* values, xcb_window_t parent) {
  auto x = Use();
  if (!x) return 0;
  const xcb_window_t window = xcb_generate_id(x->raw);
  auto cookie = xcb_create_window_checked(
      x->raw, XCB_COPY_FROM_PARENT, window, parent != 0 ? parent : x->screen->root, 0, 0, 1, 1, 0,
      XCB_WINDOW_CLASS_INPUT_OUTPUT, x->screen->root_visual, value_mask, values);
  if (!Check(*x, cookie, "xcb_create_window_checked() failed")) return 0;
  change_property(XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                  static_cast<uint32_t>(name.size()), name.data());
  return window;
}

bool Xcb::destroy_window(xcb_window_t window) {
  auto x = Use();
  return x && window != 0 &&
         Check(*x, xcb_destroy_window_checked(x->raw, window),
               "xcb_destroy_window_checked() failed");
}

bool Xcb::change_window_attributes(xcb_window_t window, uint32_t value_mask,
                                   const uint32_t* values) {
  auto x = Use();
  return x && Check(*x, xcb_change_window_attributes_checked(x->raw, window, value_mask, values),
                    "xcb_change_window_attributes_checked() failed");
}

bool Xcb::set_event_mask(xcb_window_t window, uint32_t event_mask) {
  return change_window_attributes(window, XCB_CW_EVENT_MASK, &event_mask);
}

bool Xcb::send_event(bool propagate, xcb_window_t destination, uint32_t event_mask,
                     const void* event) {
  auto x = Use();
  return x && event &&
         Check(*x,
               xcb_send_event_checked(x->raw, propagate, destination, event_mask,
                                      static_cast<const char*>(event)),
               "xcb_send_event_checked() failed");
}

xcb_window_t Xcb::get_selection_owner(xcb_atom_t selection) {
  auto x = Use();
  if (!x) return 0;
  XReply<xcb_get_selection_owner_reply_t> reply(
      xcb_get_selection_owner_reply(x->raw, xcb_get_selection_owner(x->raw, selection), nullptr));
  return reply ? reply->owner : 0;
}

bool Xcb::set_selection_owner(xcb_window_t owner, xcb_atom_t selection, xcb_timestamp_t time) {
  auto x = Use();
  return x && Check(*x, xcb_set_selection_owner_checked(x->raw, owner, selection, time),
                    "xcb_set_selection_owner() failed");
}
