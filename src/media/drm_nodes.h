#pragma once

#include <string>

/// The graphics cards of this computer, as the kernel lists them.
struct DrmNodes {
  std::string sys = "/sys/class/drm";
  std::string dev = "/dev/dri";

  /// The device file of the GPU to encode with: the first of Intel, else of AMD, in the order of
  /// their device ids. Empty without one.
  std::string SelectRenderNode() const;
  bool IsNvidiaCardPresent() const;

  /// Those of this computer; tests put others there.
  static DrmNodes& Instance();
};
