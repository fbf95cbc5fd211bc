#include "capture/screen_watch.h"

#include <poll.h>

#include <utility>

#include "base/logger.h"

namespace {

constexpr char kTag[] = "ScreenWatch";

bool Overlap(const xcb_rectangle_t& area, const MonitorView& monitor) {
  return area.x < monitor.x + static_cast<int>(monitor.width) && area.x + area.width > monitor.x &&
         area.y < monitor.y + static_cast<int>(monitor.height) && area.y + area.height > monitor.y;
}

}  // namespace

void ScreenWatch::Start() {
  changed_ = true;
  damage_ = 0;
  pointer_event_ = 0;
  const auto connection = xcb_.get_connection();
  XExtension info;
  if (!connection || !xcb_.query_damage_version(&info)) {
    LogWarning(LOG_QMF, "[{}] Missing Damage extension", kTag);
    return;
  }
  const xcb_window_t root = xcb_.get_root_window();
  damage_event_ = info.first_event;
  damage_ = xcb_generate_id(connection.get());
  // One event for each growth of the changed area, not one for each drawing.
  xcb_damage_create(connection.get(), damage_, root, XCB_DAMAGE_REPORT_LEVEL_BOUNDING_BOX);
  if (xcb_.query_xfixes_version(&info)) {
    pointer_event_ = static_cast<uint8_t>(info.first_event + XCB_XFIXES_CURSOR_NOTIFY);
    xcb_xfixes_select_cursor_input(connection.get(), root,
                                   XCB_XFIXES_CURSOR_NOTIFY_MASK_DISPLAY_CURSOR);
  }
  xcb_.flush();
}

void ScreenWatch::BeginPicture(const MonitorView& monitor, bool with_pointer) {
  const auto connection = xcb_.get_connection();
  if (!connection) return;
  TakeEvents();  // the pointer's come anyway
  if (damage_ == 0) return;
  // What is drawn from here on is told anew; what was drawn before is in the picture.
  xcb_damage_subtract(connection.get(), damage_, XCB_NONE, XCB_NONE);
  monitor_ = monitor;
  with_pointer_ = with_pointer;
  told_ = std::exchange(changed_, false);
}

void ScreenWatch::MissedChange() {
  TakeEvents();
  if (told_ || changed_ || damage_ == 0) return;  // it came while the picture was read
  LogInfo(LOG_QMF, "[{}] The display doesn't tell of all changes", kTag);
  damage_ = 0;
}

bool ScreenWatch::Changed(const MonitorView& monitor, bool with_pointer) {
  if (damage_ == 0 || changed_ || monitor != monitor_ || with_pointer != with_pointer_) return true;
  TakeEvents();
  int x = pointer_x_, y = pointer_y_;
  if (with_pointer && !changed_ && xcb_.get_pointer(&x, &y))
    changed_ = x != pointer_x_ || y != pointer_y_;
  return changed_;
}

void ScreenWatch::TakeEvents() {
  while (const auto event = xcb_.poll_for_event()) {
    const uint8_t type = event->response_type & 0x7F;
    if (type == damage_event_)
      changed_ |=
          Overlap(reinterpret_cast<xcb_damage_notify_event_t*>(event.get())->area, monitor_);
    else if (type != 0 && type == pointer_event_)
      changed_ |= with_pointer_;
  }
}

void ScreenWatch::SetPointer(int x, int y) {
  told_ |= x != pointer_x_ || y != pointer_y_;
  pointer_x_ = x;
  pointer_y_ = y;
}

void ScreenWatch::Wait(std::chrono::milliseconds time) {
  const auto connection = xcb_.get_connection();
  pollfd events = {.fd = connection ? xcb_get_file_descriptor(connection.get()) : -1,
                   .events = POLLIN};
  poll(&events, 1, static_cast<int>(time.count()));
}
