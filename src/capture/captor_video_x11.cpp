#include "capture/captor_video_x11.h"

#include <libyuv.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <thread>

#include "base/geometry.h"
#include "base/logger.h"
#include "base/text.h"
#include "capture/screen_mgr.h"

namespace {

using std::chrono::milliseconds;

constexpr char kTag[] = "CaptorVideoX11";
constexpr int kBytesPerPixel = 4;
constexpr milliseconds kRetry(100);
constexpr milliseconds kReconnect(1000);
constexpr milliseconds kDefaultInterval(66);  // without a frame rate
constexpr milliseconds kIdleInterval(250);    // between frames of a screen that doesn't change
constexpr milliseconds kLook(20);             // for the pointer and the viewer, meanwhile
constexpr int kJoinLimit = 3000;              // ms

/// Lets the X server open the segment, whatever user it runs as, and nobody else: the
/// segment shows the desktop.
void GiveToServer(Xcb& xcb, int shm_id) {
  ucred server{};
  socklen_t size = sizeof server;
  shmid_ds segment{};
  auto connection = xcb.get_connection();
  if (!connection ||
      getsockopt(xcb_get_file_descriptor(connection.get()), SOL_SOCKET, SO_PEERCRED, &server,
                 &size) < 0 ||
      shmctl(shm_id, IPC_STAT, &segment) < 0)
    return;
  segment.shm_perm.uid = server.uid;
  shmctl(shm_id, IPC_SET, &segment);
}

}  // namespace

bool SharedPicture::Allocate(Xcb& xcb, size_t size) {
  xcb.shm_detach();
  Release();
  const int id = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
  if (id < 0) {
    LogError(LOG_QMF, "[{}] Failed to allocate a System V shared memory segment with size = {}: {}",
             kTag, size, ErrnoToString(errno));
    return false;
  }
  void* address = shmat(id, nullptr, 0);
  const bool mapped = address != reinterpret_cast<void*>(-1);
  if (mapped) {
    data_ = static_cast<uint8_t*>(address);
    size_ = size;
    GiveToServer(xcb, id);
  } else {
    LogError(LOG_QMF, "[{}] Failed to attach shared memory segment (shmid = {}): {}", kTag, id,
             ErrnoToString(errno));
  }
  const bool attached = mapped && xcb.shm_attach(id, false);
  shmctl(id, IPC_RMID, nullptr);  // goes when both sides have let go of it
  if (!attached) Release();
  return attached;
}

void SharedPicture::Release() {
  if (data_) shmdt(data_);
  data_ = nullptr;
  size_ = 0;
}

CaptorVideoX11::CaptorVideoX11(CBaseObj* parent) : CaptorVideo(parent) {
  SetOwnThread(true);
  frame_event_.Init();
}

CaptorVideoX11::~CaptorVideoX11() { CaptorVideoX11::Stop(); }

int CaptorVideoX11::Init() {
  CaptorVideo::Init();
  return CBaseThread::Init(0);
}

int CaptorVideoX11::Start() {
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

int CaptorVideoX11::Stop() {
  CaptorVideo::Stop();
  CBaseThread::Stop();
  frame_event_.Set();
  Join(kJoinLimit);
  return 0;
}

void CaptorVideoX11::HandleEvent(const ObjEvent* event) {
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

void CaptorVideoX11::Run() {
  SetThreadName(("CapVideoX11_" + std::to_string(display_index_)).c_str());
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
  if (display_index_ == 0) {
    ObjEvent exit{.type = E_EXIT};
    SendSignal("Exit", &exit, true);
  }
}

bool CaptorVideoX11::ConnectDisplay() {
  picture_.Release();
  if (auto screen = ScreenMgr::Instance()) move_count_ = screen->GetMoveCount();
  if (!xcb_.connect()) {
    LogError(LOG_QMF, "[{}] [{}, {}] init_xcb: failed to connect X server", kTag, session_index(),
             display_index_);
    return false;
  }
  LogDebug(LOG_QMF, "[{}] [{}, {}] init_xcb: X server connected", kTag, session_index(),
           display_index_);
  // Asked here, because the session may have moved to a server of another depth.
  depth_ = xcb_.get_root_bits_per_pixel() == 8 * kBytesPerPixel ? xcb_.get_root_depth() : 0;
  red_is_high_ = xcb_.get_root_red_mask() > 0xFFFF;
  if (!xcb_.query_xfixes_version())
    LogWarning(LOG_QMF, "[{}] [{}, {}] Missing XFixes extesion!", kTag, session_index(),
               display_index_);
  if (!xcb_.query_shm_version()) {
    LogWarning(LOG_QMF, "[{}] [{}, {}] Missing Xshm extension!", kTag, session_index(),
               display_index_);
    return false;
  }
  watch_.Start();
  return true;
}

bool CaptorVideoX11::DisplayLeft() const {
  auto screen = ScreenMgr::Instance();
  return !screen || screen->IsPaused() || screen->GetMoveCount() != move_count_;
}

bool CaptorVideoX11::DisplayReady() {
  if (!DisplayLeft() && !xcb_.has_error()) return true;
  auto paused = [] {
    auto screen = ScreenMgr::Instance();
    return !screen || screen->IsPaused();
  };
  LogTrace(LOG_QMF, "[{}] [{}, {}] CapVideoX11 sleeping, IsPaused() = {}, has_error() = {}", kTag,
           session_index(), display_index_, paused(), xcb_.has_error());
  if (paused()) {
    xcb_.shm_detach();
    xcb_.disconnect();
    picture_.Release();
    Sleep(kRetry);
  } else if (ConnectDisplay()) {
    reinit_pending_ = true;
  } else {
    Sleep(kReconnect);
  }
  return false;
}

bool CaptorVideoX11::GetMonitor(MonitorView* monitor) {
  auto screen = ScreenMgr::Instance();
  if (!screen) return false;
  int32_t id = 0;  // the active monitor
  if (screen->IsMultiWindowMode())
    id = static_cast<int32_t>(display_index_) + 1;
  else if (display_index_ != 0)
    return false;
  if (!screen->GetMonitorView(id, monitor)) return false;
  monitor_id_ = monitor->id;
  return true;
}

void CaptorVideoX11::TakeMonitor(const MonitorView& monitor) {
  const bool resized = monitor.id != monitor_.id || monitor.width != monitor_.width ||
                       monitor.height != monitor_.height;
  monitor_ = monitor;
  if (resized) reinit_pending_ = true;
}

void CaptorVideoX11::PublishConfig() {
  const int width = static_cast<int>(monitor_.width);
  const int height = static_cast<int>(monitor_.height);
  env_data_->SetCurDim(PackSize(width, height), display_index_);
  const VideoSize box = env_data_->GetVideoCfg(display_index_).box;
  MonitorBorderInfo border;
  FitSizeKeepAspect(width, height, box.width, box.height, &border.scaled_width,
                    &border.scaled_height);
  CenterOffset(border.scaled_width, border.scaled_height, box.width, box.height, &border.border_x,
               &border.border_y);
  env_data_->SetCurScaleDim(PackSize(border.scaled_width, border.scaled_height), display_index_);

  ResolutionChange(width, height);
  border.scale_x = border.scale_y = video_config_.ScaleRatio;
  if (auto screen = ScreenMgr::Instance()) screen->SetMonitorBorderInfo(monitor_.id, border);
  LogDebug(LOG_QMF, "[{}] Enable VIDEO_TYPE_HEADER_REINIT bit", kTag);
  frame_type_ |= VIDEO_TYPE_HEADER_REINIT;
}

void CaptorVideoX11::Sleep(milliseconds time) {
  for (const auto end = Clock::now() + time; !stop_requested();) {
    const auto left = end - Clock::now();
    if (left <= Clock::duration::zero()) return;
    std::this_thread::sleep_for(std::min<Clock::duration>(left, kRetry));
  }
}

void CaptorVideoX11::WaitForTick() {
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
  while (!stop_requested() && Clock::now() < end && !watch_.Changed(monitor_, cursor_blending_) &&
         !ViewerAsks())
    watch_.Wait(kLook);
  next_tick_ = Clock::now() + interval;
}

bool CaptorVideoX11::CaptureFrame() {
  std::unique_lock hand_over(env_data_->frame_mutex_, std::defer_lock);
  while (!hand_over.try_lock_for(kRetry))
    if (stop_requested()) return false;
  if (!token_in_hand_ && OnSourceMsg(env_data_, display_index_) != 0) return false;
  token_in_hand_ = true;

  // The picture is read only now, so the viewer gets what is on the screen after its token. The
  // wait for it may have been long.
  MonitorView monitor;
  if (DisplayLeft() || !GetMonitor(&monitor) || monitor != monitor_) return true;
  const bool with_pointer = cursor_blending_;
  const bool repeated = !watch_.Changed(monitor_, with_pointer);
  const uint8_t* picture = repeated ? frame_pkg_.data : Grab(with_pointer);
  if (!picture) {
    watch_.DropPicture();
    hand_over.unlock();
    if (!std::exchange(no_image_logged_, true))
      LogWarning(LOG_QMF, "[{}] [{}, {}] No image for screen...", kTag, session_index(),
                 display_index_);
    Sleep(kRetry);
    return true;
  }
  no_image_logged_ = false;
  token_in_hand_ = false;
  repeats_ = repeated ? repeats_ + 1 : 0;

  frame_pkg_.display_id = monitor_id_;
  frame_pkg_.size = uint64_t{monitor_.width} * monitor_.height * kBytesPerPixel;
  frame_pkg_.data = picture;
  frame_pkg_.type = std::exchange(frame_type_, 0);
  if (env_data_->encoder_profile_ == 3) frame_pkg_.type |= VIDEO_TYPE_YUV444;
  frame_pkg_.repeated = repeated;
  frame_out_ = true;
  SendFrame(&frame_pkg_);
  hand_over.unlock();
  while (frame_out_ && !stop_requested() && !ThreadInterrupted()) frame_event_.Wait();
  return true;
}

const uint8_t* CaptorVideoX11::Grab(bool with_pointer) {
  constexpr uint32_t kAllPlanes = ~0u;
  const size_t size = size_t{monitor_.width} * monitor_.height * kBytesPerPixel;
  watch_.BeginPicture(monitor_, with_pointer);
  if (depth_ == 0 || (size > picture_.size() && !picture_.Allocate(xcb_, size)) ||
      !xcb_.shm_get_image(static_cast<int16_t>(monitor_.x), static_cast<int16_t>(monitor_.y),
                          static_cast<uint16_t>(monitor_.width),
                          static_cast<uint16_t>(monitor_.height), kAllPlanes,
                          XCB_IMAGE_FORMAT_Z_PIXMAP))
    return nullptr;
  uint8_t* picture = picture_.data();
  if (depth_ == 30) {
    const int width = static_cast<int>(monitor_.width);
    const int stride = width * kBytesPerPixel;
    converted_.resize(size);
    // Servers differ in which end of the pixel is red.
    const auto convert = red_is_high_ ? libyuv::AR30ToARGB : libyuv::AB30ToARGB;
    const int result = convert(picture, stride, converted_.data(), stride, width,
                               static_cast<int>(monitor_.height));
    if (result != 0) {
      LogError(LOG_QMF, "[{}] [{}, {}] libyuv::AB30ToARGB() failed with {}", kTag, session_index(),
               display_index_, result);
      return nullptr;
    }
    picture = converted_.data();
  }
  if (with_pointer) BlendCursor(picture);
  return picture;
}

void CaptorVideoX11::BlendCursor(uint8_t* picture) {
  auto cursor = xcb_.get_cursor_image();
  if (!cursor) return;
  watch_.SetPointer(cursor->x, cursor->y);
  const uint32_t* pixels = xcb_xfixes_get_cursor_image_cursor_image(cursor.get());
  const int left = cursor->x - cursor->xhot - monitor_.x;
  const int top = cursor->y - cursor->yhot - monitor_.y;
  if (left < 0 || top < 0) return;
  const int right = std::min(left + cursor->width, static_cast<int>(monitor_.width));
  const int bottom = std::min(top + cursor->height, static_cast<int>(monitor_.height));
  for (int row = top; row < bottom; ++row) {
    const uint32_t* source = pixels + (row - top) * cursor->width;
    uint8_t* target =
        picture + (size_t{monitor_.width} * static_cast<size_t>(row) + static_cast<size_t>(left)) *
                      kBytesPerPixel;
    for (int column = left; column < right; ++column, ++source, target += kBytesPerPixel) {
      const uint32_t rest = 255 - (*source >> 24);
      if (rest == 255) continue;
      for (int i = 0; i < 3; ++i)  // blue, green, red; the cursor's are premultiplied
        target[i] =
            static_cast<uint8_t>((*source >> (8 * i) & 0xFF) + (target[i] * rest + 127) / 255);
    }
  }
}
