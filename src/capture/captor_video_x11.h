#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "capture/screen_captor.h"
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

/// Captures one monitor of an X11 desktop on the thread "CapVideoX11_" and the display index. The X
/// server writes each picture into memory that the encoder reads in place.
class CaptorVideoX11 : public ScreenCaptor {
 public:
  explicit CaptorVideoX11(CBaseObj* parent) : ScreenCaptor(parent, "CapVideoX11_") {}
  ~CaptorVideoX11() override;

 private:
  bool OpenDisplay() override;
  bool DisplayOpen() const override { return !xcb_.has_error(); }
  void CloseDisplay() override;
  const uint8_t* Grab(const MonitorView& monitor, bool with_pointer) override;
  bool Changed(const MonitorView& monitor, bool with_pointer) override {
    return watch_.Changed(monitor, with_pointer);
  }
  void MissedChange() override { watch_.MissedChange(); }
  void WaitForChange(std::chrono::milliseconds time) override { watch_.Wait(time); }

  /// Null on failure.
  uint8_t* ReadPicture(const MonitorView& monitor);
  void BlendCursor(uint8_t* picture, const MonitorView& monitor);

  Xcb xcb_;
  ScreenWatch watch_{xcb_};
  SharedPicture picture_;
  std::vector<uint8_t> converted_;  // of a 30-bit screen
  int depth_ = 0;                   // 0: pixels that this class can't read
  bool red_is_high_ = false;        // in 30-bit pixels
};
