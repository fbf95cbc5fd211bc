#include "dragdrop/xdnd_target.h"

#include <limits>

#include "base/logger.h"
#include "clipboard/x_events.h"
#include "dragdrop/xdnd.h"

namespace {
constexpr char kTag[] = "DragDrop";
constexpr uint32_t kOpacity = std::numeric_limits<uint32_t>::max() / 1000;
constexpr uint32_t kLongestList = 1 << 20;  // in 4 bytes
}  // namespace

bool XdndTarget::Open() {
  if (!xcb_.connect()) return false;
  window_ = xcb_.create_window("Quillmere D&D download target window", 0, nullptr);
  if (!window_) return false;
  SetXdndProperty(xcb_, window_, "XdndAware", XCB_ATOM_ATOM, kXdndVersion);
  SetXdndProperty(xcb_, window_, "_NET_WM_WINDOW_OPACITY", XCB_ATOM_CARDINAL, kOpacity);
  const xcb_atom_t states[] = {xcb_.intern_atom("_NET_WM_STATE_FULLSCREEN", true),
                               xcb_.intern_atom("_NET_WM_STATE_ABOVE", true)};
  xcb_.change_property(XCB_PROP_MODE_REPLACE, window_, xcb_.intern_atom("_NET_WM_STATE", true),
                       XCB_ATOM_ATOM, 32, 2, states);
  const auto connection = xcb_.get_connection();
  if (!connection) return false;
  xcb_map_window(connection.get(), window_);
  xcb_flush(connection.get());
  return true;
}

std::optional<std::string> XdndTarget::Tick() {
  while (const auto event = xcb_.poll_for_event()) {
    const int type = XEventType(*event);
    if (type == XCB_CLIENT_MESSAGE)
      OnMessage(reinterpret_cast<const xcb_client_message_event_t&>(*event));
    if (type != XCB_SELECTION_NOTIFY) continue;
    const auto& answer = reinterpret_cast<const xcb_selection_notify_event_t&>(*event);
    const auto reply =
        xcb_.get_property(window_, true, answer.property, XCB_ATOM_ANY, 0, kLongestList);
    if (reply && reply->type != XCB_ATOM_NONE && reply->format == 8)
      return std::string(static_cast<const char*>(xcb_get_property_value(reply.get())),
                         static_cast<size_t>(xcb_get_property_value_length(reply.get())));
  }
  return {};
}

void XdndTarget::OnMessage(const xcb_client_message_event_t& message) {
  const std::string type = xcb_.get_atom_name(message.type);
  if (type == "XdndEnter" && !source_) source_ = message.data.data32[0];
  if (type != "XdndPosition" || !source_) return;
  const xcb_atom_t uri_list = xcb_.intern_atom("text/uri-list", true);
  const auto connection = xcb_.get_connection();
  if (!connection) return;
  LogDebug(LOG_QMF, "[{}] Send xdnd selection request to source window, window name: {}", kTag,
           xcb_.get_window_name(source_));
  xcb_convert_selection(connection.get(), window_, xcb_.intern_atom("XdndSelection", true),
                        uri_list, uri_list, XCB_CURRENT_TIME);
  xcb_flush(connection.get());
}
