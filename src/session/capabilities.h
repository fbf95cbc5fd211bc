#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "envdata/env_data.h"
#include "relay/channel_request.h"
#include "sessiontable/session.h"

/// The features that a viewer may choose from; no feature can be required.
constexpr uint32_t kHostFeatures = 0xFFE3C3FE;
constexpr uint32_t kFeatureLongDialog = 0x10000;  // the viewer waits 30 s for the desktop user
constexpr uint32_t kFeatureDynamicResolution = 0x20000;

/// A viewer's request for a remote session.
struct RemoteRequest {
  explicit RemoteRequest(const ZEPA_MSG& message);

  int type = 0;
  std::span<const uint8_t> proof;  // in the message
  VideoSize size;                  // 0: as it is
  uint32_t required_features = 0;
  bool keep_resolution = false;
  bool exact_mode = false;
  ViewerInfo viewer;
};

/// The answer for viewers that want one in JSON.
std::string CapabilityJson(const Session& session);

/// The size that the active monitor will have for a viewer that wishes `size`. The monitor's
/// mode changes only when the session starts.
VideoSize ChooseResolution(VideoSize size, bool keep, bool exact);

/// Passes a viewer's wish on to the desktop programs, which read that setting.
void StoreHideBubble(const char* setting, bool hide);

/// Whether USB devices of that version can be redirected. `start` starts the USB program.
bool CanRedirectDevices(uint32_t usb_op, const std::function<bool()>& start);
