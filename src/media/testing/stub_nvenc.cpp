// Stands in for the encoder of NVIDIA's driver. Pictures come out as plain pixels.
#include <ffnvcodec/nvEncodeAPI.h>

#include <cstring>
#include <vector>

#include "media/h264_headers.h"
#include "media/testing/pcm_slice.h"
#include "media/testing/stub_fault.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr uint32_t kPadding = 64;
constexpr int kQp = 26;

struct Input {
  uint32_t width, height;
  std::vector<uint8_t> pixels;
  uint32_t pitch() const { return width + kPadding; }
};
struct Session {
  uint32_t width = 0, height = 0, max_width = 0, max_height = 0;
  uint16_t number = 0;
  bool began = false;
  std::vector<uint8_t> coded;
} g_session;

NVENCSTATUS Result(const char* function) {
  return StubFails(function) ? NV_ENC_ERR_GENERIC : NV_ENC_SUCCESS;
}

NVENCSTATUS NVENCAPI Open(NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS* parameters, void** session) {
  *session = &g_session;
  return parameters->device ? Result("open") : NV_ENC_ERR_INVALID_DEVICE;
}
NVENCSTATUS NVENCAPI Destroy(void*) { return NV_ENC_SUCCESS; }
NVENCSTATUS NVENCAPI GetPreset(void*, GUID, GUID, NV_ENC_PRESET_CONFIG*) {
  return Result("preset");
}
NVENCSTATUS NVENCAPI GetPresetEx(void*, GUID, GUID, NV_ENC_TUNING_INFO tuning,
                                 NV_ENC_PRESET_CONFIG*) {
  return tuning == NV_ENC_TUNING_INFO_LOW_LATENCY ? NV_ENC_SUCCESS : NV_ENC_ERR_INVALID_PARAM;
}
NVENCSTATUS Use(const NV_ENC_INITIALIZE_PARAMS& parameters) {
  const NV_ENC_CONFIG& config = *parameters.encodeConfig;
  if (config.gopLength != NVENC_INFINITE_GOPLENGTH || config.frameIntervalP != 1 ||
      config.rcParams.averageBitRate == 0 || !parameters.enablePTD)
    return NV_ENC_ERR_INVALID_PARAM;
  g_session.width = parameters.encodeWidth;
  g_session.height = parameters.encodeHeight;
  return Result("configure");
}
NVENCSTATUS NVENCAPI Initialize(void*, NV_ENC_INITIALIZE_PARAMS* parameters) {
  g_session.max_width = parameters->maxEncodeWidth;
  g_session.max_height = parameters->maxEncodeHeight;
  return Use(*parameters);
}
NVENCSTATUS NVENCAPI Reconfigure(void*, NV_ENC_RECONFIGURE_PARAMS* parameters) {
  const NV_ENC_INITIALIZE_PARAMS& wanted = parameters->reInitEncodeParams;
  const bool allowed = wanted.maxEncodeWidth == g_session.max_width &&
                       wanted.maxEncodeHeight == g_session.max_height &&
                       wanted.encodeWidth <= g_session.max_width &&
                       wanted.encodeHeight <= g_session.max_height;
  return allowed ? Use(wanted) : NV_ENC_ERR_INVALID_PARAM;
}
NVENCSTATUS NVENCAPI CreateInput(void*, NV_ENC_CREATE_INPUT_BUFFER* parameters) {
  auto* input = new Input{parameters->width, parameters->height, {}};
  input->pixels.resize(size_t{input->pitch()} * input->height * 3 / 2);
  parameters->inputBuffer = input;
  return NV_ENC_SUCCESS;
}
NVENCSTATUS NVENCAPI DestroyInput(void*, NV_ENC_INPUT_PTR input) {
  delete static_cast<Input*>(input);
  return NV_ENC_SUCCESS;
}
NVENCSTATUS NVENCAPI LockInput(void*, NV_ENC_LOCK_INPUT_BUFFER* lock) {
  auto* input = static_cast<Input*>(lock->inputBuffer);
  lock->bufferDataPtr = input->pixels.data();
  lock->pitch = input->pitch();
  return NV_ENC_SUCCESS;
}
NVENCSTATUS NVENCAPI UnlockInput(void*, NV_ENC_INPUT_PTR) { return NV_ENC_SUCCESS; }
NVENCSTATUS NVENCAPI CreateOutput(void*, NV_ENC_CREATE_BITSTREAM_BUFFER* parameters) {
  parameters->bitstreamBuffer = &g_session;
  return NV_ENC_SUCCESS;
}
NVENCSTATUS NVENCAPI DestroyOutput(void*, NV_ENC_OUTPUT_PTR) { return NV_ENC_SUCCESS; }

NVENCSTATUS NVENCAPI Encode(void*, NV_ENC_PIC_PARAMS* parameters) {
  const auto& input = *static_cast<const Input*>(parameters->inputBuffer);
  if (input.width != g_session.width || input.height != g_session.height)
    return NV_ENC_ERR_INVALID_PARAM;
  const bool idr = parameters->encodePicFlags & NV_ENC_PIC_FLAG_FORCEIDR;
  if (!idr && !g_session.began) return NV_ENC_ERR_INVALID_CALL;
  g_session.began = true;
  g_session.number = idr ? 0 : static_cast<uint16_t>(g_session.number + 1);
  g_session.coded.clear();
  const auto append = [](const std::vector<uint8_t>& unit) {
    g_session.coded.insert(g_session.coded.end(), unit.begin(), unit.end());
  };
  if (idr) {
    const uint32_t columns = (input.width + 15) / 16, rows = (input.height + 15) / 16;
    H264BitWriter sps, pps;
    sps.WriteSps({.width_in_mbs = columns,
                  .height_in_mbs = rows,
                  .crop_right = (columns * 16 - input.width) / 2,
                  .crop_bottom = (rows * 16 - input.height) / 2});
    pps.WritePps({});
    append(Escape(sps.bytes()));
    append(Escape(pps.bytes()));
  }
  H264BitWriter slice;
  slice.WriteSliceHeader({.idr = idr, .frame_num = g_session.number});
  const uint8_t* luma = input.pixels.data();
  append(MakePcmSlice(slice.bytes(), slice.bit_size(), idr, kQp,
                      {luma, luma + size_t{input.pitch()} * input.height, input.pitch(),
                       input.width, input.height}));
  return Result("encode");
}
NVENCSTATUS NVENCAPI LockOutput(void*, NV_ENC_LOCK_BITSTREAM* lock) {
  lock->bitstreamBufferPtr = g_session.coded.data();
  lock->bitstreamSizeInBytes = static_cast<uint32_t>(g_session.coded.size());
  return NV_ENC_SUCCESS;
}
NVENCSTATUS NVENCAPI UnlockOutput(void*, NV_ENC_OUTPUT_PTR) { return NV_ENC_SUCCESS; }

}  // namespace

EXPORT NVENCSTATUS NVENCAPI NvEncodeAPICreateInstance(NV_ENCODE_API_FUNCTION_LIST* list) {
  list->nvEncOpenEncodeSessionEx = Open;
  list->nvEncDestroyEncoder = Destroy;
  list->nvEncGetEncodePresetConfig = GetPreset;
  list->nvEncGetEncodePresetConfigEx = GetPresetEx;
  list->nvEncInitializeEncoder = Initialize;
  list->nvEncReconfigureEncoder = Reconfigure;
  list->nvEncCreateInputBuffer = CreateInput;
  list->nvEncDestroyInputBuffer = DestroyInput;
  list->nvEncLockInputBuffer = LockInput;
  list->nvEncUnlockInputBuffer = UnlockInput;
  list->nvEncCreateBitstreamBuffer = CreateOutput;
  list->nvEncDestroyBitstreamBuffer = DestroyOutput;
  list->nvEncEncodePicture = Encode;
  list->nvEncLockBitstream = LockOutput;
  list->nvEncUnlockBitstream = UnlockOutput;
  return NV_ENC_SUCCESS;
}
