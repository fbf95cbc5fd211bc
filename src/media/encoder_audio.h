#pragma once

#include <vector>

#include "base/owned.h"
#include "media/audio_pkg.h"
#include "media/encoder.h"

struct CELTEncoder;
struct CELTMode;

/// An encoder of sound. It works on the thread that delivers the sound and never answers.
class CEncoderAudio : public CEncoder {
 public:
  using CEncoder::CEncoder;

  /// Before Init.
  void SetFormat(const AudioPcmFormat& format) { format_ = format; }

  void EventToSink(AudioPkg* package) {
    ObjEvent event = MakeDataEvent(E_AUDIO_DATA, package);
    SendToSink(&event, false);
  }

 protected:
  AudioPcmFormat format_;

 private:
  void EventToSink(MediaPkg*) override {}
  void EventToSource() override {}
};

/// CELT, always with 2 channels: the viewer's decoder knows nothing else.
class CEncoderAudioCelt : public CEncoderAudio {
 public:
  explicit CEncoderAudioCelt(CBaseObj* parent = nullptr);
  ~CEncoderAudioCelt() override;

  /// 4 when the codec does not take the format.
  int Init() override;
  int Start() override { return 0; }
  int Stop() override;
  void HandleEvent(const ObjEvent* event) override;

 private:
  void EncodePcm(const AudioPkg& pcm);
  int EncodeFrame(const uint8_t* pcm);

  static void DestroyMode(CELTMode* mode);
  static void DestroyEncoder(CELTEncoder* encoder);

  Owned<CELTMode, DestroyMode> mode_;  // outlives encoder_
  Owned<CELTEncoder, DestroyEncoder> encoder_;
  size_t frame_bytes_ = 0;
  std::vector<uint8_t> pending_;  // sound that does not fill a packet yet
  uint32_t first_time_ = 0;       // when it began, 0: nothing pending
  std::vector<uint8_t> out_buffer_;
};
