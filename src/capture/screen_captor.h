#pragma once

#include <atomic>
#include <chrono>
#include <string>
#include <vector>

#include "base/base_event.h"
#include "base/base_thread.h"
#include "capture/captor_video.h"
#include "capture/monitor_info.h"

/// What captors of any desktop share: the thread that captures one monitor.
///
/// For each frame it waits for the viewer's token, reads the picture and hands the memory itself
/// to the encoder, which converts out of it. While the encoder codes that frame, the next one is
/// read. While nothing changes on the screen it sends the same frame again and again, slower and
/// slower: the encoder refines what it had no bits for. Every frame follows a look at the
/// monitor, so a changed size reaches the encoder with its first frame.
class ScreenCaptor : public CaptorVideo, public CBaseThread {
 public:
  /// `thread_name` gets the display index appended. Derived destructors call Stop.
  ScreenCaptor(CBaseObj* parent, std::string thread_name);

  void HandleEvent(const ObjEvent* event) override;
  int Init() override;
  int Start() override;
  int Stop() override;

 protected:
  using Clock = std::chrono::steady_clock;
  static constexpr int kBytesPerPixel = 4;

  // The source of the pictures; all on the thread.
  /// Goes to the active user's display; false when there is none.
  virtual bool OpenDisplay() = 0;
  /// Whether it is still there.
  virtual bool DisplayOpen() const = 0;
  virtual void CloseDisplay() = 0;
  /// The monitor's picture, 32-bit pixels without gaps, which stays until the next call. Null when
  /// there is none yet.
  virtual const uint8_t* Grab(const MonitorView& monitor, bool with_pointer) = 0;
  /// Whether Grab would give anything new, as far as the display tells.
  virtual bool Changed(const MonitorView&, bool /*with_pointer*/) { return true; }
  /// It did, though Changed had said no.
  virtual void MissedChange() {}
  /// Waits until that may be so, or for that long.
  virtual void WaitForChange(std::chrono::milliseconds) {}

  void SetCursorBlendingCap() override { cursor_blending_cap_ = true; }
  bool Stopping() const override { return stop_requested(); }

 private:
  void Run() override;
  /// The display is no longer the active user's.
  bool DisplayLeft() const;
  /// Waits while the display is away; false when there is nothing to capture yet.
  bool DisplayReady();
  bool GetMonitor(MonitorView* monitor);
  void TakeMonitor(const MonitorView& monitor);
  void PublishConfig();
  /// Until the viewer's frame rate allows a frame and there is a reason for one.
  void WaitForTick();
  void Sleep(std::chrono::milliseconds time);
  /// False when the capture must end.
  bool CaptureFrame();

  const std::string thread_name_;
  uint32_t move_count_ = 0;  // the screen manager's when the display was opened
  MonitorView monitor_;      // what buffers and configuration fit
  std::atomic<bool> reinit_pending_ = false;
  bool no_image_logged_ = false;
  int32_t frame_type_ = 0;
  Clock::time_point next_tick_;
  int repeats_ = 0;             // frames since the last change
  std::vector<uint8_t> still_;  // the picture that they repeat
  MediaPkg frame_pkg_;
  std::atomic<bool> frame_out_ = false;  // the encoder has not answered frame_pkg_ yet
  CBaseEvent frame_event_;
};
