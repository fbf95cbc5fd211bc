#include "capture/captor_video_wayland.h"

#include <libyuv.h>

#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"

namespace {

constexpr char kTag[] = "CaptorVideoWayland";
constexpr std::chrono::seconds kCursorRetry(1);
constexpr int kLargestCursor = 1024;

}  // namespace

bool CaptorVideoWayland::OpenDisplay() {
  owner_ = Systemd::ActiveSessionMonitor::Instance().GetActiveSession().uid;
  return true;
}

void CaptorVideoWayland::CloseDisplay() {
  owner_.reset();
  frames_.reset();
  cursor_.reset();
}

const uint8_t* CaptorVideoWayland::Grab(const MonitorView& monitor, bool) {
  if (monitor != frames_of_ || !frames_ || !frames_->IsCurrent()) {
    if (!OpenFrames(monitor)) return nullptr;
  }
  if (!ReadFrame(monitor)) {
    frames_.reset();
    return nullptr;
  }
  UpdateCursor(monitor);
  return picture_.data();
}

bool CaptorVideoWayland::OpenFrames(const MonitorView& monitor) {
  MonitorInfo info;
  auto screen = ScreenMgr::Instance();
  if (!screen || !screen->GetMonitorInfo(monitor.id, &info)) return false;
  const bool all = monitor.id == kAllInOneMonitorId;
  frames_ =
      std::make_unique<SharedMemory>(ShmFrameHeader::ObjectName(all ? "" : info.name), *owner_);
  frames_of_ = monitor;
  return frames_->IsCurrent();
}

bool CaptorVideoWayland::ReadFrame(const MonitorView& monitor) {
  const auto header = ShmFrameHeader::Read(*frames_);
  if (!header) return false;
  if (header->deprecated) {
    LogDebug(LOG_QMF, "[{}] [{}, {}] SHM[{}] deprecated", kTag, session_index(), display_index_,
             monitor.id);
    return false;
  }
  const uint64_t row = uint64_t{monitor.width} * kBytesPerPixel;
  const auto stride = static_cast<uint64_t>(std::max(header->stride, 0));
  if (header->x != monitor.x || header->y != monitor.y || header->width < monitor.width ||
      header->height < monitor.height || stride < row ||
      header->size < stride * (monitor.height - 1) + row) {
    LogDebug(LOG_QMF, "[{}] [{}, {}] SHM[{}]: region expected: {}x{}+{}+{}, actual: {}x{}+{}+{}",
             kTag, session_index(), display_index_, monitor.id, monitor.width, monitor.height,
             monitor.x, monitor.y, header->width, header->height, header->x, header->y);
    return false;
  }
  picture_.resize(row * monitor.height);
  if (stride == row) return frames_->Read(ShmFrameHeader::kSize, picture_.data(), picture_.size());
  for (uint64_t i = 0; i < monitor.height; ++i)
    if (!frames_->Read(ShmFrameHeader::kSize + i * stride, &picture_[i * row], row)) return false;
  return true;
}

void CaptorVideoWayland::UpdateCursor(const MonitorView& monitor) {
  if (!cursor_ || !cursor_->IsCurrent()) {
    const auto now = Clock::now();
    if (now < cursor_retry_) return;
    cursor_retry_ = now + kCursorRetry;
    cursor_ = std::make_unique<SharedMemory>(ShmCursorHeader::ObjectName(), *owner_);
    cursor_serial_ = 0;
    if (!cursor_->IsCurrent()) return;
  }
  const auto header = ShmCursorHeader::Read(*cursor_);
  if (!header || header->serial == ShmCursorHeader::kDeprecated) return cursor_.reset();
  const bool shown = monitor.id == kAllInOneMonitorId || monitor.id == header->monitor;
  if (!shown || header->size == 0 || header->serial <= cursor_serial_) return;
  cursor_serial_ = header->serial;

  const int width = header->width, height = header->height;
  if (width <= 0 || height <= 0 || width > kLargestCursor || height > kLargestCursor ||
      header->size != static_cast<uint32_t>(width * height * kBytesPerPixel) ||
      !(header->scale >= 1 && header->scale <= 16))
    return;
  std::vector<uint32_t> shape(static_cast<size_t>(width * height));
  if (!cursor_->Read(ShmCursorHeader::kSize, shape.data(), header->size)) return;

  // In the viewer's picture the pointer has the size of the desktop's own pixels.
  const auto scaled = [&](int value) {
    return static_cast<int>(static_cast<float>(value) / header->scale);
  };
  const int shown_width = std::max(scaled(width), 1), shown_height = std::max(scaled(height), 1);
  if (header->scale != 1) {
    std::vector<uint32_t> smaller(static_cast<size_t>(shown_width * shown_height));
    libyuv::ARGBScale(reinterpret_cast<const uint8_t*>(shape.data()), width * kBytesPerPixel, width,
                      height, reinterpret_cast<uint8_t*>(smaller.data()),
                      shown_width * kBytesPerPixel, shown_width, shown_height, libyuv::kFilterBox);
    shape = std::move(smaller);
  }
  const auto u16 = [](int value) { return static_cast<uint16_t>(value); };
  if (auto screen = ScreenMgr::Instance())
    screen->cursor_signal_(u16(shown_width), u16(shown_height), u16(scaled(header->hot_x)),
                           u16(scaled(header->hot_y)), u16(shown_width * kBytesPerPixel),
                           shape.size() * kBytesPerPixel, shape.data());
}
