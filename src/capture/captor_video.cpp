#include "capture/captor_video.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/logger.h"
#include "transport/socket_stream_virtual.h"

namespace {

constexpr char kTag[] = "Video";
constexpr int kReadSlice = 1;  // seconds between two looks at whether the capture ends

constexpr size_t kSmallRequestSize = 16;

constexpr uint32_t kMaxSide = 4096;
constexpr uint32_t kMaxShortSide = 2160;

// What the viewer says with a token besides "one frame more".
constexpr uint32_t kTokenPlain = 0x12340000;
constexpr uint32_t kTokenIgnored = 0x12340001;  // with overlapping acknowledgements
constexpr uint32_t kTokenScale = 0x12340010;    // up to 0x1234001F
constexpr uint32_t kTokenMonitor = 0x12340020;  // plus the monitor's number
constexpr uint32_t kTokenReconfigure = 0xDEADBEAF;

struct Bitrate {
  int average, maximum;  // kbit/s
};
struct BitrateRow {
  uint32_t min_pixels;
  Bitrate fast, normal;  // from 60 frames a second on, and below
};
struct Quality {
  int qp_min, qp_max;
  float rf_constant;
  std::array<BitrateRow, 4> bitrates;
};

constexpr uint32_t kPixels4k = 3840 * 2160, kPixels1440 = 2560 * 1440, kPixels1080 = 1920 * 1080;

constexpr Quality kBalanced = {23,
                               51,
                               27.0f,
                               {{{kPixels4k, {15000, 22500}, {10000, 15000}},
                                 {kPixels1440, {10000, 15000}, {7500, 11250}},
                                 {kPixels1080, {7500, 11250}, {5000, 7500}},
                                 {0, {5000, 7500}, {3500, 5250}}}}};
constexpr Quality kSharp = {10,
                            31,
                            18.0f,
                            {{{kPixels4k, {23000, 34500}, {15000, 22500}},
                              {kPixels1440, {15000, 22500}, {10000, 15000}},
                              {kPixels1080, {10000, 15000}, {7500, 11250}},
                              {0, {7500, 11250}, {5000, 7500}}}}};
constexpr Quality kSmall = {27,
                            51,
                            31.0f,
                            {{{kPixels4k, {10000, 15000}, {7500, 11250}},
                              {kPixels1440, {7500, 11250}, {5000, 7500}},
                              {kPixels1080, {5000, 7500}, {3500, 5250}},
                              {0, {3500, 5250}, {2000, 3000}}}}};
constexpr Quality kFullColour = {10,
                                 31,
                                 18.0f,
                                 {{{kPixels4k, {27000, 40500}, {18000, 27000}},
                                   {kPixels1440, {18000, 27000}, {12000, 18000}},
                                   {kPixels1080, {12000, 18000}, {9000, 13500}},
                                   {0, {9000, 13500}, {6000, 9000}}}}};

const Quality& QualityOf(uint32_t encoder_profile) {
  switch (encoder_profile) {
    case 1:
      return kSharp;
    case 2:
      return kSmall;
    case 3:
    case 4:
      return kFullColour;
    default:
      return kBalanced;
  }
}

uint32_t Even(float value) { return static_cast<uint32_t>(value) & ~1u; }

}  // namespace

void CaptorVideo::Bind(std::shared_ptr<CEnvData> env_data, uint32_t display_index,
                       bool cursor_blending) {
  env_data_ = std::move(env_data);
  display_index_ = display_index;
  cursor_blending_ = cursor_blending;
}

void CaptorVideo::HandleEvent(const ObjEvent* event) {
  if (event->type != E_VIDEO_BITRATE) return;
  if (const auto* request = EventData<const uint64_t>(*event)) bitrate_request_ = *request;
}

int CaptorVideo::Init() {
  SetCursorBlendingCap();
  return 0;
}

int CaptorVideo::Start() {
  if (!env_data_) return 1;
  const VideoCfg cfg = env_data_->GetVideoCfg(display_index_);
  video_config_ = {};
  video_config_.SrcWidth = video_config_.DstWidth = static_cast<uint32_t>(cfg.box.width);
  video_config_.SrcHeight = video_config_.DstHeight = static_cast<uint32_t>(cfg.box.height);
  video_config_.ScaleRatio = 1.0f;
  bitrate_applied_ = bitrate_request_;
  env_data_->ReturnPlaces(display_index_);
  video_stream_ = env_data_->video_stream_;
  return video_stream_ ? 0 : 1;
}

int CaptorVideo::GetFpsClass() const {
  return env_data_ && env_data_->GetVideoCfg(display_index_).fps > 30 ? 6 : 3;
}

bool CaptorVideo::LimitResolution(uint32_t width, uint32_t height) {
  VideoConfig& config = video_config_;
  config.DstWidth = config.SrcWidth;
  config.DstHeight = config.SrcHeight;
  config.ScaleRatio = 1.0f;
  if (width <= kMaxSide && height <= kMaxSide && width * height <= kMaxSide * kMaxShortSide)
    return false;

  const auto w = static_cast<float>(width);
  const auto h = static_cast<float>(height);
  const auto source_width = static_cast<float>(config.SrcWidth);
  const auto source_height = static_cast<float>(config.SrcHeight);
  if (width > height) {
    config.DstWidth = kMaxSide;
    config.DstHeight = Even(h / (w / kMaxSide));
    config.ScaleRatio = source_width / kMaxSide;
    if (config.DstHeight > kMaxShortSide) {
      config.DstHeight = kMaxShortSide;
      config.DstWidth = Even(w / (h / kMaxShortSide));
      config.ScaleRatio = source_width / static_cast<float>(config.DstWidth);
    }
  } else {
    config.DstHeight = kMaxSide;
    config.DstWidth = Even(w / (h / kMaxSide));
    config.ScaleRatio = source_height / kMaxSide;
    if (config.DstWidth > kMaxShortSide) {
      config.DstHeight = kMaxShortSide;
      config.DstWidth = Even(w / (h / kMaxShortSide));
      config.ScaleRatio = source_height / kMaxShortSide;
    }
  }
  return true;
}

void CaptorVideo::ScaleDestination() {
  VideoConfig& config = video_config_;
  config.DstWidth = Even(static_cast<float>(config.SrcWidth) / config.ScaleRatio);
  config.DstHeight = Even(static_cast<float>(config.SrcHeight) / config.ScaleRatio);
}

void CaptorVideo::ResolutionChange(int width, int height) {
  LogInfo(LOG_QMF, "[{}] [{}, {}] ResolutionChange({}, {})", kTag, session_index(), display_index_,
          width, height);
  VideoConfig& config = video_config_;
  config.CurWidth = config.SrcWidth = static_cast<uint32_t>(width);
  config.CurHeight = config.SrcHeight = static_cast<uint32_t>(height);
  env_data_->SetCurDim({width, height}, display_index_);
  if (LimitResolution(config.SrcWidth, config.SrcHeight)) {
    LogInfo(LOG_QMF, "[{}] [{}, {}] Resolution {}x{} is limited by {}x{}, scale down to {}x{}",
            kTag, session_index(), display_index_, width, height, kMaxSide, kMaxShortSide,
            config.DstWidth, config.DstHeight);
  }
  ScaleDestination();

  const uint32_t profile = env_data_->encoder_profile_;
  const Quality& quality = QualityOf(profile);
  config.Csp = profile == 3 ? VIDEO_CSP_I444 : VIDEO_CSP_I420;
  config.QpMin = quality.qp_min;
  config.QpMax = quality.qp_max;
  config.RfConstant = quality.rf_constant;
  const uint32_t pixels = config.SrcWidth * config.SrcHeight;
  const bool fast = env_data_->GetVideoCfg(display_index_).fps >= 60;
  for (const BitrateRow& row : quality.bitrates) {
    if (pixels < row.min_pixels) continue;
    const Bitrate& bitrate = fast ? row.fast : row.normal;
    config.AvgBitrate = bitrate.average;
    config.MaxBitrate = bitrate.maximum;
    break;
  }
  LogDebug(LOG_QMF, "[{}] AvgBitrate: {}, MaxBitrate: {}", kTag, config.AvgBitrate,
           config.MaxBitrate);
  publish_config_ = true;
}

void CaptorVideo::SendFrame(MediaPkg* package) {
  if (std::exchange(publish_config_, false)) {
    // Queued for the encoder's own thread, which reads the record before it answers this
    // frame; until then nobody changes it.
    video_config_.CfgAction = VIDEO_CFG_APPLY | VIDEO_CFG_RESET;
    ObjEvent event = MakeDataEvent(E_VIDEO_RECONFIG, &video_config_);
    SendSignal("VideoReconfig", &event, true);
  }
  EventToSink(package);
}

bool CaptorVideo::ReadViewer(void* buffer, size_t size, const std::function<bool()>& give_up) {
  auto* bytes = static_cast<uint8_t*>(buffer);
  while (size > 0) {
    if (Stopping() || ThreadInterrupted()) return false;
    if (give_up && bytes == buffer && give_up()) return false;
    const ssize_t count = video_stream_->recv(bytes, size, kReadSlice);
    if (count < 0 || (count == 0 && !video_stream_->connected())) return false;
    bytes += count;
    size -= static_cast<size_t>(count);
  }
  return true;
}

bool CaptorVideo::ReadSmallRequest() {
  std::array<uint8_t, kSmallRequestSize> request{};
  if (!ReadViewer(request.data(), request.size())) {
    LogNetworkError("recv small req from QMC error", -1);
    return false;
  }
  ByteReader reader(request.data(), request.size());
  for (const char* name : {"source", "destination"}) {
    const int left = reader.U16Le(), top = reader.U16Le();
    const int right = reader.U16Le(), bottom = reader.U16Le();
    LogDebug(LOG_OBJ, "[{}] [{}, {}] {}: ({}, {}) ({}, {})", kTag, session_index(), display_index_,
             name, left, top, right, bottom);
  }
  return true;
}

bool CaptorVideo::ViewerAsks() const {
  const CEnvData& session = *env_data_;
  if (session.flow_control_ || !video_stream_) return false;
  // With overlapping acknowledgements some plain tokens always lie before it.
  std::array<uint8_t, 512> ahead;
  const ssize_t count = video_stream_->peek(ahead.data(), ahead.size());
  ByteReader reader(ahead.data(), static_cast<size_t>(std::max<ssize_t>(count, 0)));
  while (reader.left() >= sizeof(uint32_t)) {
    const uint32_t token = reader.U32Le();
    if (token != kTokenPlain && !(token == kTokenIgnored && session.overlapping_ack_)) return true;
    if (session.overlapping_ack_ && session.multi_video_stream_) reader.Skip(4);
    if (session.small_screen_) reader.Skip(kSmallRequestSize);
  }
  return false;
}

void CaptorVideo::ApplyScaleToken(CEnvData& session, uint32_t token, uint32_t display) {
  LogInfo(LOG_OBJ, "[{}] [{}, {}] token = 0x{:x}", kTag, session_index(), display_index_, token);
  const auto scale = [this](float wanted) {
    LimitResolution(video_config_.SrcWidth, video_config_.SrcHeight);  // gives the least ratio
    video_config_.ScaleRatio = std::max(video_config_.ScaleRatio, wanted);
  };
  switch (token) {
    case 0x12340011:
      scale(1.0f);
      session.UseSharpFps(display);
      break;
    case 0x12340012:
      scale(1.5f);
      session.UseSmoothFps(display);
      break;
    case 0x12340013:
      scale(2.0f);
      session.UseSmoothFps(display);
      break;
    default:
      break;
  }
  ScaleDestination();
}

bool CaptorVideo::ReadToken(CEnvData& session, uint32_t display, uint32_t* token, bool* placed) {
  std::array<uint8_t, 4> bytes;
  const char* failure = nullptr;
  const bool read = ReadViewer(bytes.data(), bytes.size(),
                               [&] { return *placed = session.TakePlace(display, GetFpsClass()); });
  if (*placed) return true;
  if (!read)
    failure = "recv ack (token) from QMC error";
  else if (uint32_t id;
           session.overlapping_ack_ && session.multi_video_stream_ && !ReadViewer(&id, sizeof id))
    failure = "recv ack (display_id) from QMC error";
  if (failure) {
    if (!Stopping()) LogNetworkError(failure, -1);
    LogError(LOG_OBJ, "[{}] [{}, {}] error - read ack. ret: {}", kTag, session_index(),
             display_index_, -1);
    return false;
  }
  *token = ByteReader(bytes.data(), bytes.size()).U32Le();
  session.FreePlace();
  return !session.small_screen_ || ReadSmallRequest();
}

int CaptorVideo::OnSourceMsg(const std::shared_ptr<CEnvData>& session, uint32_t display) {
  if (!session) return -1;
  if (session->flow_control_) {
    publish_config_ |= std::exchange(reconfig_pending_, false);
    return 0;
  }
  for (bool placed = false; !placed;) {
    uint32_t token = kTokenPlain;  // which a picture counts as that need not wait for one
    if (!ReadToken(*session, display, &token, &placed)) return -1;
    ApplyToken(*session, display, token);
  }
  return 0;
}

void CaptorVideo::ApplyToken(CEnvData& session, uint32_t display, uint32_t token) {
  LogTrace(LOG_OBJ, "[{}] [{}, {}] get sync ack: 0x{:x}...", kTag, session_index(), display_index_,
           token);

  if (token > kTokenMonitor && token != kTokenReconfigure) {
    // Queued: the switch rebuilds the session's captors, this one among them.
    ObjEvent event{.type = E_SWITCH_MONITOR, .arg = static_cast<int32_t>(token - kTokenMonitor)};
    SendSignal("monitor_switch", &event, true);
  }
  const uint64_t bitrate = bitrate_request_;
  const bool bitrate_changed = std::exchange(bitrate_applied_, bitrate) != bitrate;
  if ((token & 0xFFFFFFF0) == kTokenScale) ApplyScaleToken(session, token, display);

  if (token == kTokenPlain) {
    if (std::exchange(reconfig_pending_, false)) {
      publish_config_ = true;
      LogScale();
    } else if (bitrate_changed) {
      publish_config_ = true;
      LogInfo(LOG_OBJ, "[{}] [{}, {}] Change encoder bitrate: {}", kTag, session_index(),
              display_index_, static_cast<uint32_t>(bitrate));
    }
    return;
  }
  reconfig_pending_ = false;
  const bool ignored =
      (token == kTokenIgnored && session.overlapping_ack_) || (token & 0xFFFFFFF0) == kTokenMonitor;
  if (!ignored) {
    publish_config_ = true;
    LogScale();
  }
}

void CaptorVideo::LogScale() const {
  const VideoConfig& config = video_config_;
  LogInfo(LOG_OBJ, "[{}] [{}, {}] src = {}x{}, dst = {}x{}, cur = {}x{}", kTag, session_index(),
          display_index_, config.SrcWidth, config.SrcHeight, config.DstWidth, config.DstHeight,
          config.CurWidth, config.CurHeight);
}
