#include "media/encoder_video.h"

#include <string>
#include <utility>

#include "base/logger.h"
#include "envdata/env_data.h"

namespace {
constexpr char kTag[] = "VideoEnc";
constexpr int kJoinLimit = 3000;       // ms
constexpr uint8_t kBitsPerPixel = 32;  // what captors deliver, whatever the screen's depth
}  // namespace

CEncoderVideo::CEncoderVideo(CBaseObj* parent, const char* thread_name, bool hardware)
    : CEncoder(parent), thread_name_(thread_name), hardware_(hardware), filter_(nullptr) {
  SetOwnThread(true);
  frame_event_.Init();
  filter_.SetSource(this);
}

void CEncoderVideo::Bind(std::shared_ptr<CEnvData> env_data, uint32_t encoder_index) {
  env_data_ = std::move(env_data);
  encoder_index_ = encoder_index;
  filter_.set_index(static_cast<int>(encoder_index));
}

uint32_t CEncoderVideo::session_index() const {
  return env_data_ ? env_data_->session_index_.load() : 0;
}

int CEncoderVideo::Init() { return CBaseThread::Init(0) == 0 && Load() ? 0 : 5; }

int CEncoderVideo::Start() {
  if (CBaseThread::Start() != 0)
    LogError(LOG_OBJ, "[{}] [{}, {}] CBaseThread start fail", kTag, session_index(),
             encoder_index_);
  return 0;
}

int CEncoderVideo::Stop() {
  CBaseThread::Stop();
  frame_event_.Set();
  Join(kJoinLimit);
  if (!running()) Release();
  return 0;
}

void CEncoderVideo::HandleEvent(const ObjEvent* event) {
  switch (event->type) {
    case E_MEDIA_CONSUMED:  // the filter has read the picture
      EventToSource();
      break;
    case E_VIDEO_RECONFIG:
      if (const auto* config = EventData<const VideoConfig>(*event)) {
        filter_.HandleEvent(event);
        Configure(*config);
      }
      break;
    case E_MEDIA_DATA: {
      const auto* frame = EventData<const MediaPkg>(*event);
      frame_ = frame ? *frame : MediaPkg{};
      if (frame) frame_event_.Set();
      break;
    }
    default:
      break;
  }
}

void CEncoderVideo::Configure(const VideoConfig& config) {
  LogDebug(LOG_OBJ, "[{}] [{}, {}] E_VIDEO_RECONFIG {}x{}", kTag, session_index(), encoder_index_,
           config.DstWidth, config.DstHeight);
  converted_ = false;
  if (config.CfgAction & VIDEO_CFG_RESET) {
    Release();
    apply_failed_ = false;
  }
  if (config.CfgAction & VIDEO_CFG_APPLY) {
    Release();
    apply_failed_ = !Apply(config);
  }
}

void CEncoderVideo::Run() {
  SetThreadName((thread_name_ + std::to_string(encoder_index_)).c_str());
  int result = 0;
  while (result >= 0) {
    frame_event_.Wait();
    if (stop_requested() || ThreadInterrupted()) break;
    // All of them, so that filter and planes fit the picture that comes with them.
    while (ProcessEvent()) {
    }
    result = EncodePending();
  }
  LogInfo(LOG_OBJ, "[{}] [{}, {}] stop encoding...", kTag, session_index(), encoder_index_);
  ReportEnd(result);
}

void CEncoderVideo::ReportEnd(int result) {
  if (hardware_ && result < 0) {
    ObjEvent error{.type = E_VIDEO_ENC_ERROR};
    SendSignal("VideoEncError", &error, true);
    return;
  }
  // A session goes on without a further monitor, and with the encoder that replaces this one.
  if (encoder_index_ != 0 || stop_requested()) return;
  ObjEvent exit{.type = E_EXIT, .arg = result};
  SendSignal("Exit", &exit, true);
}

int CEncoderVideo::EncodePending() {
  // The captor may bring the next picture as soon as it has its answer.
  const MediaPkg frame = std::exchange(frame_, {});
  if (!frame.data) return 0;
  uint8_t* const* planes = Planes();
  if (!planes) {
    // Without an answer the captor would wait for ever, and no new configuration would come.
    if (!apply_failed_) return 0;
    EventToSource();
    return hardware_ ? -1 : 0;
  }
  packet_.display_id = frame.display_id;
  packet_.type = frame.type;
  if (frame.repeated && converted_ && KeepsPlanes()) {
    EventToSource();
  } else if (converted_ = filter_.FilterDo(kBitsPerPixel, frame.data, planes) == 0; !converted_) {
    EventToSource();
    return 0;
  }
  return Encode();
}

void CEncoderVideo::SendPacket(const uint8_t* data, size_t size) {
  packet_.data = data;
  packet_.size = size;
  EventToSink(&packet_);
  env_data_->UpdateVideoCfg(encoder_index_, [](VideoCfg& cfg) {
    ++cfg.packets;
    if (cfg.owed > 0) --cfg.owed;
  });
}
