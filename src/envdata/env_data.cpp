#include "envdata/env_data.h"

#include <algorithm>
#include <utility>

#include "base/logger.h"
#include "base/registry.h"

namespace {

constexpr char kTag[] = "Environ";
constexpr uint16_t kFallbackFps = 15;
constexpr uint16_t kDefaultFps = 30;

/// A rate from the settings file; false when the file has none.
bool ReadFps(const char* key, uint16_t* fps) {
  *fps = kDefaultFps;
  if (!Registry::Instance().HasKey(key)) return false;
  *fps = static_cast<uint16_t>(std::clamp(Registry::Instance().ReadInt(key), 0, 0xFFFF));
  return true;
}

}  // namespace

CEnvData::CEnvData() {
  video_cfgs_.push_back({.box = {1024, 768}, .fps = kFallbackFps});
  ReadSettings();
  UseSharpFps(0);
  LogInfo(LOG_OBJ, "[{}] Init FPS: {}", kTag, GetVideoCfg(0).fps);
}

void CEnvData::ReadSettings() {
  sharp_fps_configured_ = ReadFps("SharpFPS", &sharp_fps_);
  if (sharp_fps_configured_) LogInfo(LOG_OBJ, "[{}] Sharp Mode FPS: {}", kTag, sharp_fps_);
  smooth_fps_configured_ = ReadFps("SmoothFPS", &smooth_fps_);
  if (smooth_fps_configured_) LogInfo(LOG_OBJ, "[{}] Smooth Mode FPS: {}", kTag, smooth_fps_);

  auto& registry = Registry::Instance();
  if (registry.HasKey("NoAudioToClient"))
    no_audio_to_client_ = registry.ReadInt("NoAudioToClient", 1) == 1;
}

void CEnvData::DumpFeatures() {
  {
    std::lock_guard lock(video_mutex_);
    for (VideoCfg& cfg : video_cfgs_) cfg.box = current_size_;
  }
  const auto enabled = [this](uint32_t bits, const char* name) {
    const bool on = (features_ & bits) == bits;
    if (on) LogInfo(LOG_OBJ, "[{}] {} enable [*]", kTag, name);
    return on;
  };
  flow_control_ = enabled(FEATURE_FLOW_CONTROL, "flow control");
  client_av_sync_ = enabled(FEATURE_CLIENT_AV_SYNC, "client AV sync");
  client_unicode_key_ = enabled(FEATURE_CLIENT_UNICODE_KEY, "client unicode key");
  enabled(FEATURE_WAN_TRANSPORT, "wan transport");
  command_channel_ = enabled(FEATURE_COMMAND_CHANNEL, "command channel");
  data_channel_ = enabled(FEATURE_DATA_CHANNEL, "data channel");
  data_channel_ack_ = enabled(FEATURE_DATA_CHANNEL_ACK, "data channel ack");
  has_clipboard_ = enabled(FEATURE_CLIPBOARD | FEATURE_DATA_CHANNEL, "clipboard");
  if (has_clipboard_) clipboard_sync_ = true;

  const bool plugin = (features_ & FEATURE_PLUGIN) != 0;
  const uint32_t plugin_id = features_ >> 24;
  square_1024_ = plugin && (plugin_id == 0x07 || plugin_id == 0x09);
  if (square_1024_) UpdateVideoCfg(0, [](VideoCfg& cfg) { cfg.box = {1024, 1024}; });
  overlapping_ack_ = enabled(FEATURE_OVERLAPPING_ACK, "overlapping ack");
  small_screen_ = enabled(FEATURE_SMALL_SCREEN, "Small screen");
  if (features_ & FEATURE_FORCE_SOFTWARE)
    LogInfo(LOG_OBJ, "[{}] force use software captor and encoder [*]", kTag);
  if (plugin) LogInfo(LOG_OBJ, "[{}] plugin (0x{:08x}) is running", kTag, features_ & 0xFF000000);
  enabled(FEATURE_FILE_TRANSFER, "file transfer");
  file_transfer_2_ = enabled(FEATURE_FILE_TRANSFER_2, "file transfer2");
  enabled(FEATURE_REMOTE_PRINT, "remote print");
}

size_t CEnvData::VideoCount() const {
  std::lock_guard lock(video_mutex_);
  return video_cfgs_.size();
}

VideoCfg CEnvData::GetVideoCfg(size_t index) const {
  std::lock_guard lock(video_mutex_);
  return index < video_cfgs_.size() ? video_cfgs_[index] : VideoCfg{};
}

void CEnvData::SetVideoMonitors(const std::vector<VideoSize>& monitors) {
  std::lock_guard lock(video_mutex_);
  for (size_t i = video_cfgs_.size(); i < monitors.size(); ++i) {
    VideoCfg cfg = video_cfgs_.empty() ? VideoCfg{.fps = sharp_fps_} : video_cfgs_.front();
    cfg.box = monitors[i];
    cfg.packets = 0;
    cfg.owed = 0;
    video_cfgs_.push_back(cfg);
  }
  for (size_t i = monitors.size(); i < video_cfgs_.size(); ++i)
    places_taken_ -= video_cfgs_[i].owed;
  video_cfgs_.resize(monitors.size());
}

bool CEnvData::TakePlace(size_t index, int32_t ahead) {
  std::lock_guard lock(video_mutex_);
  const auto streams = static_cast<int32_t>(video_cfgs_.size());
  const int32_t places = overlapping_ack_ ? streams * (ahead + streams) : 0;
  if (places_taken_ >= places || index >= video_cfgs_.size()) return false;
  ++places_taken_;
  ++video_cfgs_[index].owed;
  return true;
}

void CEnvData::FreePlace() {
  std::lock_guard lock(video_mutex_);
  --places_taken_;
}

void CEnvData::ReturnPlace(size_t index) {
  std::lock_guard lock(video_mutex_);
  if (index >= video_cfgs_.size() || video_cfgs_[index].owed == 0) return;
  --video_cfgs_[index].owed;
  --places_taken_;
}

void CEnvData::ReturnPlaces(size_t index) {
  std::lock_guard lock(video_mutex_);
  if (index < video_cfgs_.size()) places_taken_ -= std::exchange(video_cfgs_[index].owed, 0);
}

void CEnvData::UseFps(size_t index, bool smooth) {
  std::lock_guard lock(video_mutex_);
  if (index >= video_cfgs_.size()) return;
  smooth_mode_ = smooth;
  video_cfgs_[index].fps = smooth ? smooth_fps_ : sharp_fps_;
}

void CEnvData::UseSharpFps(size_t index) { UseFps(index, false); }
void CEnvData::UseSmoothFps(size_t index) { UseFps(index, true); }

void CEnvData::SetFps(uint16_t sharp, uint16_t smooth, size_t index) {
  if (sharp == 0) {
    LogError(LOG_OBJ, "[{}] sharp_fps is 0! use fallback value 15", kTag);
    sharp = kFallbackFps;
  }
  if (smooth == 0) {
    LogError(LOG_OBJ, "[{}] smooth_fps is 0! use fallback value 15", kTag);
    smooth = kFallbackFps;
  }
  std::lock_guard lock(video_mutex_);
  if (index >= video_cfgs_.size()) return;
  if (!sharp_fps_configured_) sharp_fps_ = sharp;
  if (!smooth_fps_configured_) smooth_fps_ = smooth;
  video_cfgs_[index].fps = smooth_mode_ ? smooth_fps_ : sharp_fps_;
}

void CEnvData::SetCurDim(VideoSize size, size_t index) {
  if (!UpdateVideoCfg(index, [&](VideoCfg& cfg) { cfg.box = size; }))
    LogError(LOG_OBJ, "[{}] SetCurDim({}) out of range! video_cfgs_.size() = {}", kTag, index,
             VideoCount());
}

std::string CEnvData::gpu_name() const {
  std::lock_guard lock(gpu_mutex_);
  return gpu_name_;
}

void CEnvData::set_gpu_name(std::string name) {
  std::lock_guard lock(gpu_mutex_);
  gpu_name_ = std::move(name);
}
