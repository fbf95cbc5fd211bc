#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/unique_fd.h"
#include "media/encoder_video.h"
#include "media/h264_headers.h"
#include "media/va_library.h"

/// H.264 on a GPU of Intel or AMD.
///
/// Load opens the driver; each configuration has surfaces, a context and the buffers that begin a
/// stream. A picture goes into the input surface, is encoded with the one before it as reference,
/// and its data is read at once: one picture at a time.
class CEncoderVideoVAAPI : public CEncoderVideo {
 public:
  explicit CEncoderVideoVAAPI(CBaseObj* parent = nullptr)
      : CEncoderVideo(parent, "EncVAAPI_", true) {}
  ~CEncoderVideoVAAPI() override;

 private:
  /// What the driver keeps for us. Empty when it could not.
  class Buffer {
   public:
    Buffer() = default;
    Buffer(const CEncoderVideoVAAPI& owner, VABufferType type, size_t size, const void* data);
    ~Buffer();
    Buffer(Buffer&& other) noexcept
        : owner_(other.owner_), id_(std::exchange(other.id_, VA_INVALID_ID)) {}
    Buffer& operator=(Buffer&& other) noexcept {
      std::swap(owner_, other.owner_);
      std::swap(id_, other.id_);
      return *this;
    }
    VABufferID id() const { return id_; }

   private:
    const CEncoderVideoVAAPI* owner_ = nullptr;
    VABufferID id_ = VA_INVALID_ID;
  };
  using Buffers = std::vector<Buffer>;

  bool Load() override;
  bool Apply(const VideoConfig& config) override;
  void Release() override;
  uint8_t* const* Planes() override { return memory_.empty() ? nullptr : planes_.data(); }
  int Encode() override;

  bool OpenDisplay();
  bool FindImageFormat();
  bool FindEntrypoint();
  bool ConfigureEncoder();
  /// The value of an attribute that the encoder needs; false, with a line in the log, without it.
  bool GetAttribute(VAConfigAttribType type, uint32_t* value);

  bool CreateSurfaces();
  /// All that an IDR picture begins with.
  bool MakeSequence(const VideoConfig& config);
  void AddRateControl(const VideoConfig& config);
  template <typename Parameter>
  void AddMisc(VAEncMiscParameterType type, const Parameter& parameter);
  void AddPackedHeader(Buffers* buffers, uint32_t type, const H264BitWriter& header) const;

  bool UploadFrame();
  bool SubmitPicture();
  Buffers MakePicture(bool idr);
  bool SendCodedData();

  /// Whether a call succeeded; a failure is logged.
  bool Check(VAStatus status, const char* what) const;

  UniqueFd render_node_;
  VaLibrary va_;
  VADisplay display_ = nullptr;
  VAImageFormat nv12_{};
  VAEntrypoint entrypoint_ = VAEntrypointEncSliceLP;
  VAConfigID config_id_ = VA_INVALID_ID;
  uint32_t rate_control_ = 0;    // VA_RC_CBR, VA_RC_VBR or VA_RC_CQP
  uint32_t packed_headers_ = 0;  // that the driver takes from us, VA_ENC_PACKED_HEADER_SEQUENCE ...
  uint32_t quality_level_ = 0;   // 0: the driver has none

  uint32_t width_ = 0, height_ = 0;
  uint32_t width_in_mbs_ = 0, height_in_mbs_ = 0;
  int32_t qp_ = 0;
  VASurfaceID input_surface_ = VA_INVALID_ID;
  std::array<VASurfaceID, 4> ref_surfaces_;  // reconstructed pictures; valid with input_surface_
  VAContextID context_ = VA_INVALID_ID;
  bool derive_image_ = true;  // the input surface can be written to directly
  Buffers sequence_;
  Buffer coded_;
  uint16_t frame_count_ = 0;  // since the IDR picture
  std::vector<uint8_t> memory_;
  std::array<uint8_t*, 3> planes_{};  // in memory_
};
