#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "base/base_obj.h"
#include "media/audio_pkg.h"

class CEnvData;
class socket_stream_virtual;

/// Where the session's encoded sound and pictures go out to the viewer.
///
/// Packets arrive synchronously, on their encoders' threads, and are written before the call
/// returns: a slow link slows the encoders down. A failed write is reported as "Exit". All
/// numbers are little-endian unless marked.
///
/// Audio stream:
///   once        u32 samples per second, u16 bits per sample, u16 samples in a packet (all BE)
///   per packet  u32 size, u32 time in ms, the packet; size 0: forget what is unfinished
/// The time is the wall clock with FEATURE_CLIENT_AV_SYNC, else counts from the first packet.
///
/// Video stream, per picture:
///   u32 size
///   u32 wall clock in ms, even; odd once after a transport change   with FEATURE_CLIENT_AV_SYNC
///   i32 display id                                                  for "multiVideoStream"
///   i32 VideoTypeFlags                                              for "multiVideoType"
///   the picture: one access unit, H.264 Annex B
/// With FEATURE_FLOW_CONTROL instead: u32 size, u32 ms since the first picture, the picture.
class CTransportSink : public CBaseObj {
 public:
  CTransportSink(CBaseObj* parent, std::shared_ptr<CEnvData> env_data);

  /// Comes before the first packet.
  void SendAudioFormat(const AudioPcmFormat& format);
  void HandleEvent(const ObjEvent* event) override;

 private:
  void SendAudio(const AudioPkg& package);
  void SendVideo(const MediaPkg& package);
  void PostExit(const char* failure);

  const std::shared_ptr<CEnvData> env_data_;
  std::mutex mutex_;               // keeps a picture together; guards first_video_time_
  uint64_t first_video_time_ = 0;  // 0: no picture yet
  uint32_t first_audio_time_ = 0;  // 0: no packet yet
  std::atomic<bool> trans_conf_ = false;
  std::atomic<bool> exited_ = false;
};
