#include "media/captor_audio_pulse.h"

#include <algorithm>
#include <thread>

#include "base/logger.h"
#include "base/process.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "media/pulse_audio.h"

namespace {

using std::chrono::milliseconds;

constexpr char kTag[] = "CaptorPulseAudio";
constexpr char kClientName[] = "Quillmere Remote Streamer";

constexpr int kJoinLimit = 3000;  // ms
constexpr milliseconds kRequestLimit(3000);
constexpr milliseconds kRetry(1000);
constexpr milliseconds kLongestRetry(2000);
constexpr milliseconds kPoll(100);
constexpr pa_usec_t kFragment = 100 * PA_USEC_PER_MSEC;

// A server begins with sound from before the capture, and more so when it has just come back.
constexpr milliseconds kSkipAfterPause(2000);
constexpr milliseconds kSkipLater(100);

constexpr uint32_t kChannels = 2;
constexpr uint32_t kDefaultRate = 44100;
constexpr uint32_t kFallbackRate = 48000;
constexpr uint32_t kPacketsPerSecond = 50;

/// The codec takes 32 to 96 kHz and packets of an even count of samples up to 1024.
bool CodecTakes(uint32_t rate) {
  return rate >= 32000 && rate <= 51200 && rate % (2 * kPacketsPerSecond) == 0;
}

}  // namespace

CaptorAudioPulseAudio::~CaptorAudioPulseAudio() { CaptorAudioPulseAudio::Stop(); }

int CaptorAudioPulseAudio::Init() {
  CBaseThread::Init(0);
  loop_.reset(pa_mainloop_new());
  if (!loop_) return 1;
  const bool connected = Connect();
  const uint32_t rate = connected ? source_rate_ : kDefaultRate;
  format_ = {.SampleRate = rate,
             .BytesPerSample = 2,
             .Channels = kChannels,
             .BytesPerFrame = 2 * kChannels,
             .SamplesPerPacket = rate / kPacketsPerSecond,
             .IntegerSamples = 1};
  return 0;
}

int CaptorAudioPulseAudio::Start() {
  if (CBaseThread::Start() == 0) return 0;
  LogError(LOG_OBJ, "[{}] CBaseThread start fail", kTag);
  return 3;
}

int CaptorAudioPulseAudio::Stop() {
  CBaseThread::Stop();
  Join(kJoinLimit);
  if (!running()) {  // else it still does this by itself
    Disconnect();
    Unmute();
  }
  return 0;
}

void CaptorAudioPulseAudio::Run() {
  SetThreadName("CapPulseAudio");
  while (!stop_requested() && !ThreadInterrupted()) {
    const auto screen = ScreenMgr::Instance();
    // A slow viewer may have kept this thread for longer than the pause.
    if (screen && (screen->IsPaused() || (Moved() && context_))) {
      if (context_) {
        LogInfo(LOG_OBJ, "[{}] Paused, disconnecting PulseAudio server", kTag);
        Disconnect();
        Unmute();
        skip_ = kSkipAfterPause;
      }
      Sleep(kRetry);
    } else if (context_) {
      if (!RunOnce() || restart_ || (server_changed_ && SinkChanged())) Disconnect();
    } else if (Moved() || Clock::now() >= next_try_) {
      if (Moved()) retry_ = kRetry;  // the new user's server may just be starting
      const bool connected = Connect();
      next_try_ = Clock::now() + (connected ? kRetry : retry_);
      retry_ = connected ? kRetry : std::min(2 * retry_, kLongestRetry);
    } else {
      Sleep(kPoll);
    }
  }
  LogInfo(LOG_OBJ, "[{}] Thread stopping...", kTag);
  Disconnect();
  Unmute();
}

bool CaptorAudioPulseAudio::Moved() const {
  const auto screen = ScreenMgr::Instance();
  return screen && screen->GetMoveCount() != move_count_;
}

bool CaptorAudioPulseAudio::Failed(const std::string& what) const {
  if (retry_ == kRetry) LogError(LOG_OBJ, "[{}] {}", kTag, what);
  return false;
}

bool CaptorAudioPulseAudio::Connect() {
  if (retry_ == kRetry) LogInfo(LOG_OBJ, "[{}] Initializing...", kTag);
  if (const auto screen = ScreenMgr::Instance()) move_count_ = screen->GetMoveCount();
  Unmute();  // on the server where it muted: the next line may turn to another user's
  if (!PulseAudio::Instance().SetEnvironmentVariables())
    return Failed("PulseAudio::Instance().SetEnvironmentVariables() failed");
  muting_ = Registry::Instance().ReadBool("MuteServerAudio");
  if (muting_ && !PulseAudio::Instance().Mute()) return false;
  if (ConnectContext() && FindMonitorSource() && StartRecording()) return true;
  Disconnect();
  return false;
}

void CaptorAudioPulseAudio::Unmute() {
  if (std::exchange(muting_, false)) PulseAudio::Instance().Unmute();
}

bool CaptorAudioPulseAudio::ConnectContext() {
  restart_ = false;
  {
    EnvironmentLock lock;  // libpulse looks for the server's address and key there
    const std::string server = PulseAudio::Instance().Server();
    context_.reset(pa_context_new(pa_mainloop_get_api(loop_.get()), kClientName));
    if (!context_ || pa_context_connect(context_.get(), server.empty() ? nullptr : server.c_str(),
                                        PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
      return Failed(std::string("pa_context_connect() failed: ") + ErrorText());
  }
  if (!RunUntil([this] { return pa_context_get_state(context_.get()) == PA_CONTEXT_READY; }))
    return Failed("Bad context!");
  pa_context_set_subscribe_callback(
      context_.get(),
      [](pa_context*, pa_subscription_event_type_t event, uint32_t, void* data) {
        auto* self = static_cast<CaptorAudioPulseAudio*>(data);
        if ((event & PA_SUBSCRIPTION_EVENT_FACILITY_MASK) == PA_SUBSCRIPTION_EVENT_SERVER)
          self->server_changed_ = true;
        else if ((event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_NEW)
          self->restart_ = true;
      },
      this);
  const auto wanted = static_cast<pa_subscription_mask_t>(
      PA_SUBSCRIPTION_MASK_SERVER | (Registry::Instance().ReadBool("PulseAudioSyncOnNewSourceInput")
                                         ? PA_SUBSCRIPTION_MASK_SINK_INPUT
                                         : PA_SUBSCRIPTION_MASK_NULL));
  return Finish(pa_context_subscribe(context_.get(), wanted, nullptr, nullptr));
}

std::string CaptorAudioPulseAudio::FindDefaultSink() {
  server_changed_ = false;
  std::string name;
  Finish(pa_context_get_server_info(
      context_.get(),
      [](pa_context*, const pa_server_info* info, void* name) {
        if (info && info->default_sink_name)
          *static_cast<std::string*>(name) = info->default_sink_name;
      },
      &name));
  return name;
}

bool CaptorAudioPulseAudio::SinkChanged() {
  const std::string sink = FindDefaultSink();
  server_changed_ |= sink.empty();  // a slow viewer may have kept this thread: ask again
  return !sink.empty() && sink != default_sink_;
}

bool CaptorAudioPulseAudio::FindMonitorSource() {
  default_sink_ = FindDefaultSink();
  monitor_source_.clear();
  source_rate_ = 0;
  if (default_sink_.empty()) return Failed("Failed to find default sink!");
  Finish(pa_context_get_sink_info_by_name(
      context_.get(), default_sink_.c_str(),
      [](pa_context*, const pa_sink_info* info, int, void* data) {
        auto* self = static_cast<CaptorAudioPulseAudio*>(data);
        if (!info || !info->monitor_source_name) return;
        self->monitor_source_ = info->monitor_source_name;
        self->source_rate_ = info->sample_spec.rate;  // the monitor's too
      },
      this));
  if (monitor_source_.empty()) return Failed("Failed to find monitor source name!");
  // The encoder and the viewer keep the format they were told.
  if (format_.SampleRate != 0)
    source_rate_ = format_.SampleRate;
  else if (!CodecTakes(source_rate_))
    source_rate_ = kFallbackRate;
  return true;
}

bool CaptorAudioPulseAudio::StartRecording() {
  const pa_sample_spec spec{.format = PA_SAMPLE_S16LE, .rate = source_rate_, .channels = kChannels};
  stream_.reset(pa_stream_new(context_.get(), kClientName, &spec, nullptr));
  if (!stream_) return Failed(std::string("pa_stream_new() failed: ") + ErrorText());
  pa_stream_set_read_callback(
      stream_.get(),
      [](pa_stream* stream, size_t, void* self) {
        static_cast<CaptorAudioPulseAudio*>(self)->OnRead(stream);
      },
      this);
  constexpr auto kServerDefault = static_cast<uint32_t>(-1);
  const pa_buffer_attr attributes{
      .maxlength = kServerDefault,
      .tlength = kServerDefault,
      .prebuf = kServerDefault,
      .minreq = kServerDefault,
      .fragsize = static_cast<uint32_t>(pa_usec_to_bytes(kFragment, &spec))};
  LogInfo(LOG_OBJ, "[{}] Start recording on device {}, buffer_attr.fragsize set to {}", kTag,
          monitor_source_, attributes.fragsize);
  deliver_from_ = Clock::time_point::max();
  // The server moves recordings to a new default source, which a viewer's microphone becomes.
  constexpr auto kFlags =
      static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
  if (pa_stream_connect_record(stream_.get(), monitor_source_.c_str(), &attributes, kFlags) < 0 ||
      !RunUntil([this] { return pa_stream_get_state(stream_.get()) == PA_STREAM_READY; }))
    return Failed(std::string("pa_stream_connect_record() failed: ") + ErrorText());
  deliver_from_ = Clock::now() + std::exchange(skip_, kSkipLater);
  return true;
}

void CaptorAudioPulseAudio::Disconnect() {
  if (stream_) {
    pa_stream_set_read_callback(stream_.get(), nullptr, nullptr);
    pa_stream_disconnect(stream_.get());
    stream_.reset();
    SendEmptyPacket();
  }
  if (context_) {
    pa_context_set_subscribe_callback(context_.get(), nullptr, nullptr);
    pa_context_disconnect(context_.get());
    context_.reset();
  }
}

void CaptorAudioPulseAudio::OnRead(pa_stream* stream) {
  const void* data = nullptr;
  size_t size = 0;
  while (pa_stream_readable_size(stream) > 0) {
    if (pa_stream_peek(stream, &data, &size) < 0) {
      LogError(LOG_OBJ, "[{}] pa_stream_peek() failed: {}", kTag, ErrorText());
      return;
    }
    if (size == 0) return;
    if (data && Clock::now() >= deliver_from_) {  // no data: a hole in the recording
      AudioPkg package{.Size = static_cast<uint32_t>(size),
                       .Time = static_cast<uint32_t>(WallClockMs()),
                       .Data = static_cast<const uint8_t*>(data)};
      EventToSink(&package);
    }
    pa_stream_drop(stream);
  }
}

bool CaptorAudioPulseAudio::RunOnce() {
  if (pa_mainloop_prepare(loop_.get(), static_cast<int>(kPoll / std::chrono::microseconds(1))) <
          0 ||
      pa_mainloop_poll(loop_.get()) < 0 || pa_mainloop_dispatch(loop_.get()) < 0)
    return false;
  return PA_CONTEXT_IS_GOOD(pa_context_get_state(context_.get())) &&
         (!stream_ || PA_STREAM_IS_GOOD(pa_stream_get_state(stream_.get())) ||
          pa_stream_get_state(stream_.get()) == PA_STREAM_UNCONNECTED);
}

bool CaptorAudioPulseAudio::RunUntil(const std::function<bool()>& done) {
  const auto end = Clock::now() + kRequestLimit;
  while (!done())
    if (Clock::now() > end || stop_requested() || ThreadInterrupted() || !RunOnce()) return false;
  return true;
}

bool CaptorAudioPulseAudio::Finish(pa_operation* operation) {
  if (!operation) return false;
  const bool done =
      RunUntil([=] { return pa_operation_get_state(operation) != PA_OPERATION_RUNNING; });
  if (!done) pa_operation_cancel(operation);
  pa_operation_unref(operation);
  return done;
}

void CaptorAudioPulseAudio::Sleep(milliseconds time) {
  for (const auto end = Clock::now() + time; !stop_requested() && Clock::now() < end;)
    std::this_thread::sleep_for(kPoll);
}

const char* CaptorAudioPulseAudio::ErrorText() const {
  return context_ ? pa_strerror(pa_context_errno(context_.get())) : "no memory";
}
