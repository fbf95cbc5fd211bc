#include <va/va_drm.h>

extern "C" __attribute__((visibility("default"))) VADisplay vaGetDisplayDRM(int) {
  static int display;
  return &display;
}
