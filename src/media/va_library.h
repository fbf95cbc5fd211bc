#pragma once

#include <va/va.h>
#include <va/va_drm.h>

#include "base/shared_library.h"

/// libva, loaded at run time: a computer without a GPU has none.
struct VaLibrary {
  /// False, with the reason in the log, when it isn't there or lacks something.
  bool Load();

  decltype(&::vaInitialize) vaInitialize = nullptr;
  decltype(&::vaTerminate) vaTerminate = nullptr;
  decltype(&::vaErrorStr) vaErrorStr = nullptr;
  decltype(&::vaQueryVendorString) vaQueryVendorString = nullptr;
  decltype(&::vaSetErrorCallback) vaSetErrorCallback = nullptr;
  decltype(&::vaSetInfoCallback) vaSetInfoCallback = nullptr;
  decltype(&::vaMaxNumImageFormats) vaMaxNumImageFormats = nullptr;
  decltype(&::vaQueryImageFormats) vaQueryImageFormats = nullptr;
  decltype(&::vaMaxNumEntrypoints) vaMaxNumEntrypoints = nullptr;
  decltype(&::vaQueryConfigEntrypoints) vaQueryConfigEntrypoints = nullptr;
  decltype(&::vaGetConfigAttributes) vaGetConfigAttributes = nullptr;
  decltype(&::vaCreateConfig) vaCreateConfig = nullptr;
  decltype(&::vaDestroyConfig) vaDestroyConfig = nullptr;
  decltype(&::vaCreateSurfaces) vaCreateSurfaces = nullptr;
  decltype(&::vaDestroySurfaces) vaDestroySurfaces = nullptr;
  decltype(&::vaCreateContext) vaCreateContext = nullptr;
  decltype(&::vaDestroyContext) vaDestroyContext = nullptr;
  decltype(&::vaCreateBuffer) vaCreateBuffer = nullptr;
  decltype(&::vaDestroyBuffer) vaDestroyBuffer = nullptr;
  decltype(&::vaMapBuffer) vaMapBuffer = nullptr;
  decltype(&::vaUnmapBuffer) vaUnmapBuffer = nullptr;
  decltype(&::vaCreateImage) vaCreateImage = nullptr;
  decltype(&::vaDeriveImage) vaDeriveImage = nullptr;
  decltype(&::vaPutImage) vaPutImage = nullptr;
  decltype(&::vaDestroyImage) vaDestroyImage = nullptr;
  decltype(&::vaBeginPicture) vaBeginPicture = nullptr;
  decltype(&::vaRenderPicture) vaRenderPicture = nullptr;
  decltype(&::vaEndPicture) vaEndPicture = nullptr;
  decltype(&::vaSyncSurface) vaSyncSurface = nullptr;
  decltype(&::vaGetDisplayDRM) vaGetDisplayDRM = nullptr;

 private:
  SharedLibrary va_;
  SharedLibrary drm_;
};
