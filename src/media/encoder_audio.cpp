#include "media/encoder_audio.h"

#include <algorithm>

#include "base/logger.h"
#include "media/celt.h"

namespace {

constexpr char kTag[] = "AudioEnc";
constexpr int kChannels = 2;
constexpr int32_t kBitrate = 64000;
constexpr size_t kMaxPacket = 10000;

}  // namespace

CEncoderAudioCelt::CEncoderAudioCelt(CBaseObj* parent) : CEncoderAudio(parent) {}
CEncoderAudioCelt::~CEncoderAudioCelt() = default;

void CEncoderAudioCelt::DestroyMode(CELTMode* mode) { celt_mode_destroy(mode); }
void CEncoderAudioCelt::DestroyEncoder(CELTEncoder* encoder) { celt_encoder_destroy(encoder); }

int CEncoderAudioCelt::Init() {
  encoder_.reset();
  mode_.reset(celt_mode_create(static_cast<int32_t>(format_.SampleRate),
                               static_cast<int>(format_.SamplesPerPacket), nullptr));
  if (mode_) encoder_.reset(celt_encoder_create(mode_.get(), kChannels, nullptr));
  if (!encoder_) {
    LogError(LOG_OBJ, "[{}] {}() fail", kTag, mode_ ? "celt_encoder_create" : "celt_mode_create");
    LogError(LOG_OBJ, "[{}] can not init celt", kTag);
    return 4;
  }
  celt_encoder_ctl(encoder_.get(), CELT_SET_VBR_RATE_REQUEST, kBitrate);
  frame_bytes_ = size_t{format_.SamplesPerPacket} * format_.BytesPerFrame;
  out_buffer_.resize(kMaxPacket);
  return 0;
}

int CEncoderAudioCelt::Stop() {
  LogInfo(LOG_OBJ, "[{}] stop encoding...", kTag);
  return 0;
}

void CEncoderAudioCelt::HandleEvent(const ObjEvent* event) {
  if (event->type != E_AUDIO_DATA) return;
  if (const auto* pcm = EventData<const AudioPkg>(*event)) EncodePcm(*pcm);
}

void CEncoderAudioCelt::EncodePcm(const AudioPkg& pcm) {
  if (pcm.Size == 0) {
    LogDebug(LOG_OBJ, "[{}] Clear audio buffer!", kTag);
    pending_.clear();
    first_time_ = 0;
    AudioPkg empty{.Time = pcm.Time};
    EventToSink(&empty);
    return;
  }
  if (!pcm.Data || !encoder_) return;

  if (first_time_ == 0) first_time_ = pcm.Time;
  pending_.insert(pending_.end(), pcm.Data, pcm.Data + pcm.Size);
  size_t done = 0;
  for (; pending_.size() - done >= frame_bytes_; done += frame_bytes_) {
    const int size = EncodeFrame(pending_.data() + done);
    if (size < 0) {
      LogError(LOG_OBJ, "[{}] celt_encode() failed: {}", kTag, celt_strerror(size));
      continue;
    }
    AudioPkg packet{.Size = static_cast<uint32_t>(size),
                    .Time = first_time_ != 0 ? first_time_ : pcm.Time,
                    .Data = out_buffer_.data()};
    EventToSink(&packet);
    first_time_ = 0;
  }
  pending_.erase(pending_.begin(), pending_.begin() + static_cast<ptrdiff_t>(done));
}

int CEncoderAudioCelt::EncodeFrame(const uint8_t* pcm) {
  // The frame begins where the vector does or whole frames behind it, so it is aligned.
  if (format_.IntegerSamples)
    return celt_encode(encoder_.get(), reinterpret_cast<const int16_t*>(pcm), nullptr,
                       out_buffer_.data(), kMaxPacket);
  return celt_encode_float(encoder_.get(), reinterpret_cast<const float*>(pcm), nullptr,
                           out_buffer_.data(), kMaxPacket);
}
