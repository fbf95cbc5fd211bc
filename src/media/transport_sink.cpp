#include "media/transport_sink.h"

#include <algorithm>
#include <array>

#include "base/logger.h"
#include "envdata/env_data.h"
#include "transport/socket_stream_virtual.h"

namespace {

constexpr size_t kMaxPiece = 1024;  // of a picture, in one frame of the transport

/// The numbers in front of a packet, little-endian.
class Header {
 public:
  void Add(uint64_t value) {
    for (int shift = 0; shift < 32; shift += 8)
      bytes_[size_++] = static_cast<uint8_t>(value >> shift);
  }
  const uint8_t* data() const { return bytes_.data(); }
  size_t size() const { return size_; }

 private:
  std::array<uint8_t, 16> bytes_;
  size_t size_ = 0;
};

bool Send(socket_stream_virtual* stream, const void* data, size_t size) {
  return stream && stream->send(data, size) > 0;
}

bool SendInPieces(socket_stream_virtual* stream, const uint8_t* data, size_t size) {
  while (size > 0) {
    const ssize_t sent = stream->send(data, std::min(size, kMaxPiece));
    if (sent <= 0) return false;
    data += sent;
    size -= static_cast<size_t>(sent);
  }
  return true;
}

}  // namespace

CTransportSink::CTransportSink(CBaseObj* parent, std::shared_ptr<CEnvData> env_data)
    : CBaseObj(parent), env_data_(std::move(env_data)) {
  SetOwnThread(true);
}

void CTransportSink::HandleEvent(const ObjEvent* event) {
  switch (event->type) {
    case E_AUDIO_DATA:
      if (const auto* package = EventData<const AudioPkg>(*event)) SendAudio(*package);
      break;
    case E_MEDIA_DATA:
      if (const auto* package = EventData<const MediaPkg>(*event)) SendVideo(*package);
      break;
    case E_TRANSPORT_CONFIG:
      trans_conf_ = true;
      break;
    default:
      break;
  }
}

void CTransportSink::SendAudioFormat(const AudioPcmFormat& format) {
  const uint32_t rate = format.SampleRate;
  const uint32_t bits = format.BytesPerSample * 8;
  const uint32_t samples = format.SamplesPerPacket;
  LogDebug(LOG_OBJ,
           "[Audio] Send audio format: SampleSizeBits({}), NumberOfSamples({}), SampleRate({})",
           bits, samples, rate);
  const auto byte = [](uint32_t value, int shift) { return static_cast<uint8_t>(value >> shift); };
  const uint8_t record[] = {byte(rate, 24), byte(rate, 16), byte(rate, 8),    byte(rate, 0),
                            byte(bits, 8),  byte(bits, 0),  byte(samples, 8), byte(samples, 0)};
  if (!Send(env_data_->audio_stream_.get(), record, sizeof record))
    PostExit("Failed sending audio setting");
}

void CTransportSink::SendAudio(const AudioPkg& package) {
  if (exited_) return;
  uint32_t time = package.Time;
  if (!env_data_->client_av_sync_) {
    if (first_audio_time_ == 0) first_audio_time_ = time;
    time -= first_audio_time_;
  }
  Header header;
  header.Add(package.Size);
  header.Add(time);
  auto* stream = env_data_->audio_stream_.get();
  if (!Send(stream, header.data(), header.size())) return PostExit("Failed sending audio header");
  if (package.Size != 0 && !Send(stream, package.Data, package.Size))
    PostExit("Failed sending audio data");
}

void CTransportSink::SendVideo(const MediaPkg& package) {
  auto* stream = env_data_->video_stream_.get();
  std::lock_guard lock(mutex_);
  // Viewers take the first two numbers as one record with flow control; else each number goes in
  // a frame of its own.
  const uint64_t now = WallClockMs();
  if (env_data_->flow_control_) {
    if (first_video_time_ == 0) first_video_time_ = now;
    Header header;
    header.Add(package.size);
    header.Add(now - first_video_time_);
    if (!Send(stream, header.data(), header.size())) return PostExit("Failed sending video header");
  } else {
    Header header;
    header.Add(package.size);
    if (env_data_->client_av_sync_) header.Add((now & ~uint64_t{1}) | trans_conf_.exchange(false));
    if (env_data_->multi_video_stream_) header.Add(static_cast<uint32_t>(package.display_id));
    if (env_data_->multi_video_type_) header.Add(static_cast<uint32_t>(package.type));
    for (size_t offset = 0; offset < header.size(); offset += 4)
      if (!Send(stream, header.data() + offset, 4)) return PostExit("Failed sending video header");
  }
  if (!SendInPieces(stream, package.data, package.size)) PostExit("Failed sending video");
}

void CTransportSink::PostExit(const char* failure) {
  exited_ = true;
  LogError(LOG_OBJ, "[Video] {}", failure);
  ObjEvent event{.type = E_EXIT};
  SendSignal("Exit", &event, true);
}
