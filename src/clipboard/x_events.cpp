#include "clipboard/x_events.h"

#include <poll.h>

#include <algorithm>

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
