#pragma once

#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <vector>

#include "base/base_event.h"
#include "base/base_thread.h"
#include "capture/captor_video.h"
#include "capture/monitor_info.h"
#include "capture/screen_watch.h"
#include "capture/xcb.h"

/// System V memory that the X server writes pictures into.
class SharedPicture {
 public:
  SharedPicture() = default;
  ~SharedPicture() { Release(); }
  SharedPicture(const SharedPicture&) = delete;
  SharedPicture& operator=(const SharedPicture&) = delete;

  /// Replaces the memory by another of `size` bytes and attaches it to the server.
  bool Allocate(Xcb& xcb, size_t size);
  void Release();

  uint8_t* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  uint8_t* data_ = nullptr;
  size_t size_ = 0;
};

/// Captures one monitor of an X11 desktop on a thread of its own, "CapVideoX11_" and the
/// display index.
///
/// For each frame it waits for the viewer's token, reads the picture and hands the shared
/// memory itself to the encoder, which converts out of it. While the encoder codes that
/// frame, the next one is read. While nothing changes on the screen it sends the same frame again
/// and again, slower and slower: the encoder refines what it had no bits for. Every frame follows a
/// look at the monitor, so a changed size reaches the encoder with its first frame.
class CaptorVideoX11 : public CaptorVideo, public CBaseThread {
 public:
  explicit CaptorVideoX11(CBaseObj* parent);
  ~CaptorVideoX11() override;

  void HandleEvent(const ObjEvent* event) override;
  int Init() override;
  int Start() override;
  int Stop() override;

 protected:
  void SetCursorBlendingCap() override { cursor_blending_cap_ = true; }
  bool Stopping() const override { return stop_requested(); }
  void Run() override;

 private:
  using Clock = std::chrono::steady_clock;

  bool ConnectDisplay();
  /// The connection leads to a desktop that is no longer the active user's.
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
  /// The picture of the monitor, or null.
  const uint8_t* Grab(bool with_pointer);
  void BlendCursor(uint8_t* picture);

  Xcb xcb_;
  ScreenWatch watch_{xcb_};
  uint32_t move_count_ = 0;  // the screen manager's when xcb_ connected
  SharedPicture picture_;
  std::vector<uint8_t> converted_;  // of a 30-bit screen
  int depth_ = 0;                   // 0: pixels that this class can't read
  bool red_is_high_ = false;        // in 30-bit pixels

  MonitorView monitor_;  // what buffers and configuration fit
  std::atomic<bool> reinit_pending_ = false;
  bool token_in_hand_ = false;  // the viewer has paid for a frame that it has not got yet
  bool no_image_logged_ = false;
  int32_t frame_type_ = 0;
  Clock::time_point next_tick_;
  int repeats_ = 0;  // frames since the last change
  MediaPkg frame_pkg_;
  std::atomic<bool> frame_out_ = false;  // the encoder has not answered frame_pkg_ yet
  CBaseEvent frame_event_;
};
