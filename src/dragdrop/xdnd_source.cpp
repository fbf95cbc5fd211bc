#include "dragdrop/xdnd_source.h"

#include "base/logger.h"
#include "clipboard/file_uri.h"
#include "clipboard/x_events.h"
#include "dragdrop/xdnd.h"

namespace {
constexpr char kTag[] = "DragDrop";
constexpr auto kAnswerLimit = std::chrono::milliseconds(500);
constexpr auto kRepeat = std::chrono::milliseconds(50);

XReply<xcb_query_pointer_reply_t> QueryPointer(xcb_connection_t* connection, xcb_window_t window) {
  return XReply<xcb_query_pointer_reply_t>(
      xcb_query_pointer_reply(connection, xcb_query_pointer(connection, window), nullptr));
}
}  // namespace

XdndSource::~XdndSource() {
  if (target_ && !dropped_) SendXdnd(xcb_, target_, "XdndLeave", {window_});
  xcb_.destroy_window(window_);
}

bool XdndSource::Open() {
  if (!xcb_.connect()) return false;
  window_ = xcb_.create_window("Quillmere D&D upload source window", 0, nullptr);
  SetXdndProperty(xcb_, window_, "XdndAware", XCB_ATOM_ATOM, kXdndVersion);
  SetXdndProperty(xcb_, window_, "XdndTypeList", XCB_ATOM_ATOM,
                  xcb_.intern_atom("text/uri-list", true));
  return window_ && xcb_.set_selection_owner(window_, xcb_.intern_atom("XdndSelection", true),
                                             XCB_CURRENT_TIME);
}

XdndSource::State XdndSource::Tick() {
  if (xcb_.has_error()) return State::Failed;
  if (!aimed_) FollowPointer();
  while (const auto event = xcb_.poll_for_event())
    if (const State state = Handle(*event); state != State::Dragged) return state;
  return State::Dragged;
}

xcb_window_t XdndSource::FindTarget(xcb_connection_t* connection, xcb_window_t window) {
  while (window) {
    const auto aware =
        xcb_.get_property(window, false, xcb_.intern_atom("XdndAware", true), XCB_ATOM_ANY, 0, 1);
    if (aware && aware->type != XCB_ATOM_NONE) break;
    const auto pointer = QueryPointer(connection, window);
    window = pointer ? pointer->child : 0;
  }
  return window;
}

void XdndSource::FollowPointer() {
  const auto connection = xcb_.get_connection();
  if (!connection) return;
  const auto pointer = QueryPointer(connection.get(), xcb_.get_root_window());
  if (!pointer) return;
  const xcb_window_t target = FindTarget(connection.get(), pointer->child);
  if (target != target_) {
    SendXdnd(xcb_, target_, "XdndLeave", {window_});
    target_ = target;
    unanswered_ = 0;
    accepted_ = false;
    SendXdnd(xcb_, target_, "XdndEnter",
             {window_, kXdndVersion << 24, xcb_.intern_atom("text/uri-list", true)});
    LogDebug(LOG_QMF, "[{}] send xdnd enter to target window: {}", kTag, target_);
  } else if (pointer->root_x == x_ && pointer->root_y == y_) {
    return;
  }
  x_ = pointer->root_x;
  y_ = pointer->root_y;
  SendPosition();
}

void XdndSource::SendPosition() {
  ++unanswered_;
  const auto place = static_cast<uint32_t>(x_) << 16 | static_cast<uint16_t>(y_);
  SendXdnd(xcb_, target_, "XdndPosition",
           {window_, 0, place, XCB_CURRENT_TIME, xcb_.intern_atom("XdndActionCopy", true)});
}

XdndSource::State XdndSource::Handle(const xcb_generic_event_t& event) {
  switch (XEventType(event)) {
    case XCB_SELECTION_REQUEST:
      Answer(reinterpret_cast<const xcb_selection_request_event_t&>(event));
      break;
    case XCB_SELECTION_CLEAR:
      LogWarning(LOG_QMF, "[{}] Another program drags", kTag);
      return dropped_ ? State::Taken : State::Failed;  // what was dropped may still be read
    case XCB_CLIENT_MESSAGE: {
      const auto& message = reinterpret_cast<const xcb_client_message_event_t&>(event);
      const std::string type = xcb_.get_atom_name(message.type);
      const bool yes = message.data.data32[1] & 1;
      if (type == "XdndStatus" && message.data.data32[0] == target_) {
        if (unanswered_ > 0) --unanswered_;
        accepted_ = yes;
      }
      if (type != "XdndFinished") break;
      LogInfo(LOG_QMF, "[{}] XCB_CLIENT_MESSAGE xdnd finished: {}", kTag,
              yes ? "success" : "failed");
      return yes ? State::Taken : State::Failed;
    }
  }
  return State::Dragged;
}

void XdndSource::Answer(const xcb_selection_request_event_t& request) {
  const std::string target = xcb_.get_atom_name(request.target);
  const xcb_atom_t uri_list = xcb_.intern_atom("text/uri-list", true);
  xcb_atom_t property = request.property;
  if (target == "TARGETS") {
    xcb_.change_property(XCB_PROP_MODE_REPLACE, request.requestor, property, XCB_ATOM_ATOM, 32, 1,
                         &uri_list);
  } else if (target == "text/uri-list") {
    std::string list;
    for (const std::string& path : paths_) list += (list.empty() ? "" : "\n") + FileUri(path);
    xcb_.change_property(XCB_PROP_MODE_REPLACE, request.requestor, property, uri_list, 8,
                         static_cast<uint32_t>(list.size()), list.data());
  } else {
    property = XCB_ATOM_NONE;
  }
  SendSelectionNotify(xcb_, request, property);
}

bool XdndSource::Aim() {
  FollowPointer();
  aimed_ = true;
  // Many programs first look at what is dragged, and want it at the next position only.
  using Clock = std::chrono::steady_clock;
  const auto limit = Clock::now() + kAnswerLimit;
  while (target_ && !(accepted_ && unanswered_ == 0) && Clock::now() < limit) {
    const auto event = WaitForXEvent(xcb_, Clock::now() + kRepeat);
    if (xcb_.has_error() || (event && Handle(*event) != State::Dragged)) return false;
    if (!event) SendPosition();
  }
  if (target_ && accepted_) return true;
  LogError(LOG_QMF, "[{}] {}", kTag,
           target_ ? "Target window didn't accept dnd action" : "There is no target window");
  return false;
}

void XdndSource::Drop() {
  dropped_ = true;
  LogDebug(LOG_QMF, "[{}] Send xdnd drop to target window: {}", kTag, target_);
  SendXdnd(xcb_, target_, "XdndDrop", {window_});
}
