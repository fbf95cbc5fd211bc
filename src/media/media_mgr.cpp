#include "media/media_mgr.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/logger.h"
#include "capture/captor_video.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "envdata/env_data.h"
#include "media/captor_audio.h"
#include "media/encoder_audio.h"
#include "media/encoder_video.h"
#include "media/transport_sink.h"

namespace {

constexpr char kTag[] = "Media";
constexpr int kJoinLimit = 3000;            // ms
constexpr uint32_t kFullColourProfile = 3;  // 4:4:4, which no GPU encodes here
constexpr std::chrono::milliseconds kMonitorsSettle(400);

/// What can capture the active user's desktop.
CaptorKind WantedCaptor() {
  const auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  return session.session_type == "wayland" ? CAPTOR_VIDEO_WAYLAND : CAPTOR_VIDEO_X11;
}

}  // namespace

void CMediaMgr::VideoChain::Start() const {
  encoder->Start();
  captor->Start();
}

void CMediaMgr::VideoChain::Stop() const {
  encoder->Stop();
  captor->Stop();
}

CMediaMgr::CMediaMgr(CBaseObj* parent, std::shared_ptr<CEnvData> env_data)
    : CBaseObj(parent),
      parent_(parent),
      env_data_(std::move(env_data)),
      encoder_choice_((env_data_->pp_config_ & 1) != 0) {}

CMediaMgr::~CMediaMgr() { CMediaMgr::Stop(); }

int CMediaMgr::Init() {
  CBaseThread::Init(0);
  sink_ = std::make_shared<CTransportSink>(this, env_data_);
  ConfigMonitors();
  return 0;
}

void CMediaMgr::Start() { CBaseThread::Start(); }

void CMediaMgr::Run() {
  SetThreadName("MediaMgr");
  {
    std::lock_guard lock(monitor_mutex_);
    if (exiting_ || std::exchange(running_, true)) return;
    for (const VideoChain& chain : Chains()) chain.Start();
  }
  // Only now, because the desktop's sound server may hang.
  if (StartSound()) return;
  const ObjEvent exit{.type = E_EXIT};
  HandleEvent(&exit);
}

std::shared_ptr<CaptorAudio> CMediaMgr::CreateAudioCaptor() {
  if (!env_data_->no_audio_to_client_) {
    auto captor = MediaFactory::CreateAudioCaptor(CAPTOR_AUDIO_PULSE);
    if (captor->Init() == 0) return captor;
    LogError(LOG_OBJ, "[Audio] audio captor init fail");
    LogWarning(LOG_OBJ, "[Audio] audio captor configure fail, run silent mode");
  }
  LogWarning(LOG_OBJ, "[Audio] audio captor configure to dummy");
  auto captor = MediaFactory::CreateAudioCaptor(CAPTOR_AUDIO_DUMMY);
  return captor->Init() == 0 ? captor : nullptr;
}

bool CMediaMgr::StartSound() {
  auto captor = CreateAudioCaptor();
  if (!captor) return false;
  auto encoder = MediaFactory::CreateAudioEncoder(ENCODER_AUDIO_CELT);
  encoder->SetFormat(captor->format());
  if (encoder->Init() != 0) {
    LogError(LOG_OBJ, "[Audio] audio encoder init fail");
    return false;
  }
  captor->SetSink(encoder.get());
  encoder->SetSink(sink_.get());
  if (exiting_) return true;
  sink_->SendAudioFormat(captor->format());

  std::lock_guard lock(monitor_mutex_);
  if (exiting_) return true;
  audio_captor_ = captor;
  audio_encoder_ = encoder;
  encoder->Start();
  captor->Start();
  return true;
}

int CMediaMgr::Stop() {
  exiting_ = true;
  CBaseThread::Stop();
  if (Join(kJoinLimit) == 0) LogInfo(LOG_OBJ, "[{}] Thread joined", kTag);
  std::lock_guard lock(monitor_mutex_);
  if (audio_captor_) audio_captor_->Stop();
  if (audio_encoder_) audio_encoder_->Stop();
  std::vector<VideoChain> chains;
  {
    std::lock_guard chains_lock(chains_mutex_);
    chains.swap(chains_);
  }
  for (const VideoChain& chain : chains) chain.Stop();
  return 0;
}

void CMediaMgr::HandleEvent(const ObjEvent* event) {
  switch (event->type) {
    case E_EXIT:
      if (!exiting_.exchange(true)) {
        LogInfo(LOG_OBJ, "[{}] MediaMgr recv exit event", kTag);
        ObjEvent exit{.type = E_EXIT};
        SendSignal("Exit", &exit, true);
      }
      break;
    case E_SWITCH_MONITOR:
      LogInfo(LOG_OBJ, "[{}] E_SWITCH_MONITOR", kTag);
      ConfigMonitors();
      QueueToCaptors(E_SWITCH_MONITOR);
      break;
    case E_VIDEO_CURSOR_BLENDING:
      show_cursor_ = event->flag != 0;
      LogInfo(LOG_QMF, "[{}] E_VIDEO_CURSOR_BLENDING = {}", kTag, show_cursor_.load());
      if (const auto screen = ScreenMgr::Instance()) screen->SetPortalShowCursor(show_cursor_);
      for (const VideoChain& chain : Chains()) chain.captor->SetCursorBlending(show_cursor_);
      break;
    case E_VIDEO_BITRATE:
      for (const VideoChain& chain : Chains()) chain.captor->HandleEvent(event);
      break;
    case E_TRANSPORT_CONFIG:
      if (sink_) sink_->HandleEvent(event);
      break;
    case E_VIDEO_ENC_ERROR:
      ReplaceEncoders();
      break;
    case E_VIDEO_ENCODER_PROFILE:
      QueueToCaptors(E_VIDEO_ENCODER_PROFILE);
      break;
    default:
      break;
  }
}

void CMediaMgr::QueueToCaptors(int32_t event_type) {
  ObjEvent event{.type = event_type};
  for (const VideoChain& chain : Chains()) chain.captor->PostEvent(&event, true);
}

void CMediaMgr::ConfigMonitors() {
  std::lock_guard lock(monitor_mutex_);
  const auto screen = ScreenMgr::Instance();
  if (!screen || exiting_) return;
  size_t count = 1;
  if (screen->IsMultiWindowMode() && env_data_->multi_video_stream_) {
    std::this_thread::sleep_for(kMonitorsSettle);
    count = std::max<size_t>(screen->GetMonitorCount(true), 1);
  }
  std::vector<VideoChain> chains = Chains();
  LogDebug(LOG_QMF, "[{}] Config number of monitors from {} to {}", kTag, chains.size(), count);

  // Surplus chains end before their configurations do. After a change of user all may have to: the
  // login screen is often of another kind than the desktop.
  const bool fit = !chains.empty() && chains.front().kind == WantedCaptor();
  for (; chains.size() > (fit ? count : 0); chains.pop_back()) {
    chains.back().Stop();
    LogInfo(LOG_OBJ, "[{}] Stopped video chain {}", kTag, chains.size() - 1);
  }
  const std::vector<MonitorInfo> monitors = screen->GetMonitorList();
  std::vector<VideoSize> sizes(count);
  for (size_t i = 0; i < std::min(count, monitors.size()); ++i)
    sizes[i] = {static_cast<int>(monitors[i].width), static_cast<int>(monitors[i].height)};
  env_data_->SetVideoMonitors(sizes);

  const size_t kept = chains.size();
  while (chains.size() < count) {
    auto chain = CreateVideoChain(static_cast<uint32_t>(chains.size()));
    if (!chain) break;  // the session goes on without this monitor
    chains.push_back(*chain);
  }
  {
    std::lock_guard chains_lock(chains_mutex_);
    chains_ = chains;
  }
  if (running_)
    for (size_t i = kept; i < chains.size(); ++i) chains[i].Start();
}

std::optional<CMediaMgr::VideoChain> CMediaMgr::CreateVideoChain(uint32_t index) {
  const CaptorKind kind = WantedCaptor();
  auto captor = MediaFactory::CreateVideoCaptor(kind);
  if (!captor) return {};
  captor->Bind(env_data_, index, show_cursor_);
  captor->Connect("Exit", this);
  if (parent_) captor->Connect("monitor_switch", parent_);
  if (captor->Init() != 0) {
    LogError(LOG_OBJ, "[Video] Failed to init video captor {}", index);
    return {};
  }

  const auto encoder = CreateVideoEncoder(index);
  if (!encoder) return {};
  captor->Connect("VideoReconfig", encoder.get());
  captor->SetSink(encoder.get());
  encoder->SetSource(captor.get());
  encoder->SetSink(sink_.get());
  LogInfo(LOG_OBJ, "[{}] Using video captor {} and encoder {} for monitor {}", kTag, int{kind},
          static_cast<int>(encoder_kind()), index);
  return VideoChain{kind, captor, encoder};
}

std::shared_ptr<CEncoderVideo> CMediaMgr::CreateVideoEncoder(uint32_t index) {
  while (true) {
    const EncoderKind kind = encoder_kind();
    auto encoder = MediaFactory::CreateVideoEncoder(kind);
    encoder->Bind(env_data_, index);
    encoder->Connect("Exit", this);
    encoder->Connect("VideoEncError", this);
    if (encoder->Init() == 0) return encoder;
    if (kind == ENCODER_VIDEO_X264) {
      LogError(LOG_OBJ, "[Video] Failed to init video encoder {}", index);
      return nullptr;
    }
    encoder_choice_.FallBack();
  }
}

void CMediaMgr::ReplaceEncoders() {
  std::lock_guard lock(monitor_mutex_);
  // The choice may have fallen back already, for a monitor that the GPU did not take.
  const auto on_gpu = [](const VideoChain& chain) { return chain.encoder->hardware(); };
  if (exiting_ || std::ranges::none_of(Chains(), on_gpu)) return;
  if (env_data_->encoder_profile_ == kFullColourProfile)
    encoder_choice_.UseSoftware();
  else
    encoder_choice_.FallBack();
  std::vector<VideoChain> chains;
  for (const VideoChain& old : Chains()) {
    old.Stop();
    const auto chain = CreateVideoChain(static_cast<uint32_t>(chains.size()));
    if (!chain) break;
    chains.push_back(*chain);
  }
  {
    std::lock_guard chains_lock(chains_mutex_);
    chains_ = chains;
  }
  if (running_)
    for (const VideoChain& chain : chains) chain.Start();
}

std::vector<CMediaMgr::VideoChain> CMediaMgr::Chains() const {
  std::lock_guard lock(chains_mutex_);
  return chains_;
}

int CMediaMgr::GetCaptorKind() const {
  const auto chains = Chains();
  return chains.empty() ? 0 : chains.front().kind;
}

std::optional<bool> CMediaMgr::GetCursorBlendingCap() const {
  const auto chains = Chains();
  if (chains.empty()) return {};
  return chains.front().captor->cursor_blending_cap();
}

int CMediaMgr::GetFpsClass() const {
  const auto chains = Chains();
  return chains.empty() ? 3 : chains.front().captor->GetFpsClass();
}
