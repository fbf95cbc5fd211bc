#include "media/captor_audio.h"

#include "base/logger.h"

namespace {
constexpr char kTag[] = "CaptorAudioDummy";
constexpr int kJoinLimit = 3000;  // ms
}  // namespace

void CaptorAudio::SendEmptyPacket() {
  AudioPkg package{.Time = static_cast<uint32_t>(WallClockMs())};
  EventToSink(&package);
}

int CaptorAudioDummy::Init() {
  format_ = {.SampleRate = 48000,
             .BytesPerSample = 2,
             .Channels = 2,
             .BytesPerFrame = 4,
             .SamplesPerPacket = 960,
             .IntegerSamples = 1};
  return CBaseThread::Init(0);
}

int CaptorAudioDummy::Start() {
  if (CBaseThread::Start() == 0) return 0;
  LogError(LOG_OBJ, "[{}] CBaseThread start fail", kTag);
  return 3;
}

int CaptorAudioDummy::Stop() {
  CBaseThread::Stop();
  Join(kJoinLimit);
  return 0;
}

void CaptorAudioDummy::Run() {
  SetThreadName("CapAudioDummy");
  LogDebug(LOG_OBJ, "[{}] start capturing...", kTag);
  if (!stop_requested()) SendEmptyPacket();
  LogInfo(LOG_OBJ, "[{}] stop capturing ... ", kTag);
}
