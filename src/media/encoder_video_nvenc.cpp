#include "media/encoder_video_nvenc.h"

#include <libyuv.h>

#include "base/logger.h"
#include "envdata/env_data.h"

namespace {

constexpr char kTag[] = "VideoEnc";
constexpr int kFirstComputeMajor = 3;  // of the GPUs that encode
constexpr uint32_t kFramesPerSecond = 30;
constexpr uint32_t kMaxSide = 4096;  // of any picture; a running session can't change it
constexpr uint32_t kInitialQp = 21;
constexpr uint32_t kBufferedFrames = 5;
constexpr int kFailed = -1;

// NV_ENC_PRESET_DEFAULT_GUID, which the header marks as deprecated.
constexpr GUID kPreset = {
    0xB2DFB705, 0x4EBD, 0x4C49, {0x9B, 0x5F, 0x24, 0xA7, 0x77, 0xD3, 0xE5, 0x87}};

void SetRates(NV_ENC_RC_PARAMS* rates, const VideoConfig& config) {
  const uint32_t average = static_cast<uint32_t>(config.AvgBitrate) * 1000;
  const auto qp = [](int32_t value) {
    const uint32_t each = static_cast<uint32_t>(value);
    return NV_ENC_QP{each, each, each};
  };
  rates->rateControlMode = NV_ENC_PARAMS_RC_VBR;
  rates->averageBitRate = average;
  rates->maxBitRate = static_cast<uint32_t>(config.MaxBitrate) * 1000;
  rates->vbvBufferSize = rates->vbvInitialDelay = kBufferedFrames * (average / kFramesPerSecond);
  rates->enableMinQP = rates->enableMaxQP = rates->enableInitialRCQP = 1;
  rates->minQP = qp(config.QpMin);
  rates->maxQP = qp(config.QpMax);
  rates->initialRCQP = qp(kInitialQp);
}

/// Of no particular video format. Newer headers have enumerations for these numbers.
void SetColours(NV_ENC_CONFIG_H264_VUI_PARAMETERS* vui) {
  const auto set = [](auto* field, int value) {
    *field = static_cast<std::remove_pointer_t<decltype(field)>>(value);
  };
  vui->videoSignalTypePresentFlag = vui->colourDescriptionPresentFlag = 1;
  set(&vui->videoFormat, 5);
  set(&vui->colourPrimaries, 1);
  set(&vui->transferCharacteristics, 1);
  set(&vui->colourMatrix, 6);  // BT.601, with which the pictures are converted
}

}  // namespace

CEncoderVideoNVENC::~CEncoderVideoNVENC() {
  CEncoderVideo::Stop();
  Release();
  if (session_) api_.nvEncDestroyEncoder(session_);
  if (context_) destroy_context_(context_);
}

bool CEncoderVideoNVENC::Fail(const char* what) const {
  LogError(LOG_OBJ, "[{}] [{}, {}] {}", kTag, session_index(), encoder_index_, what);
  return false;
}

bool CEncoderVideoNVENC::Check(NVENCSTATUS status, const char* what) const {
  if (status == NV_ENC_SUCCESS) return true;
  LogError(LOG_OBJ, "[{}] [{}, {}] NVENC {} failed, result: {}", kTag, session_index(),
           encoder_index_, what, static_cast<int>(status));
  return false;
}

bool CEncoderVideoNVENC::Load() {
  if (!cuda_.Open({"libcuda.so", "libcuda.so.1"}) || !encode_.Open({"libnvidia-encode.so.1"}))
    return Fail(("Load CUDA fail: " + SharedLibrary::Error()).c_str());
  return MakeContext() && OpenSession();
}

bool CEncoderVideoNVENC::MakeContext() {
  tcuInit* init = nullptr;
  tcuDeviceGetCount* get_count = nullptr;
  tcuDeviceGet* get_device = nullptr;
  tcuDeviceGetName* get_name = nullptr;
  tcuDeviceGetAttribute* get_attribute = nullptr;
  tcuCtxCreate_v2* create = nullptr;
  tcuCtxPopCurrent_v2* pop = nullptr;
  if (!cuda_.Find("cuInit", &init) || !cuda_.Find("cuDeviceGetCount", &get_count) ||
      !cuda_.Find("cuDeviceGet", &get_device) || !cuda_.Find("cuDeviceGetName", &get_name) ||
      !cuda_.Find("cuDeviceGetAttribute", &get_attribute) ||
      !cuda_.Find("cuCtxCreate_v2", &create) || !cuda_.Find("cuCtxPopCurrent_v2", &pop) ||
      !cuda_.Find("cuCtxDestroy_v2", &destroy_context_))
    return Fail("CUDA with invalid functions");
  int count = 0;
  if (init(0) != CUDA_SUCCESS || get_count(&count) != CUDA_SUCCESS)
    return Fail("CUDA has no devices detected");

  for (int i = 0; i < count; ++i) {
    CUdevice device = 0;
    char name[256] = "";
    int major = 0;
    if (get_device(&device, i) != CUDA_SUCCESS ||
        get_name(name, sizeof name, device) != CUDA_SUCCESS ||
        get_attribute(&major, CU_DEVICE_ATTRIBUTE_COMPUTE_CAPABILITY_MAJOR, device) != CUDA_SUCCESS)
      continue;
    LogDebug(LOG_OBJ, "[{}] [{}, {}] GPU #{}, name: {}, compute SM: {}", kTag, session_index(),
             encoder_index_, i, name, major);
    env_data_->set_gpu_name(name);
    if (major < kFirstComputeMajor) continue;
    if (create(&context_, 0, device) != CUDA_SUCCESS) return Fail("CUDA create context failed");
    CUcontext popped = nullptr;
    pop(&popped);  // it is the session's, not this thread's
    return true;
  }
  return Fail("CUDA can't get any device that supports NVENC");
}

bool CEncoderVideoNVENC::OpenSession() {
  NVENCSTATUS (*create_api)(NV_ENCODE_API_FUNCTION_LIST*) = nullptr;
  if (!encode_.Find("NvEncodeAPICreateInstance", &create_api)) return Fail("NVENC without its API");
  api_.version = NV_ENCODE_API_FUNCTION_LIST_VER;
  NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS parameters{};
  parameters.version = NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS_VER;
  parameters.deviceType = NV_ENC_DEVICE_TYPE_CUDA;
  parameters.device = context_;
  parameters.apiVersion = NVENCAPI_VERSION;
  return Check(create_api(&api_), "create API") &&
         Check(api_.nvEncOpenEncodeSessionEx(&parameters, &session_), "open session");
}

bool CEncoderVideoNVENC::Apply(const VideoConfig& config) {
  if (config.Csp == VIDEO_CSP_I444) return Fail("NVENC encoder doesn't support YUV444");
  width_ = config.DstWidth;
  height_ = config.DstHeight;
  if (width_ == 0 || height_ == 0 || !Configure(config)) return false;

  NV_ENC_CREATE_INPUT_BUFFER input{};
  input.version = NV_ENC_CREATE_INPUT_BUFFER_VER;
  input.width = width_;
  input.height = height_;
  input.bufferFmt = NV_ENC_BUFFER_FORMAT_NV12;
  if (!Check(api_.nvEncCreateInputBuffer(session_, &input), "create input buffer")) return false;
  input_ = input.inputBuffer;
  NV_ENC_CREATE_BITSTREAM_BUFFER output{};
  output.version = NV_ENC_CREATE_BITSTREAM_BUFFER_VER;
  if (!Check(api_.nvEncCreateBitstreamBuffer(session_, &output), "create output buffer"))
    return false;
  output_ = output.bitstreamBuffer;

  const size_t luma = size_t{width_} * height_, chroma = luma / 4;
  memory_.resize(luma + 2 * chroma);
  planes_ = {&memory_[0], &memory_[luma], &memory_[luma + chroma]};
  return true;
}

bool CEncoderVideoNVENC::GetPreset(NV_ENC_INITIALIZE_PARAMS* parameters, NV_ENC_CONFIG* encoding) {
  NV_ENC_PRESET_CONFIG preset{};
  preset.version = NV_ENC_PRESET_CONFIG_VER;
  preset.presetCfg.version = NV_ENC_CONFIG_VER;
  NV_ENC_PRESET_CONFIG newer = preset;
  parameters->presetGUID = kPreset;
  if (api_.nvEncGetEncodePresetConfig(session_, NV_ENC_CODEC_H264_GUID, kPreset, &preset) !=
      NV_ENC_SUCCESS) {  // drivers from version 590 on have only the newer ones
    parameters->presetGUID = NV_ENC_PRESET_P4_GUID;
    parameters->tuningInfo = NV_ENC_TUNING_INFO_LOW_LATENCY;
    if (!Check(api_.nvEncGetEncodePresetConfigEx(session_, NV_ENC_CODEC_H264_GUID,
                                                 parameters->presetGUID, parameters->tuningInfo,
                                                 &newer),
               "get preset"))
      return false;
    preset = newer;
  }
  *encoding = preset.presetCfg;
  return true;
}

bool CEncoderVideoNVENC::Configure(const VideoConfig& config) {
  NV_ENC_INITIALIZE_PARAMS parameters{};
  NV_ENC_CONFIG encoding{};
  if (!GetPreset(&parameters, &encoding)) return false;
  encoding.gopLength = NVENC_INFINITE_GOPLENGTH;
  encoding.frameIntervalP = 1;
  SetRates(&encoding.rcParams, config);
  encoding.encodeCodecConfig.h264Config.idrPeriod = NVENC_INFINITE_GOPLENGTH;
  SetColours(&encoding.encodeCodecConfig.h264Config.h264VUIParameters);

  parameters.version = NV_ENC_INITIALIZE_PARAMS_VER;
  parameters.encodeGUID = NV_ENC_CODEC_H264_GUID;
  parameters.encodeWidth = parameters.darWidth = width_;
  parameters.encodeHeight = parameters.darHeight = height_;
  parameters.frameRateNum = kFramesPerSecond;
  parameters.frameRateDen = 1;
  parameters.enablePTD = 1;
  parameters.maxEncodeWidth = parameters.maxEncodeHeight = kMaxSide;
  parameters.encodeConfig = &encoding;
  if (!initialized_) {
    initialized_ = Check(api_.nvEncInitializeEncoder(session_, &parameters), "initialize encoder");
    return initialized_;
  }
  NV_ENC_RECONFIGURE_PARAMS change{};
  change.version = NV_ENC_RECONFIGURE_PARAMS_VER;
  change.reInitEncodeParams = parameters;
  change.resetEncoder = change.forceIDR = 1;
  return Check(api_.nvEncReconfigureEncoder(session_, &change), "reconfigure encoder");
}

void CEncoderVideoNVENC::Release() {
  if (input_) api_.nvEncDestroyInputBuffer(session_, std::exchange(input_, nullptr));
  if (output_) api_.nvEncDestroyBitstreamBuffer(session_, std::exchange(output_, nullptr));
  memory_.clear();
  frame_count_ = 0;
}

int CEncoderVideoNVENC::Encode() {
  if (!UploadFrame()) return kFailed;
  NV_ENC_PIC_PARAMS picture{};
  picture.version = NV_ENC_PIC_PARAMS_VER;
  picture.inputBuffer = input_;
  picture.outputBitstream = output_;
  picture.bufferFmt = NV_ENC_BUFFER_FORMAT_NV12;
  picture.inputWidth = picture.inputPitch = width_;
  picture.inputHeight = height_;
  picture.pictureStruct = NV_ENC_PIC_STRUCT_FRAME;
  if (frame_count_ == 0) picture.encodePicFlags = NV_ENC_PIC_FLAG_FORCEIDR;
  if (!Check(api_.nvEncEncodePicture(session_, &picture), "encode picture") || !SendCodedData())
    return kFailed;
  ++frame_count_;
  return 0;
}

bool CEncoderVideoNVENC::UploadFrame() {
  NV_ENC_LOCK_INPUT_BUFFER lock{};
  lock.version = NV_ENC_LOCK_INPUT_BUFFER_VER;
  lock.inputBuffer = input_;
  if (!Check(api_.nvEncLockInputBuffer(session_, &lock), "lock input buffer")) return false;
  auto* pixels = static_cast<uint8_t*>(lock.bufferDataPtr);
  const int width = static_cast<int>(width_), height = static_cast<int>(height_);
  const int pitch = static_cast<int>(lock.pitch);
  const int result =
      libyuv::I420ToNV12(planes_[0], width, planes_[1], width / 2, planes_[2], width / 2, pixels,
                         pitch, pixels + size_t{lock.pitch} * height_, pitch, width, height);
  return Check(api_.nvEncUnlockInputBuffer(session_, input_), "unlock input buffer") && result == 0;
}

bool CEncoderVideoNVENC::SendCodedData() {
  NV_ENC_LOCK_BITSTREAM lock{};
  lock.version = NV_ENC_LOCK_BITSTREAM_VER;
  lock.outputBitstream = output_;
  if (!Check(api_.nvEncLockBitstream(session_, &lock), "lock bitstream")) return false;
  const size_t size = lock.bitstreamSizeInBytes;
  if (size > 0) SendPacket(static_cast<const uint8_t*>(lock.bitstreamBufferPtr), size);
  return Check(api_.nvEncUnlockBitstream(session_, output_), "unlock bitstream") && size > 0;
}
