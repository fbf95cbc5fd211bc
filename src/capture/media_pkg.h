#pragma once

#include <cstddef>
#include <cstdint>

#include "base/base_obj.h"

/// Event types of the media chain: captor -> encoder (with its filter) -> transport sink.
enum MediaEvent : int32_t {
  E_EXIT = 0,
  E_SWITCH_MONITOR = 3,  // arg: the monitor that the viewer named, or 0
  E_AUDIO_DATA = 5,
  E_AUDIO_FORMAT = 7,
  E_MEDIA_DATA = 8,              // data: MediaPkg*; always delivered synchronously
  E_MEDIA_CONSUMED = 9,          // the receiver is done with the sender's last MediaPkg
  E_VIDEO_CURSOR_BLENDING = 12,  // flag: on or off
  E_VIDEO_RECONFIG = 13,         // data: VideoConfig*
  E_VIDEO_BITRATE = 14,          // data: uint64_t*; always delivered synchronously
  E_VIDEO_ENC_ERROR = 15,
  E_TRANSPORT_CONFIG = 21,
  E_VIDEO_ENCODER_PROFILE = 44,  // the session's encoder profile has changed
};

enum VideoTypeFlags : int32_t {
  VIDEO_TYPE_HEADER_REINIT = 1,  // first frame of a new configuration
  VIDEO_TYPE_YUV444 = 16,
};

/// A frame (captor to encoder) or an encoded packet (encoder to sink).
///
/// The sender owns record and bytes. A captor leaves both alone until the receiver has
/// answered E_MEDIA_CONSUMED; an encoded packet is valid during the call only.
struct MediaPkg {
  int32_t display_id = 0;
  uint64_t size = 0;
  const uint8_t* data = nullptr;
  int32_t type = 0;       // VideoTypeFlags
  bool repeated = false;  // a frame with the same bytes as the one before
};

enum VideoCfgAction : uint32_t { VIDEO_CFG_APPLY = 1, VIDEO_CFG_RESET = 2 };
enum VideoCsp : int32_t { VIDEO_CSP_I420 = 2, VIDEO_CSP_I444 = 12 };  // libx264's numbers

/// How a captor wants its frames scaled and coded.
///
/// E_VIDEO_RECONFIG is queued, and the record it points to stays unchanged only until the
/// next frame has been answered. So an encoder handles ALL its queued events before it
/// converts a frame: then filter and planes always fit the frame.
struct VideoConfig {
  uint32_t SrcWidth = 0, SrcHeight = 0;
  uint32_t DstWidth = 0, DstHeight = 0;  // even
  uint32_t CurWidth = 0, CurHeight = 0;
  float ScaleRatio = 0;  // source / destination; 1.0: no scaling, an odd edge is cut off
  uint32_t CfgAction = 0;
  int32_t QpMin = 0, QpMax = 0;
  float RfConstant = 0;
  int32_t AvgBitrate = 0, MaxBitrate = 0;  // kbit/s
  int32_t Csp = 0;
};

/// The record that an event points to.
template <typename T>
T* EventData(const ObjEvent& event) {
  return reinterpret_cast<T*>(static_cast<uintptr_t>(event.data));
}
template <typename T>
ObjEvent MakeDataEvent(int32_t type, T* data) {
  return {.type = type, .data = static_cast<uint64_t>(reinterpret_cast<uintptr_t>(data))};
}
