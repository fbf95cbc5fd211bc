#include "clipboard/x_events.h"

#include <poll.h>

#include <algorithm>
#include <cstring>

XReply<xcb_generic_event_t> WaitForXEvent(Xcb& xcb, XDeadline until, int wake) {
  using namespace std::chrono;
  while (true) {
    if (auto event = xcb.poll_for_event()) return event;
    const auto connection = xcb.get_connection();
    if (!connection) return nullptr;
    xcb_flush(connection.get());

    int timeout = -1;
    if (until != XDeadline::max()) {
      const auto left = ceil<milliseconds>(until - steady_clock::now()).count();
      if (left <= 0) return nullptr;
      timeout = static_cast<int>(std::min<int64_t>(left, 1000));
    }
    pollfd sources[] = {{xcb_get_file_descriptor(connection.get()), POLLIN, 0}, {wake, POLLIN, 0}};
    poll(sources, 2, timeout);
    if (sources[1].revents) return nullptr;
  }
}

void SendSelectionNotify(Xcb& xcb, const xcb_selection_request_event_t& request,
                         xcb_atom_t property) {
  const xcb_selection_notify_event_t answer = {.response_type = XCB_SELECTION_NOTIFY,
                                               .time = request.time,
                                               .requestor = request.requestor,
                                               .selection = request.selection,
                                               .target = request.target,
                                               .property = property};
  char event[32] = {};  // the size of every event
  memcpy(event, &answer, sizeof(answer));
  xcb.send_event(false, request.requestor, 0, event);
}
