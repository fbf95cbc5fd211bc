#include "capture/captor_video_x11.h"

#include <libyuv.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "CaptorVideoX11";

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

CaptorVideoX11::~CaptorVideoX11() { Stop(); }

bool CaptorVideoX11::OpenDisplay() {
  picture_.Release();
  watch_.DropPicture();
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

void CaptorVideoX11::CloseDisplay() {
  xcb_.shm_detach();
  xcb_.disconnect();
  picture_.Release();
}

const uint8_t* CaptorVideoX11::Grab(const MonitorView& monitor, bool with_pointer) {
  watch_.BeginPicture(monitor, with_pointer);
  uint8_t* picture = ReadPicture(monitor);
  if (!picture)
    watch_.DropPicture();
  else if (with_pointer)
    BlendCursor(picture, monitor);
  return picture;
}

uint8_t* CaptorVideoX11::ReadPicture(const MonitorView& monitor) {
  constexpr uint32_t kAllPlanes = ~0u;
  const size_t size = size_t{monitor.width} * monitor.height * kBytesPerPixel;
  if (depth_ == 0 || (size > picture_.size() && !picture_.Allocate(xcb_, size)) ||
      !xcb_.shm_get_image(static_cast<int16_t>(monitor.x), static_cast<int16_t>(monitor.y),
                          static_cast<uint16_t>(monitor.width),
                          static_cast<uint16_t>(monitor.height), kAllPlanes,
                          XCB_IMAGE_FORMAT_Z_PIXMAP))
    return nullptr;
  uint8_t* picture = picture_.data();
  if (depth_ == 30) {
    const int width = static_cast<int>(monitor.width);
    const int stride = width * kBytesPerPixel;
    converted_.resize(size);
    // Servers differ in which end of the pixel is red.
    const auto convert = red_is_high_ ? libyuv::AR30ToARGB : libyuv::AB30ToARGB;
    const int result = convert(picture, stride, converted_.data(), stride, width,
                               static_cast<int>(monitor.height));
    if (result != 0) {
      LogError(LOG_QMF, "[{}] [{}, {}] libyuv::AB30ToARGB() failed with {}", kTag, session_index(),
               display_index_, result);
      return nullptr;
    }
    picture = converted_.data();
  }
  return picture;
}

void CaptorVideoX11::BlendCursor(uint8_t* picture, const MonitorView& monitor) {
  auto cursor = xcb_.get_cursor_image();
  if (!cursor) return;
  watch_.SetPointer(cursor->x, cursor->y);
  const uint32_t* pixels = xcb_xfixes_get_cursor_image_cursor_image(cursor.get());
  const int left = cursor->x - cursor->xhot - monitor.x;
  const int top = cursor->y - cursor->yhot - monitor.y;
  if (left < 0 || top < 0) return;
  const int right = std::min(left + cursor->width, static_cast<int>(monitor.width));
  const int bottom = std::min(top + cursor->height, static_cast<int>(monitor.height));
  for (int row = top; row < bottom; ++row) {
    const uint32_t* source = pixels + (row - top) * cursor->width;
    uint8_t* target =
        picture + (size_t{monitor.width} * static_cast<size_t>(row) + static_cast<size_t>(left)) *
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
