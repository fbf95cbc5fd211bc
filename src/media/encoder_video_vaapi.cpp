#include "media/encoder_video_vaapi.h"

#include <fcntl.h>
#include <libyuv.h>

#include <algorithm>
#include <cstring>

#include "base/logger.h"
#include "envdata/env_data.h"
#include "media/drm_nodes.h"

namespace {

constexpr char kTag[] = "VideoEnc";
constexpr VAProfile kProfile = VAProfileH264High;
constexpr uint32_t kMacroblock = 16;
constexpr uint32_t kCodedBytes = 3 * kMacroblock * kMacroblock;  // of a macroblock, at most
constexpr uint32_t kQualityLevel = 4;
constexpr uint8_t kLevel = 40;
constexpr uint32_t kFramesPerSecond = 30;
constexpr uint32_t kEndless = 100000;  // no IDR picture but the first
constexpr uint32_t kCounterBits = 8;   // as in the headers
constexpr int8_t kDeblockingOffset = 2;
constexpr int kFailed = -1;

VAPictureH264 NoPicture() {
  return {.picture_id = VA_INVALID_SURFACE, .flags = VA_PICTURE_H264_INVALID};
}

VAPictureH264 Picture(VASurfaceID surface, uint16_t number) {
  return {.picture_id = surface,
          .frame_idx = number,
          .flags = VA_PICTURE_H264_SHORT_TERM_REFERENCE,
          .TopFieldOrderCnt = number,
          .BottomFieldOrderCnt = number};
}

}  // namespace

CEncoderVideoVAAPI::~CEncoderVideoVAAPI() {
  CEncoderVideo::Stop();
  Release();
  if (config_id_ != VA_INVALID_ID) va_.vaDestroyConfig(display_, config_id_);
  if (display_) va_.vaTerminate(display_);
}

bool CEncoderVideoVAAPI::Check(VAStatus status, const char* what) const {
  if (status == VA_STATUS_SUCCESS) return true;
  LogError(LOG_OBJ, "[{}] [{}, {}] VA {} failed, error msg: {}", kTag, session_index(),
           encoder_index_, what, va_.vaErrorStr(status));
  return false;
}

CEncoderVideoVAAPI::Buffer::Buffer(const CEncoderVideoVAAPI& owner, VABufferType type, size_t size,
                                   const void* data)
    : owner_(&owner) {
  if (!owner.Check(
          owner.va_.vaCreateBuffer(owner.display_, owner.context_, type,
                                   static_cast<unsigned>(size), 1, const_cast<void*>(data), &id_),
          "create buffer"))
    id_ = VA_INVALID_ID;
}

CEncoderVideoVAAPI::Buffer::~Buffer() {
  if (id_ != VA_INVALID_ID) owner_->va_.vaDestroyBuffer(owner_->display_, id_);
}

bool CEncoderVideoVAAPI::Load() {
  return OpenDisplay() && FindImageFormat() && FindEntrypoint() && ConfigureEncoder();
}

bool CEncoderVideoVAAPI::OpenDisplay() {
  const std::string node = DrmNodes::Instance().SelectRenderNode();
  if (node.empty()) {
    LogError(LOG_OBJ, "[{}] [{}, {}] VAAPI failed to find any valid DRM render node", kTag,
             session_index(), encoder_index_);
    return false;
  }
  render_node_.reset(open(node.c_str(), O_RDWR | O_CLOEXEC));
  if (!render_node_) {
    LogError(LOG_OBJ, "[{}] [{}, {}] Open DRM path error, path: {}", kTag, session_index(),
             encoder_index_, node);
    return false;
  }
  if (!va_.Load()) return false;
  display_ = va_.vaGetDisplayDRM(render_node_.get());
  if (!display_) {
    LogError(LOG_OBJ, "[{}] [{}, {}] VA get display failed", kTag, session_index(), encoder_index_);
    return false;
  }
  va_.vaSetErrorCallback(
      display_,
      [](void*, const char* text) {
        LogError(LOG_OBJ, "[{}] VA error callback msg: {}", kTag, text);
      },
      nullptr);
  va_.vaSetInfoCallback(
      display_,
      [](void*, const char* text) {
        LogInfo(LOG_OBJ, "[{}] VA info callback msg: {}", kTag, text);
      },
      nullptr);
  int major = 0, minor = 0;
  if (!Check(va_.vaInitialize(display_, &major, &minor), "initialize")) return false;
  const char* vendor = va_.vaQueryVendorString(display_);
  env_data_->set_gpu_name(vendor ? vendor : "");
  LogInfo(LOG_OBJ, "[{}] [{}, {}] VA driver version: {}.{}, vendor: {}", kTag, session_index(),
          encoder_index_, major, minor, vendor ? vendor : "");
  return true;
}

bool CEncoderVideoVAAPI::FindImageFormat() {
  int count = va_.vaMaxNumImageFormats(display_);
  std::vector<VAImageFormat> formats(static_cast<size_t>(std::max(count, 0)));
  if (!Check(va_.vaQueryImageFormats(display_, formats.data(), &count), "query image formats"))
    return false;
  for (const VAImageFormat& format : formats)
    if (format.fourcc == VA_FOURCC_NV12) {
      nv12_ = format;
      return true;
    }
  LogError(LOG_OBJ, "[{}] [{}, {}] VA driver doesn't support NV12 image format", kTag,
           session_index(), encoder_index_);
  return false;
}

bool CEncoderVideoVAAPI::FindEntrypoint() {
  int count = va_.vaMaxNumEntrypoints(display_);
  std::vector<VAEntrypoint> entrypoints(static_cast<size_t>(std::max(count, 0)));
  if (va_.vaQueryConfigEntrypoints(display_, kProfile, entrypoints.data(), &count) ==
      VA_STATUS_SUCCESS)
    for (const VAEntrypoint wanted : {VAEntrypointEncSliceLP, VAEntrypointEncSlice})
      if (std::find(entrypoints.begin(), entrypoints.end(), wanted) != entrypoints.end()) {
        entrypoint_ = wanted;
        return true;
      }
  LogError(LOG_OBJ, "[{}] [{}, {}] VA doesn't support EncSliceLP or EncSlice for H264 high profile",
           kTag, session_index(), encoder_index_);
  return false;
}

bool CEncoderVideoVAAPI::GetAttribute(VAConfigAttribType type, uint32_t* value) {
  VAConfigAttrib attribute{.type = type, .value = 0};
  if (!Check(va_.vaGetConfigAttributes(display_, kProfile, entrypoint_, &attribute, 1),
             "query attribute"))
    return false;
  *value = attribute.value;
  return attribute.value != VA_ATTRIB_NOT_SUPPORTED;
}

bool CEncoderVideoVAAPI::ConfigureEncoder() {
  uint32_t formats = 0, rates = 0;
  if (!GetAttribute(VAConfigAttribRTFormat, &formats) || !(formats & VA_RT_FORMAT_YUV420) ||
      !GetAttribute(VAConfigAttribRateControl, &rates) ||
      !GetAttribute(VAConfigAttribEncPackedHeaders, &packed_headers_)) {
    LogError(LOG_OBJ, "[{}] VA driver lacks YUV420, rate control or packed headers", kTag);
    return false;
  }
  for (const uint32_t mode : {VA_RC_CQP, VA_RC_VBR, VA_RC_CBR})
    if (rates & mode) rate_control_ = mode;
  if (rate_control_ == 0) {
    LogError(LOG_OBJ, "[{}] VA driver doesn't support CBR, VBR or CQP rate control mode", kTag);
    return false;
  }
  uint32_t range = 0;
  quality_level_ =
      GetAttribute(VAConfigAttribEncQualityRange, &range) ? std::min(range, kQualityLevel) : 0;
  VAConfigAttrib attributes[] = {{VAConfigAttribRTFormat, VA_RT_FORMAT_YUV420},
                                 {VAConfigAttribRateControl, rate_control_},
                                 {VAConfigAttribEncPackedHeaders, packed_headers_}};
  return Check(va_.vaCreateConfig(display_, kProfile, entrypoint_, attributes,
                                  std::size(attributes), &config_id_),
               "create config");
}

bool CEncoderVideoVAAPI::Apply(const VideoConfig& config) {
  if (config.Csp == VIDEO_CSP_I444) {
    LogError(LOG_OBJ, "[{}] [{}, {}] VAAPI encoder doesn't support YUV444", kTag, session_index(),
             encoder_index_);
    return false;
  }
  width_ = config.DstWidth;
  height_ = config.DstHeight;
  if (width_ == 0 || height_ == 0) return false;
  width_in_mbs_ = (width_ + kMacroblock - 1) / kMacroblock;
  height_in_mbs_ = (height_ + kMacroblock - 1) / kMacroblock;
  qp_ = static_cast<int32_t>(config.RfConstant);
  if (!CreateSurfaces() ||
      !Check(va_.vaCreateContext(display_, config_id_, static_cast<int>(width_),
                                 static_cast<int>(height_), VA_PROGRESSIVE, ref_surfaces_.data(),
                                 static_cast<int>(ref_surfaces_.size()), &context_),
             "create context") ||
      !MakeSequence(config))
    return false;
  coded_ = Buffer(*this, VAEncCodedBufferType, size_t{kCodedBytes} * width_in_mbs_ * height_in_mbs_,
                  nullptr);
  if (coded_.id() == VA_INVALID_ID) return false;

  const size_t luma = size_t{width_} * height_, chroma = luma / 4;
  memory_.resize(luma + 2 * chroma);
  planes_ = {&memory_[0], &memory_[luma], &memory_[luma + chroma]};
  return true;
}

bool CEncoderVideoVAAPI::CreateSurfaces() {
  VASurfaceAttrib format{};
  format.type = VASurfaceAttribPixelFormat;
  format.flags = VA_SURFACE_ATTRIB_SETTABLE;
  format.value.type = VAGenericValueTypeInteger;
  format.value.value.i = VA_FOURCC_NV12;
  const auto create = [&](VASurfaceID* surfaces, size_t count) {
    return Check(va_.vaCreateSurfaces(display_, VA_RT_FORMAT_YUV420, width_, height_, surfaces,
                                      static_cast<unsigned>(count), &format, 1),
                 "create surfaces");
  };
  if (!create(ref_surfaces_.data(), ref_surfaces_.size())) return false;
  if (!create(&input_surface_, 1)) {
    va_.vaDestroySurfaces(display_, ref_surfaces_.data(), static_cast<int>(ref_surfaces_.size()));
    input_surface_ = VA_INVALID_ID;
    return false;
  }
  VAImage image;
  derive_image_ = va_.vaDeriveImage(display_, input_surface_, &image) == VA_STATUS_SUCCESS;
  if (derive_image_) va_.vaDestroyImage(display_, image.image_id);
  LogInfo(LOG_OBJ, "[{}] VA supports derive image[{}]", kTag, derive_image_ ? "*" : "");
  return true;
}

void CEncoderVideoVAAPI::Release() {
  memory_.clear();
  coded_ = {};
  sequence_.clear();
  frame_count_ = 0;
  if (context_ != VA_INVALID_ID)
    va_.vaDestroyContext(display_, std::exchange(context_, VA_INVALID_ID));
  if (input_surface_ == VA_INVALID_ID) return;
  va_.vaDestroySurfaces(display_, &input_surface_, 1);
  va_.vaDestroySurfaces(display_, ref_surfaces_.data(), static_cast<int>(ref_surfaces_.size()));
  input_surface_ = VA_INVALID_ID;
}

template <typename Parameter>
void CEncoderVideoVAAPI::AddMisc(VAEncMiscParameterType type, const Parameter& parameter) {
  std::vector<uint8_t> data(sizeof(VAEncMiscParameterBuffer) + sizeof parameter);
  memcpy(data.data(), &type, sizeof type);
  memcpy(data.data() + sizeof(VAEncMiscParameterBuffer), &parameter, sizeof parameter);
  sequence_.emplace_back(*this, VAEncMiscParameterBufferType, data.size(), data.data());
}

void CEncoderVideoVAAPI::AddPackedHeader(Buffers* buffers, uint32_t type,
                                         const H264BitWriter& header) const {
  const VAEncPackedHeaderParameterBuffer parameter{
      .type = type, .bit_length = static_cast<uint32_t>(header.bit_size())};
  buffers->emplace_back(*this, VAEncPackedHeaderParameterBufferType, sizeof parameter, &parameter);
  buffers->emplace_back(*this, VAEncPackedHeaderDataBufferType, header.bytes().size(),
                        header.bytes().data());
}

bool CEncoderVideoVAAPI::MakeSequence(const VideoConfig& config) {
  const uint32_t crop_right = (width_in_mbs_ * kMacroblock - width_) / 2;
  const uint32_t crop_bottom = (height_in_mbs_ * kMacroblock - height_) / 2;

  VAEncSequenceParameterBufferH264 sequence{};
  sequence.level_idc = kLevel;
  sequence.intra_period = sequence.intra_idr_period = kEndless;
  sequence.ip_period = 1;
  sequence.bits_per_second = static_cast<uint32_t>(config.AvgBitrate) * 1000;
  sequence.max_num_ref_frames = 1;
  sequence.picture_width_in_mbs = static_cast<uint16_t>(width_in_mbs_);
  sequence.picture_height_in_mbs = static_cast<uint16_t>(height_in_mbs_);
  sequence.seq_fields.bits.chroma_format_idc = 1;
  sequence.seq_fields.bits.frame_mbs_only_flag = 1;
  sequence.seq_fields.bits.direct_8x8_inference_flag = 1;
  sequence.seq_fields.bits.log2_max_frame_num_minus4 = kCounterBits - 4;
  sequence.seq_fields.bits.log2_max_pic_order_cnt_lsb_minus4 = kCounterBits - 4;
  sequence.frame_cropping_flag = crop_right != 0 || crop_bottom != 0;
  sequence.frame_crop_right_offset = crop_right;
  sequence.frame_crop_bottom_offset = crop_bottom;
  sequence.vui_parameters_present_flag = 1;
  sequence.vui_fields.bits.aspect_ratio_info_present_flag = 1;
  sequence.vui_fields.bits.timing_info_present_flag = 1;
  sequence.aspect_ratio_idc = 255;
  sequence.sar_width = sequence.sar_height = 1;
  sequence.num_units_in_tick = 1;
  sequence.time_scale = 2 * kFramesPerSecond;
  sequence_.emplace_back(*this, VAEncSequenceParameterBufferType, sizeof sequence, &sequence);

  if (packed_headers_ & VA_ENC_PACKED_HEADER_SEQUENCE) {
    H264BitWriter header;
    header.WriteSps({.level_idc = kLevel,
                     .width_in_mbs = width_in_mbs_,
                     .height_in_mbs = height_in_mbs_,
                     .crop_right = crop_right,
                     .crop_bottom = crop_bottom});
    AddPackedHeader(&sequence_, VAEncPackedHeaderSequence, header);
  }
  if (packed_headers_ & VA_ENC_PACKED_HEADER_PICTURE) {
    H264BitWriter header;
    header.WritePps({.pic_init_qp_minus26 = static_cast<int8_t>(qp_ - 26)});
    AddPackedHeader(&sequence_, VAEncPackedHeaderPicture, header);
  }
  AddRateControl(config);
  return std::none_of(sequence_.begin(), sequence_.end(),
                      [](const Buffer& buffer) { return buffer.id() == VA_INVALID_ID; });
}

void CEncoderVideoVAAPI::AddRateControl(const VideoConfig& config) {
  AddMisc(VAEncMiscParameterTypeFrameRate,
          VAEncMiscParameterFrameRate{.framerate = 1 << 16 | kFramesPerSecond});
  if (quality_level_ != 0)
    AddMisc(VAEncMiscParameterTypeQualityLevel,
            VAEncMiscParameterBufferQualityLevel{.quality_level = quality_level_});
  if (rate_control_ == VA_RC_CQP) return;
  const uint32_t rate = static_cast<uint32_t>(config.AvgBitrate) * 1000;
  const uint32_t buffer = static_cast<uint32_t>(config.MaxBitrate) * 1000;
  AddMisc(VAEncMiscParameterTypeRateControl,
          VAEncMiscParameterRateControl{.bits_per_second = rate,
                                        .target_percentage = 100,
                                        .window_size = rate_control_ == VA_RC_VBR ? rate / 2 : rate,
                                        .initial_qp = static_cast<uint32_t>(qp_),
                                        .min_qp = static_cast<uint32_t>(config.QpMin)});
  AddMisc(VAEncMiscParameterTypeHRD,
          VAEncMiscParameterHRD{.initial_buffer_fullness = buffer / 2, .buffer_size = buffer});
}

int CEncoderVideoVAAPI::Encode() {
  if (!UploadFrame() || !SubmitPicture() || !SendCodedData()) return kFailed;
  ++frame_count_;
  return 0;
}

bool CEncoderVideoVAAPI::UploadFrame() {
  const int width = static_cast<int>(width_), height = static_cast<int>(height_);
  VAImage image;
  if (!Check(derive_image_ ? va_.vaDeriveImage(display_, input_surface_, &image)
                           : va_.vaCreateImage(display_, &nv12_, width, height, &image),
             "make image"))
    return false;
  void* memory = nullptr;
  bool done = image.format.fourcc == VA_FOURCC_NV12 &&
              Check(va_.vaMapBuffer(display_, image.buf, &memory), "map buffer");
  if (done) {
    auto* pixels = static_cast<uint8_t*>(memory);
    done = libyuv::I420ToNV12(planes_[0], width, planes_[1], width / 2, planes_[2], width / 2,
                              pixels + image.offsets[0], static_cast<int>(image.pitches[0]),
                              pixels + image.offsets[1], static_cast<int>(image.pitches[1]), width,
                              height) == 0;
    va_.vaUnmapBuffer(display_, image.buf);
  }
  if (done && !derive_image_)
    done = Check(va_.vaPutImage(display_, input_surface_, image.image_id, 0, 0, width_, height_, 0,
                                0, width_, height_),
                 "put image");
  va_.vaDestroyImage(display_, image.image_id);
  return done;
}

CEncoderVideoVAAPI::Buffers CEncoderVideoVAAPI::MakePicture(bool idr) {
  const auto surface = [this](int number) {
    return ref_surfaces_[static_cast<size_t>(number) % ref_surfaces_.size()];
  };
  const VAPictureH264 reference =
      idr ? NoPicture()
          : Picture(surface(frame_count_ - 1), static_cast<uint16_t>(frame_count_ - 1));

  VAEncPictureParameterBufferH264 picture{};
  picture.CurrPic = Picture(surface(frame_count_), frame_count_);
  std::fill(std::begin(picture.ReferenceFrames), std::end(picture.ReferenceFrames), NoPicture());
  picture.ReferenceFrames[0] = reference;
  picture.coded_buf = coded_.id();
  picture.frame_num = frame_count_;
  picture.pic_init_qp = static_cast<uint8_t>(qp_);
  picture.pic_fields.bits.idr_pic_flag = idr;
  picture.pic_fields.bits.reference_pic_flag = 1;
  picture.pic_fields.bits.entropy_coding_mode_flag = 1;
  picture.pic_fields.bits.transform_8x8_mode_flag = 1;
  picture.pic_fields.bits.deblocking_filter_control_present_flag = 1;

  VAEncSliceParameterBufferH264 slice{};
  slice.num_macroblocks = width_in_mbs_ * height_in_mbs_;
  slice.macroblock_info = VA_INVALID_ID;
  slice.slice_type = idr ? 2 : 0;  // I, P
  slice.pic_order_cnt_lsb = frame_count_;
  slice.direct_spatial_mv_pred_flag = 1;
  std::fill(std::begin(slice.RefPicList0), std::end(slice.RefPicList0), NoPicture());
  std::fill(std::begin(slice.RefPicList1), std::end(slice.RefPicList1), NoPicture());
  slice.RefPicList0[0] = reference;
  slice.slice_alpha_c0_offset_div2 = slice.slice_beta_offset_div2 = kDeblockingOffset;

  Buffers buffers;
  buffers.emplace_back(*this, VAEncPictureParameterBufferType, sizeof picture, &picture);
  buffers.emplace_back(*this, VAEncSliceParameterBufferType, sizeof slice, &slice);
  if (packed_headers_ & VA_ENC_PACKED_HEADER_SLICE) {
    H264BitWriter header;
    header.WriteSliceHeader({.idr = idr, .frame_num = frame_count_});
    AddPackedHeader(&buffers, VAEncPackedHeaderSlice, header);
  }
  return buffers;
}

bool CEncoderVideoVAAPI::SubmitPicture() {
  const bool idr = frame_count_ == 0;
  const Buffers picture = MakePicture(idr);
  std::vector<VABufferID> ids;
  if (idr)
    for (const Buffer& buffer : sequence_) ids.push_back(buffer.id());
  for (const Buffer& buffer : picture) ids.push_back(buffer.id());
  if (std::find(ids.begin(), ids.end(), VA_INVALID_ID) != ids.end()) return false;
  return Check(va_.vaBeginPicture(display_, context_, input_surface_), "begin picture") &&
         Check(va_.vaRenderPicture(display_, context_, ids.data(), static_cast<int>(ids.size())),
               "render picture") &&
         Check(va_.vaEndPicture(display_, context_), "end picture") &&
         Check(va_.vaSyncSurface(display_, input_surface_), "sync surface");
}

bool CEncoderVideoVAAPI::SendCodedData() {
  void* memory = nullptr;
  if (!Check(va_.vaMapBuffer(display_, coded_.id(), &memory), "map coded buffer")) return false;
  std::vector<uint8_t> data;
  for (auto* segment = static_cast<const VACodedBufferSegment*>(memory); segment;
       segment = static_cast<const VACodedBufferSegment*>(segment->next)) {
    const auto* bytes = static_cast<const uint8_t*>(segment->buf);
    data.insert(data.end(), bytes, bytes + segment->size);
  }
  va_.vaUnmapBuffer(display_, coded_.id());
  if (data.empty()) return false;
  SendPacket(data.data(), data.size());
  return true;
}
