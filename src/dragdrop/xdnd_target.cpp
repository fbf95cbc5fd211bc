#include "dragdrop/xdnd_target.h"

#include <limits>

#include "base/logger.h"
#include "clipboard/x_events.h"
#include "clipboard/x_selection.h"
#include "dragdrop/xdnd.h"

namespace {
constexpr char kTag[] = "DragDrop";
constexpr uint32_t kOpacity = std::numeric_limits<uint32_t>::max() / 1000;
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
  bool dragged = false;
  while (const auto event = xcb_.poll_for_event()) {
    if (XEventType(*event) != XCB_CLIENT_MESSAGE) continue;
    const auto& message = reinterpret_cast<const xcb_client_message_event_t&>(*event);
    const std::string type = xcb_.get_atom_name(message.type);
    if (type == "XdndEnter" && !source_) source_ = message.data.data32[0];
    dragged |= type == "XdndPosition" && source_;
  }
  if (!dragged) return {};
  LogDebug(LOG_QMF, "[{}] Send xdnd selection request to source window, window name: {}", kTag,
           xcb_.get_window_name(source_));
  // Many programs answer only the window that they drag over, and those within it.
  auto list =
      XSelection::get_data(SelectionDataType::FileList, kLongestFileList, "XdndSelection", window_);
  if (!list || list->empty()) return {};
  return list;
}
