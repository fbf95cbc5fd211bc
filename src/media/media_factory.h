#pragma once

#include <memory>

class CaptorAudio;
class CaptorVideo;
class CEncoderAudio;
class CEncoderVideo;

/// The kinds of media objects. Log lines name them by these numbers, one set for encoders and
/// one for captors.
enum EncoderKind : int {
  ENCODER_AUDIO_CELT = 0,
  ENCODER_VIDEO_X264 = 3,
  ENCODER_VIDEO_VAAPI = 4,
  ENCODER_VIDEO_NVENC = 5,
};
enum CaptorKind : int {
  CAPTOR_AUDIO_DUMMY = 0,
  CAPTOR_AUDIO_PULSE = 1,
  CAPTOR_VIDEO_X11 = 2,
  CAPTOR_VIDEO_WAYLAND = 3,
};

/// Makes captors and encoders by kind: new objects without a parent, not initialised. Null for
/// a kind that this host does not have.
class MediaFactory {
 public:
  static std::shared_ptr<CaptorAudio> CreateAudioCaptor(CaptorKind kind);
  static std::shared_ptr<CaptorVideo> CreateVideoCaptor(CaptorKind kind);
  static std::shared_ptr<CEncoderAudio> CreateAudioEncoder(EncoderKind kind);
  static std::shared_ptr<CEncoderVideo> CreateVideoEncoder(EncoderKind kind);
};
