#include "media/va_library.h"

#include "base/logger.h"

bool VaLibrary::Load() {
  if (!va_.Open({"libva.so.2"}) || !drm_.Open({"libva-drm.so.2"})) {
    LogError(LOG_OBJ, "[VideoEnc] Load libva and libva-drm fail: {}", SharedLibrary::Error());
    return false;
  }
  const bool complete =
      va_.Find("vaInitialize", &vaInitialize) && va_.Find("vaTerminate", &vaTerminate) &&
      va_.Find("vaErrorStr", &vaErrorStr) &&
      va_.Find("vaQueryVendorString", &vaQueryVendorString) &&
      va_.Find("vaSetErrorCallback", &vaSetErrorCallback) &&
      va_.Find("vaSetInfoCallback", &vaSetInfoCallback) &&
      va_.Find("vaMaxNumImageFormats", &vaMaxNumImageFormats) &&
      va_.Find("vaQueryImageFormats", &vaQueryImageFormats) &&
      va_.Find("vaMaxNumEntrypoints", &vaMaxNumEntrypoints) &&
      va_.Find("vaQueryConfigEntrypoints", &vaQueryConfigEntrypoints) &&
      va_.Find("vaGetConfigAttributes", &vaGetConfigAttributes) &&
      va_.Find("vaCreateConfig", &vaCreateConfig) &&
      va_.Find("vaDestroyConfig", &vaDestroyConfig) &&
      va_.Find("vaCreateSurfaces", &vaCreateSurfaces) &&
      va_.Find("vaDestroySurfaces", &vaDestroySurfaces) &&
      va_.Find("vaCreateContext", &vaCreateContext) &&
      va_.Find("vaDestroyContext", &vaDestroyContext) &&
      va_.Find("vaCreateBuffer", &vaCreateBuffer) &&
      va_.Find("vaDestroyBuffer", &vaDestroyBuffer) && va_.Find("vaMapBuffer", &vaMapBuffer) &&
      va_.Find("vaUnmapBuffer", &vaUnmapBuffer) && va_.Find("vaCreateImage", &vaCreateImage) &&
      va_.Find("vaDeriveImage", &vaDeriveImage) && va_.Find("vaPutImage", &vaPutImage) &&
      va_.Find("vaDestroyImage", &vaDestroyImage) && va_.Find("vaBeginPicture", &vaBeginPicture) &&
      va_.Find("vaRenderPicture", &vaRenderPicture) && va_.Find("vaEndPicture", &vaEndPicture) &&
      va_.Find("vaSyncSurface", &vaSyncSurface) && drm_.Find("vaGetDisplayDRM", &vaGetDisplayDRM);
  if (complete) return true;
  LogError(LOG_OBJ, "[VideoEnc] VAAPI encoder with invalid functions: {}", SharedLibrary::Error());
  return false;
}
