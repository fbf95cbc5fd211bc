#include "capture/screen_captor.h"

#include <algorithm>
#include <mutex>
#include <thread>
#include <utility>

#include "base/geometry.h"
#include "base/logger.h"
#include "capture/screen_mgr.h"

namespace {

using std::chrono::milliseconds;

constexpr char kTag[] = "ScreenCaptor";
constexpr milliseconds kRetry(100);
constexpr milliseconds kReconnect(1000);
constexpr milliseconds kDefaultInterval(66);  // without a frame rate
constexpr milliseconds kIdleInterval(1000);   // between frames of a screen that doesn't change
constexpr milliseconds kLook(20);             // for the pointer and the viewer, meanwhile
constexpr int kJoinLimit = 3000;              // ms

}  // namespace

ScreenCaptor::ScreenCaptor(CBaseObj* parent, std::string thread_name)
    : CaptorVideo(parent), thread_name_(std::move(thread_name)) {
  SetOwnThread(true);
  frame_event_.Init();
}

int ScreenCaptor::Init() {
  CaptorVideo::Init();
  return CBaseThread::Init(0);
}

int ScreenCaptor::Start() {
  if (const int result = CaptorVideo::Start(); result != 0) {
    LogError(LOG_OBJ, "[{}] [{}, {}] CaptorStart fail", kTag, session_index(), display_index_);
    return result;
  }
  if (CBaseThread::Start() != 0) {
    LogError(LOG_OBJ, "[{}] [{}, {}] CBaseThread start fail", kTag, session_index(),
             display_index_);
    return 1;
  }
  return 0;
}

int ScreenCaptor::Stop() {
  CaptorVideo::Stop();
  CBaseThread::Stop();
  frame_event_.Set();
  Join(kJoinLimit);
  return 0;
}

void ScreenCaptor::HandleEvent(const ObjEvent* event) {
  switch (event->type) {
    case E_MEDIA_CONSUMED:  // on the encoder's thread
      if (frame_out_.exchange(false)) frame_event_.Set();
      break;
    case E_VIDEO_ENCODER_PROFILE:
    case E_SWITCH_MONITOR:  // the next pass looks at the monitor anyway
      reinit_pending_ = true;
      break;
    default:
      CaptorVideo::HandleEvent(event);
  }
}

void ScreenCaptor::Run() {
  SetThreadName((thread_name_ + std::to_string(display_index_)).c_str());
  MonitorView monitor;
  const Clock::time_point start = next_tick_ = Clock::now();
  while (!stop_requested()) {
    if (!DisplayReady()) continue;
    WaitForTick();
    while (ProcessEvent()) {
    }
    if (!GetMonitor(&monitor)) {
      LogError(LOG_QMF, "[{}] [{}, {}] Failed to get monitor info", kTag, session_index(),
               display_index_);
      Sleep(kRetry);
      continue;
    }
    if (monitor != monitor_) TakeMonitor(monitor);
    if (reinit_pending_.exchange(false)) PublishConfig();
    if (!CaptureFrame()) break;
  }

  const auto ms =
      std::max<int64_t>(std::chrono::duration_cast<milliseconds>(Clock::now() - start).count(), 1);
  const uint64_t frames = env_data_->GetVideoCfg(display_index_).packets;
  LogDebug(LOG_QMF, "[{}] [{}, {}] {} frames in {} milliseconds, average FPS: {}", kTag,
           session_index(), display_index_, frames, ms,
           static_cast<double>(frames) * 1000.0 / static_cast<double>(ms));
  LogInfo(LOG_QMF, "[{}] [{}, {}] Stop capturing...", kTag, session_index(), display_index_);
  if (display_index_ == 0 && !stop_requested()) {
    ObjEvent exit{.type = E_EXIT};
    SendSignal("Exit", &exit, true);
  }
}

bool ScreenCaptor::DisplayLeft() const {
  auto screen = ScreenMgr::Instance();
  return !screen || screen->IsPaused() || screen->GetMoveCount() != move_count_;
}

bool ScreenCaptor::DisplayReady() {
  if (!DisplayLeft() && DisplayOpen()) return true;
  auto paused = [] {
    auto screen = ScreenMgr::Instance();
    return !screen || screen->IsPaused();
  };
  LogTrace(LOG_QMF, "[{}] [{}, {}] sleeping, IsPaused() = {}, display open = {}", kTag,
           session_index(), display_index_, paused(), DisplayOpen());
  if (paused()) {
    CloseDisplay();
    Sleep(kRetry);
    return false;
  }
  // Asked first: who moves meanwhile moves again.
  if (auto screen = ScreenMgr::Instance()) move_count_ = screen->GetMoveCount();
  if (OpenDisplay())
    reinit_pending_ = true;
  else
    Sleep(kReconnect);
  return false;
}

bool ScreenCaptor::GetMonitor(MonitorView* monitor) {
  auto screen = ScreenMgr::Instance();
  if (!screen) return false;
  int32_t id = 0;  // the active monitor; also for a viewer who could not tell pictures apart
  if (screen->IsMultiWindowMode() && env_data_->multi_video_stream_)
    id = static_cast<int32_t>(display_index_) + 1;
  else if (display_index_ != 0)
    return false;
  if (!screen->GetMonitorView(id, monitor)) return false;
  monitor_id_ = monitor->id;
  return true;
}

void ScreenCaptor::TakeMonitor(const MonitorView& monitor) {
  const bool resized = monitor.id != monitor_.id || monitor.width != monitor_.width ||
                       monitor.height != monitor_.height;
  monitor_ = monitor;
  if (resized) reinit_pending_ = true;
}

void ScreenCaptor::PublishConfig() {
  const int width = static_cast<int>(monitor_.width);
  const int height = static_cast<int>(monitor_.height);
  env_data_->SetCurDim({width, height}, display_index_);
  const VideoSize box = env_data_->GetVideoCfg(display_index_).box;
  MonitorBorderInfo border;
  FitSizeKeepAspect(width, height, box.width, box.height, &border.scaled_width,
                    &border.scaled_height);
  CenterOffset(border.scaled_width, border.scaled_height, box.width, box.height, &border.border_x,
               &border.border_y);

  ResolutionChange(width, height);
  border.scale_x = border.scale_y = video_config_.ScaleRatio;
  if (auto screen = ScreenMgr::Instance()) screen->SetMonitorBorderInfo(monitor_.id, border);
  LogDebug(LOG_QMF, "[{}] Enable VIDEO_TYPE_HEADER_REINIT bit", kTag);
  frame_type_ |= VIDEO_TYPE_HEADER_REINIT;
}

void ScreenCaptor::Sleep(milliseconds time) {
  for (const auto end = Clock::now() + time; !stop_requested();) {
    const auto left = end - Clock::now();
    if (left <= Clock::duration::zero()) return;
    std::this_thread::sleep_for(std::min<Clock::duration>(left, kRetry));
  }
}

void ScreenCaptor::WaitForTick() {
  const int fps = env_data_->GetVideoCfg(display_index_).fps;
  const milliseconds interval = fps > 0 ? milliseconds(1000 / fps) : kDefaultInterval;
  const auto now = Clock::now();
  if (next_tick_ > now) {
    Sleep(std::min(std::chrono::ceil<milliseconds>(next_tick_ - now), interval));
    next_tick_ += interval;  // keeps the rate although sleeps end late
  } else {
    next_tick_ = now + interval;
  }

  const auto step = std::max(interval, milliseconds(1));
  const auto pause = std::min(step * repeats_, kIdleInterval - interval);
  if (repeats_ == 0 || pause <= milliseconds(0)) return;
  const auto end = Clock::now() + pause;
  const auto wanted = [this] {
    while (ProcessEvent()) {
    }
    return reinit_pending_ || Changed(monitor_, cursor_blending_) || ViewerAsks();
  };
  while (!stop_requested() && Clock::now() < end && !wanted()) WaitForChange(kLook);
  next_tick_ = Clock::now() + interval;
}

bool ScreenCaptor::CaptureFrame() {
  std::unique_lock hand_over(env_data_->frame_mutex_, std::defer_lock);
  while (!hand_over.try_lock_for(kRetry))
    if (stop_requested()) return false;
  if (OnSourceMsg(env_data_, display_index_) != 0) return false;

  // The picture is read only now, so the viewer gets what is on the screen after its token. The
  // wait for it may have been long.
  MonitorView monitor;
  if (DisplayLeft() || !GetMonitor(&monitor) || monitor != monitor_) {
    env_data_->ReturnPlace(display_index_);
    return true;
  }
  const bool with_pointer = cursor_blending_;
  // Drivers are known that tell of a change before it can be read, or never.
  const bool changed = Changed(monitor_, with_pointer);
  if (!changed && repeats_ == 0) still_.assign(frame_pkg_.data, frame_pkg_.data + frame_pkg_.size);
  const uint8_t* picture = Grab(monitor_, with_pointer);
  if (!picture) {
    env_data_->ReturnPlace(display_index_);
    hand_over.unlock();
    if (!std::exchange(no_image_logged_, true))
      LogWarning(LOG_QMF, "[{}] [{}, {}] No image for screen...", kTag, session_index(),
                 display_index_);
    Sleep(kRetry);
    return true;
  }
  no_image_logged_ = false;
  const bool repeated = !changed && std::equal(still_.begin(), still_.end(), picture);
  if (!changed && !repeated && repeats_ > 1) MissedChange();  // else it was told too early
  repeats_ = repeated ? repeats_ + 1 : 0;

  frame_pkg_.display_id = monitor_id_;
  frame_pkg_.size = uint64_t{monitor_.width} * monitor_.height * kBytesPerPixel;
  frame_pkg_.data = picture;
  frame_pkg_.type = std::exchange(frame_type_, 0);
  if (video_config_.Csp == VIDEO_CSP_I444) frame_pkg_.type |= VIDEO_TYPE_YUV444;
  frame_pkg_.repeated = repeated;
  frame_out_ = true;
  SendFrame(&frame_pkg_);
  hand_over.unlock();
  while (frame_out_ && !stop_requested() && !ThreadInterrupted()) frame_event_.Wait();
  return true;
}
