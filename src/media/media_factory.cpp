#include "media/media_factory.h"

#include "base/logger.h"
#include "capture/captor_video_wayland.h"
#include "capture/captor_video_x11.h"
#include "media/captor_audio_pulse.h"
#include "media/encoder_audio.h"
#include "media/encoder_video_nvenc.h"
#include "media/encoder_video_vaapi.h"
#include "media/encoder_video_x264.h"

namespace {

std::nullptr_t NotFound(const char* what, int kind) {
  LogError(LOG_OBJ, "[MediaFactory] can not find {} ({})", what, kind);
  return nullptr;
}

}  // namespace

std::shared_ptr<CaptorAudio> MediaFactory::CreateAudioCaptor(CaptorKind kind) {
  switch (kind) {
    case CAPTOR_AUDIO_DUMMY:
      return std::make_shared<CaptorAudioDummy>(nullptr);
    case CAPTOR_AUDIO_PULSE:
      return std::make_shared<CaptorAudioPulseAudio>();
    default:
      return NotFound("captor", kind);
  }
}

std::shared_ptr<CaptorVideo> MediaFactory::CreateVideoCaptor(CaptorKind kind) {
  switch (kind) {
    case CAPTOR_VIDEO_X11:
      return std::make_shared<CaptorVideoX11>(nullptr);
    case CAPTOR_VIDEO_WAYLAND:
      return std::make_shared<CaptorVideoWayland>(nullptr);
    default:
      return NotFound("captor", kind);
  }
}

std::shared_ptr<CEncoderAudio> MediaFactory::CreateAudioEncoder(EncoderKind kind) {
  if (kind == ENCODER_AUDIO_CELT) return std::make_shared<CEncoderAudioCelt>();
  return NotFound("encoder", kind);
}

std::shared_ptr<CEncoderVideo> MediaFactory::CreateVideoEncoder(EncoderKind kind) {
  switch (kind) {
    case ENCODER_VIDEO_X264:
      return std::make_shared<CEncoderVideoQMx264>();
    case ENCODER_VIDEO_VAAPI:
      return std::make_shared<CEncoderVideoVAAPI>();
    case ENCODER_VIDEO_NVENC:
      return std::make_shared<CEncoderVideoNVENC>();
    default:
      return NotFound("encoder", kind);
  }
}
