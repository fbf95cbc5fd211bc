#include "clipboard/x_selection.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <future>
#include <list>
#include <map>
#include <thread>
#include <utility>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/unique_fd.h"
#include "clipboard/file_uri.h"
#include "clipboard/x_events.h"

namespace {

constexpr char kTag[] = "XSelection";

/// The server's times are 32 bits wide and start again.
bool IsEarlier(xcb_timestamp_t a, xcb_timestamp_t b) { return static_cast<int32_t>(a - b) < 0; }

}  // namespace

/// What is offered, by the names of the targets that programs ask for.
struct XSelection::Offer {
  struct Value {
    std::string type;
    std::shared_ptr<const std::string> bytes;
  };
  std::vector<std::string> listed;
  std::map<std::string, Value> values;
};

/// One publication, from its beginning to its end.
class XSelection::Owner {
 public:
  explicit Owner(Offer offer) : offer_(std::move(offer)), wake_(eventfd(0, EFD_CLOEXEC)) {
    std::packaged_task<void()> body([this] { Run(); });
    ended_ = body.get_future();
    thread_ = std::thread(std::move(body));
  }
  ~Owner() {
    eventfd_write(wake_.get(), 1);
    // Transfers that run may end. Then a server that hangs is all that can keep the thread.
    if (ended_.wait_for(2 * kSelectionTimeout) != std::future_status::ready) xcb_.disconnect();
    thread_.join();
  }

  /// Until it has the selection, or can't get it.
  void WaitForSelection() { settled_.get_future().wait_for(kSelectionTimeout); }

 private:
  /// A value that goes in pieces: the requestor deletes the property when it has read one.
  struct IncrTrack {
    xcb_window_t requestor;
    xcb_atom_t property;
    xcb_atom_t type;
    std::shared_ptr<const std::string> bytes;
    size_t offset = 0;
  };

  void Run();
  bool Acquire();
  xcb_timestamp_t GetServerTime();
  void Serve();
  /// False when the requestor has had the selection deleted.
  bool Answer(xcb_selection_request_event_t request);
  /// The property of the answer, none to refuse.
  xcb_atom_t Convert(const xcb_selection_request_event_t& request);
  xcb_atom_t Send(const xcb_selection_request_event_t& request, const Offer::Value& value);
  /// Writes the next piece; an empty one ends the transfer.
  void Continue(const xcb_property_notify_event_t& deletion);
  size_t ChunkSize() const { return size_t{xcb_.get_maximum_request_length()} * 4 / 2; }
  xcb_atom_t Atom(const char* name) { return xcb_.intern_atom(name, true); }

  const Offer offer_;
  const UniqueFd wake_;
  Xcb xcb_;
  xcb_window_t window_ = 0;
  xcb_atom_t selection_ = 0;
  xcb_timestamp_t since_ = 0;
  std::list<IncrTrack> transfers_;
  std::promise<void> settled_;
  std::future<void> ended_;
  std::thread thread_;
};

void XSelection::Owner::Run() {
  SetThreadName("XSelection");
  const bool owning = Acquire();
  settled_.set_value();
  if (owning) {
    LogDebug(LOG_QMF, "[{}] => Owning selection", kTag);
    Serve();
    LogDebug(LOG_QMF, "[{}] => Owner thread end", kTag);
  }
  xcb_.destroy_window(window_);  // the server then takes the selection back, if it is still ours
  // Who has asked just before that may wait for ever.
  while (const auto event = xcb_.poll_for_event())
    if (XEventType(*event) == XCB_SELECTION_REQUEST)
      SendSelectionNotify(xcb_, reinterpret_cast<const xcb_selection_request_event_t&>(*event),
                          XCB_ATOM_NONE);
  xcb_.disconnect();
}

bool XSelection::Owner::Acquire() {
  if (!xcb_.connect()) {
    LogError(LOG_QMF, "[{}] Failed to connect X server", kTag);
    return false;
  }
  const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
  window_ = xcb_.create_window(kClipboardWindow, XCB_CW_EVENT_MASK, &events);
  if (window_ == 0) {
    LogError(LOG_QMF, "[{}] Failed to create dummy window for sending clipboard", kTag);
    return false;
  }
  selection_ = Atom("CLIPBOARD");
  since_ = GetServerTime();
  xcb_.set_selection_owner(window_, selection_, since_);
  if (xcb_.get_selection_owner(selection_) == window_) return true;
  LogError(LOG_QMF, "[{}] => Failed to become selection owner", kTag);
  return false;
}

xcb_timestamp_t XSelection::Owner::GetServerTime() {
  // Only events tell the time, so make one.
  xcb_.change_property(XCB_PROP_MODE_REPLACE, window_, XCB_ATOM_WM_ICON_NAME, XCB_ATOM_STRING, 8, 9,
                       "some icon");
  const auto until = std::chrono::steady_clock::now() + kSelectionTimeout;
  while (const auto event = WaitForXEvent(xcb_, until, wake_.get())) {
    if (XEventType(*event) == XCB_PROPERTY_NOTIFY)
      return reinterpret_cast<const xcb_property_notify_event_t&>(*event).time;
  }
  LogError(LOG_QMF, "[{}] Timeout fetching server timestamp", kTag);
  return XCB_CURRENT_TIME;
}

void XSelection::Owner::Serve() {
  // Once the selection is lost or withdrawn, transfers that run have a moment to end.
  auto until = XDeadline::max();
  const auto leave = [&] {
    if (until == XDeadline::max()) until = std::chrono::steady_clock::now() + kSelectionTimeout;
  };
  while (until == XDeadline::max() || !transfers_.empty()) {
    const int wake = until == XDeadline::max() ? wake_.get() : -1;
    const auto event = WaitForXEvent(xcb_, until, wake);
    if (!event) {
      if (until != XDeadline::max() || xcb_.has_error()) return;
      leave();
      continue;
    }
    switch (XEventType(*event)) {
      case XCB_SELECTION_CLEAR:
        if (reinterpret_cast<const xcb_selection_clear_event_t&>(*event).selection == selection_)
          leave();
        break;
      case XCB_SELECTION_REQUEST: {
        const auto& request = reinterpret_cast<const xcb_selection_request_event_t&>(*event);
        if (request.selection == selection_ && !Answer(request)) return;
        break;
      }
      case XCB_PROPERTY_NOTIFY: {
        const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
        if (change.state == XCB_PROPERTY_DELETE) Continue(change);
        break;
      }
    }
  }
}

bool XSelection::Owner::Answer(xcb_selection_request_event_t request) {
  LogDebug(LOG_QMF, "[{}] => Got selection request, win 0x{:x}, target {}", kTag, request.requestor,
           xcb_.get_atom_name(request.target));
  if (request.property == XCB_ATOM_NONE) request.property = request.target;  // an old program
  const bool remove = request.target == Atom("DELETE");
  SendSelectionNotify(xcb_, request, Convert(request));
  return !remove;
}

xcb_atom_t XSelection::Owner::Convert(const xcb_selection_request_event_t& request) {
  const bool too_old = request.time != XCB_CURRENT_TIME && since_ != XCB_CURRENT_TIME &&
                       IsEarlier(request.time, since_);
  if (too_old || request.property == Atom(kReaderProperty)) return XCB_ATOM_NONE;

  const std::string target = xcb_.get_atom_name(request.target);
  const auto put = [&](xcb_atom_t type, uint8_t format, uint32_t count, const void* data) {
    xcb_.change_property(XCB_PROP_MODE_REPLACE, request.requestor, request.property, type, format,
                         count, data);
    return request.property;
  };
  if (target == "TIMESTAMP") return put(XCB_ATOM_INTEGER, 32, 1, &since_);
  if (target == "DELETE") return put(Atom("NULL"), 8, 0, "");
  if (target == "TARGETS") {
    std::vector<xcb_atom_t> atoms;
    for (const std::string& name : offer_.listed) atoms.push_back(Atom(name.c_str()));
    return put(XCB_ATOM_ATOM, 32, static_cast<uint32_t>(atoms.size()), atoms.data());
  }
  const auto value = offer_.values.find(target);
  if (value == offer_.values.end()) return XCB_ATOM_NONE;
  return Send(request, value->second);
}

xcb_atom_t XSelection::Owner::Send(const xcb_selection_request_event_t& request,
                                   const Offer::Value& value) {
  const xcb_atom_t type = Atom(value.type.c_str());
  const auto size = static_cast<uint32_t>(value.bytes->size());
  if (size <= ChunkSize()) {
    xcb_.change_property(XCB_PROP_MODE_REPLACE, request.requestor, request.property, type, 8, size,
                         value.bytes->data());
    return request.property;
  }
  LogDebug(LOG_QMF, "[{}] => INCR large data transfer, win 0x{:x}, {} bytes", kTag,
           request.requestor, size);
  std::erase_if(transfers_, [&](const IncrTrack& track) {
    return track.requestor == request.requestor && track.property == request.property;
  });
  transfers_.push_back({request.requestor, request.property, type, value.bytes});
  xcb_.set_event_mask(request.requestor, XCB_EVENT_MASK_PROPERTY_CHANGE);
  xcb_.change_property(XCB_PROP_MODE_REPLACE, request.requestor, request.property, Atom("INCR"), 32,
                       1, &size);
  return request.property;
}

void XSelection::Owner::Continue(const xcb_property_notify_event_t& deletion) {
  const auto track =
      std::find_if(transfers_.begin(), transfers_.end(), [&](const IncrTrack& candidate) {
        return candidate.requestor == deletion.window && candidate.property == deletion.atom;
      });
  if (track == transfers_.end()) return;
  const size_t size = std::min(track->bytes->size() - track->offset, ChunkSize());
  const bool written =
      xcb_.change_property(XCB_PROP_MODE_REPLACE, track->requestor, track->property, track->type, 8,
                           static_cast<uint32_t>(size), track->bytes->data() + track->offset);
  track->offset += size;
  if (size == 0 || !written) transfers_.erase(track);
}

XSelection::XSelection() = default;
XSelection::~XSelection() = default;

void XSelection::set_data(std::string text) {
  const auto bytes = std::make_shared<const std::string>(std::move(text));
  Publish({.listed = {"DELETE", "INCR", "TARGETS", "UTF8_STRING", "STRING"},
           .values = {{"UTF8_STRING", {"UTF8_STRING", bytes}},
                      {"STRING", {"STRING", bytes}},
                      {"TEXT", {"STRING", bytes}}}});
}

void XSelection::set_files(const std::vector<std::string>& paths) {
  std::string list;
  for (const std::string& path : paths) list += (list.empty() ? "" : "\n") + FileUri(path);
  constexpr char kList[] = "text/uri-list", kFileManagers[] = "x-special/gnome-copied-files";
  const auto share = [](std::string text) {
    return std::make_shared<const std::string>(std::move(text));
  };
  Publish({.listed = {kFileManagers, kList},
           .values = {{kFileManagers, {kFileManagers, share("copy\n" + list)}},
                      {kList, {kList, share(list)}}}});
}

void XSelection::Publish(Offer offer) {
  std::lock_guard lock(mutex_);
  std::unique_ptr<Owner> next;
  if (!offer.values.begin()->second.bytes->empty()) {
    next = std::make_unique<Owner>(std::move(offer));
    next->WaitForSelection();
  }
  // Only now the former owner goes: a clipboard manager that finds none brings back an older text.
  owner_ = std::move(next);
}

void XSelection::stop() {
  std::lock_guard lock(mutex_);
  owner_.reset();
}
