// Two GPUs, of which only the second can encode.
#include <ffnvcodec/dynlink_cuda.h>

#include <cstdio>

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT CUresult cuInit(unsigned) { return CUDA_SUCCESS; }
EXPORT CUresult cuDeviceGetCount(int* count) {
  *count = 2;
  return CUDA_SUCCESS;
}
EXPORT CUresult cuDeviceGet(CUdevice* device, int index) {
  *device = index;
  return CUDA_SUCCESS;
}
EXPORT CUresult cuDeviceGetName(char* name, int size, CUdevice device) {
  snprintf(name, static_cast<size_t>(size), "Stub GPU %d", device);
  return CUDA_SUCCESS;
}
EXPORT CUresult cuDeviceGetAttribute(int* value, CUdevice_attribute, CUdevice device) {
  *value = device == 0 ? 2 : 7;
  return CUDA_SUCCESS;
}
EXPORT CUresult cuCtxCreate_v2(CUcontext* context, unsigned, CUdevice device) {
  static int made;
  *context = reinterpret_cast<CUcontext>(&made);
  return device == 1 ? CUDA_SUCCESS : CUDA_ERROR_NOT_READY;
}
EXPORT CUresult cuCtxPopCurrent_v2(CUcontext*) { return CUDA_SUCCESS; }
EXPORT CUresult cuCtxDestroy_v2(CUcontext) { return CUDA_SUCCESS; }
