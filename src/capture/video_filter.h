#pragma once

#include <cstdint>
#include <vector>

#include "capture/mm_obj.h"

/// Turns captured pictures into the planes that an encoder codes.
///
/// Each encoder has one and calls it on its own thread, for events and frames alike, so a
/// filter needs no lock.
class CVideoFilter : public CMMObj {
 public:
  explicit CVideoFilter(CBaseObj* parent) : CMMObj(parent) {}

  /// Takes E_VIDEO_RECONFIG; ignores every other event.
  void HandleEvent(const ObjEvent* event) override;
  void EventToSink(MediaPkg* package) override { CMMObj::EventToSink(package); }
  void EventToSource() override { CMMObj::EventToSource(); }

  /// Converts a picture into the planes Y, U, V, which have the configured destination size
  /// without padding, and answers E_MEDIA_CONSUMED. Returns 0; or 1 when it could not, and
  /// then has not answered: the encoder must, or its captor waits for ever.
  virtual int FilterDo(uint8_t bits_per_pixel, const uint8_t* picture,
                       uint8_t* const planes[3]) = 0;
  virtual int FilterPrivInit() = 0;
  virtual int FilterReset() = 0;

  void set_index(int index) { index_ = index; }

 protected:
  VideoConfig config_;  // the last one applied
  int index_ = 0;       // of the chain, for the log
};

/// The filter for 32-bit pictures: scales and converts to I420 or I444 with libyuv.
class CVideoFilterLibyuv : public CVideoFilter {
 public:
  using CVideoFilter::CVideoFilter;

  int FilterDo(uint8_t bits_per_pixel, const uint8_t* picture, uint8_t* const planes[3]) override;
  int FilterPrivInit() override;
  int FilterReset() override { return 0; }

 private:
  std::vector<uint8_t> scaled_buffer_;
};
