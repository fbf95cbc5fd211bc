#include <optional>

#include "base/logger.h"
#include "clipboard/x_events.h"
#include "clipboard/x_selection.h"
#include "desktop/x_connect.h"

namespace {

constexpr char kTag[] = "XSelection";

/// One read: a window of its own, into whose property the owner writes the value.
class Reader {
 public:
  explicit Reader(size_t limit) : limit_(limit) {}
  ~Reader() { xcb_.destroy_window(window_); }
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  bool Open(const char* selection, xcb_window_t parent);
  std::string Read(const char* target);
  /// Whether the last value was read to its end.
  bool whole() const { return whole_; }

 private:
  /// The reply to a conversion; null when there is none.
  XReply<xcb_get_property_reply_t> Convert(xcb_atom_t target);
  /// The value that the property holds, maybe only the beginning of a long one.
  XReply<xcb_get_property_reply_t> TakeProperty() {
    const auto words = static_cast<uint32_t>(limit_ / 4 + 1);
    return xcb_.get_property(window_, true, property_, XCB_ATOM_ANY, 0, words);
  }
  std::string ReceivePieces();
  /// Text of the usual kinds; nothing for other values.
  std::optional<std::string> TextOf(const xcb_get_property_reply_t& reply);

  const size_t limit_;
  bool whole_ = true;
  Xcb xcb_;
  std::optional<XTimeLimit> time_limit_;  // the server itself may hang, and a program never end
  xcb_window_t window_ = 0;
  xcb_atom_t selection_ = 0, property_ = 0, incr_ = 0, utf8_ = 0, uri_list_ = 0;
};

bool Reader::Open(const char* selection, xcb_window_t parent) {
  if (!xcb_.connect()) {
    LogError(LOG_QMF, "[{}] Failed to connect X server", kTag);
    return false;
  }
  if (const auto connection = xcb_.get_connection())
    time_limit_.emplace(xcb_get_file_descriptor(connection.get()));
  const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
  window_ = xcb_.create_window(kClipboardWindow, XCB_CW_EVENT_MASK, &events, parent);
  selection_ = xcb_.intern_atom(selection, true);
  property_ = xcb_.intern_atom(kReaderProperty, true);
  incr_ = xcb_.intern_atom("INCR", true);
  utf8_ = xcb_.intern_atom("UTF8_STRING", true);
  uri_list_ = xcb_.intern_atom("text/uri-list", true);
  return window_ != 0;
}

std::string Reader::Read(const char* target) {
  const auto reply = Convert(xcb_.intern_atom(target, true));
  if (!reply) return "";
  if (reply->type == incr_) return ReceivePieces();
  whole_ = reply->bytes_after == 0;
  return TextOf(*reply).value_or("");
}

XReply<xcb_get_property_reply_t> Reader::Convert(xcb_atom_t target) {
  const auto connection = xcb_.get_connection();
  if (!connection) return nullptr;
  xcb_convert_selection(connection.get(), window_, selection_, target, property_, XCB_CURRENT_TIME);
  const auto until = std::chrono::steady_clock::now() + kSelectionTimeout;
  while (const auto event = WaitForXEvent(xcb_, until)) {
    if (XEventType(*event) != XCB_SELECTION_NOTIFY) continue;
    const auto& answer = reinterpret_cast<const xcb_selection_notify_event_t&>(*event);
    if (answer.selection != selection_) continue;
    if (answer.property == XCB_ATOM_NONE) {
      LogDebug(LOG_QMF, "[{}] <- Conversion refused, win 0x{:x}", kTag, window_);
      return nullptr;
    }
    return TakeProperty();
  }
  LogError(LOG_QMF, "[{}] <- {}(): Timeout for events", kTag, "wait_selection");
  return nullptr;
}

std::string Reader::ReceivePieces() {
  // Taking the announcement out of the property has asked for the first piece. What is too long is
  // taken to its end, too: simple programs answer nobody else before that.
  std::string value;
  whole_ = false;
  auto until = std::chrono::steady_clock::now() + kSelectionTimeout;
  while (true) {
    const auto event = WaitForXEvent(xcb_, until);
    if (!event) {
      LogError(LOG_QMF, "[{}] <- INCR Timeout, win 0x{:x}, {} bytes", kTag, window_, value.size());
      break;
    }
    if (XEventType(*event) != XCB_PROPERTY_NOTIFY) continue;
    const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
    if (change.state != XCB_PROPERTY_NEW_VALUE || change.atom != property_) continue;
    const auto piece = TakeProperty();
    // The notification of the announcement itself may come late, when the property is gone.
    if (piece && piece->type == XCB_ATOM_NONE) continue;
    const auto text = piece ? TextOf(*piece) : std::nullopt;
    if (!text) break;
    if (text->empty()) {
      whole_ = value.size() <= limit_;
      break;
    }
    until = std::chrono::steady_clock::now() + kSelectionTimeout;
    if (value.size() <= limit_) value += *text;
    const auto connection = xcb_.get_connection();
    if (piece->bytes_after > 0 && connection)
      xcb_delete_property(connection.get(), window_, property_);
  }
  return value;
}

std::optional<std::string> Reader::TextOf(const xcb_get_property_reply_t& reply) {
  if (reply.format != 8 ||
      (reply.type != utf8_ && reply.type != XCB_ATOM_STRING && reply.type != uri_list_)) {
    LogWarning(LOG_QMF, "[{}] <- Selection target {} ({}) is neither a string nor an uri-list",
               kTag, reply.type, xcb_.get_atom_name(reply.type));
    return {};
  }
  return std::string(static_cast<const char*>(xcb_get_property_value(&reply)),
                     static_cast<size_t>(xcb_get_property_value_length(&reply)));
}

}  // namespace

std::optional<std::string> XSelection::get_data(SelectionDataType type, size_t limit,
                                                const char* selection, uint32_t window) {
  Reader reader(limit);
  if (!reader.Open(selection, window)) return "";
  if (type == SelectionDataType::FileList) {
    std::string files = reader.Read("text/uri-list");
    if (!reader.whole()) return {};
    return files;
  }
  std::string text = reader.Read("UTF8_STRING");
  return text.empty() ? reader.Read("STRING") : text;
}
