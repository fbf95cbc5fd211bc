#pragma once

#include "input/input.h"

/// The input of a viewer who sees a Wayland desktop. It reaches programs through the desktop's X
/// server, which counts in other pixels than the picture where the compositor scales.
class InputXWayland : public CInput {
 public:
  using CInput::CInput;
  ~InputXWayland() override;

  /// `scales_legacy_apps`: the compositor enlarges what X programs draw by the integer factor.
  static void Adapt(MonitorInfo* monitor, bool scales_legacy_apps);

 private:
  void AdaptMonitor(MonitorInfo* monitor) const override;
};
