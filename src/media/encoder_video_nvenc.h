#pragma once

#include <ffnvcodec/dynlink_cuda.h>
#include <ffnvcodec/nvEncodeAPI.h>

#include <array>
#include <cstdint>
#include <vector>

#include "base/shared_library.h"
#include "media/encoder_video.h"

/// H.264 on a GPU of NVIDIA, with the driver's own libraries.
///
/// The driver's session stays open from one configuration to the next. Each call gives the picture
/// that went in: a viewer that waits for one before it pays for the next would else wait for ever.
class CEncoderVideoNVENC : public CEncoderVideo {
 public:
  explicit CEncoderVideoNVENC(CBaseObj* parent = nullptr)
      : CEncoderVideo(parent, "EncNVENC_", true) {}
  ~CEncoderVideoNVENC() override;

 private:
  bool Load() override;
  bool Apply(const VideoConfig& config) override;
  void Release() override;
  uint8_t* const* Planes() override { return memory_.empty() ? nullptr : planes_.data(); }
  int Encode() override;

  /// The first device that can encode gets a context.
  bool MakeContext();
  bool OpenSession();
  bool Configure(const VideoConfig& config);
  bool GetPreset(NV_ENC_INITIALIZE_PARAMS* parameters, NV_ENC_CONFIG* encoding);
  bool UploadFrame();
  bool SendCodedData();
  bool Check(NVENCSTATUS status, const char* what) const;
  bool Fail(const char* what) const;

  SharedLibrary cuda_;
  SharedLibrary encode_;
  CUcontext context_ = nullptr;
  tcuCtxDestroy_v2* destroy_context_ = nullptr;
  NV_ENCODE_API_FUNCTION_LIST api_{};
  void* session_ = nullptr;
  bool initialized_ = false;  // the session has had a configuration

  uint32_t width_ = 0, height_ = 0;
  NV_ENC_INPUT_PTR input_ = nullptr;
  NV_ENC_OUTPUT_PTR output_ = nullptr;
  uint32_t frame_count_ = 0;  // of this configuration
  std::vector<uint8_t> memory_;
  std::array<uint8_t*, 3> planes_{};  // in memory_
};
