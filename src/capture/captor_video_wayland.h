#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "capture/screen_captor.h"
#include "screencast/shared_memory.h"

/// Captures one monitor of a Wayland desktop on the thread "CapVideoWL_" and the display index.
///
/// It copies what the screencast program (PortalManager) writes into shared memory. That program
/// is the desktop user's: nothing in there is believed, and it may end, shrink or replace its
/// objects at any time.
class CaptorVideoWayland : public ScreenCaptor {
 public:
  explicit CaptorVideoWayland(CBaseObj* parent) : ScreenCaptor(parent, "CapVideoWL_") {}
  ~CaptorVideoWayland() override { Stop(); }

 private:
  bool OpenDisplay() override;
  bool DisplayOpen() const override { return owner_.has_value(); }
  void CloseDisplay() override;
  /// The pointer is in the picture already, if the program was told so.
  const uint8_t* Grab(const MonitorView& monitor, bool with_pointer) override;

  bool OpenFrames(const MonitorView& monitor);
  bool ReadFrame(const MonitorView& monitor);
  /// Tells the viewer of a new shape of the pointer.
  void UpdateCursor(const MonitorView& monitor);

  std::optional<uid_t> owner_;  // of the desktop
  std::unique_ptr<SharedMemory> frames_;
  MonitorView frames_of_;  // the monitor that they show
  std::vector<uint8_t> picture_;

  std::unique_ptr<SharedMemory> cursor_;
  uint64_t cursor_serial_ = 0;
  Clock::time_point cursor_retry_;
};
