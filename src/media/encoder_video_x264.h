/*
 * Encodes pictures in software through five functions looked up in a library at run time. Load
 * finds them, Apply makes the handle and takes its planes, Encode has the picture in them encoded
 * and sends the data on, and Release frees the handle.
 */
#pragma once

#include <cstdint>

#include "base/shared_library.h"
#include "media/encoder_video.h"
#include "x264wrapper/x264_wrapper.h"

/// H.264 in software, with libQMx264Wrapper.so, which is loaded by Init.
class CEncoderVideoQMx264 : public CEncoderVideo {
 public:
  explicit CEncoderVideoQMx264(CBaseObj* parent = nullptr) : CEncoderVideo(parent, "EncQMx264_") {}
  ~CEncoderVideoQMx264() override;

 private:
  bool Load() override;
  bool Apply(const VideoConfig& config) override;
  void Release() override;
  uint8_t* const* Planes() override { return planes_; }
  bool KeepsPlanes() const override { return true; }
  int Encode() override;

  SharedLibrary library_;
  decltype(&QMx264Init) init_ = nullptr;
  decltype(&QMx264Alloc) alloc_ = nullptr;
  decltype(&QMx264Free) free_ = nullptr;
  decltype(&QMx264GetPlaneAddr) get_plane_addr_ = nullptr;
  decltype(&QMx264EncodeFrame) encode_frame_ = nullptr;

  tQMx264Handle* handle_ = nullptr;
  uint8_t* const* planes_ = nullptr;  // of handle_
  // One and a half times the processor count, such as 12 for 8.
  unsigned frame_delay_limit_ = 0;
};
