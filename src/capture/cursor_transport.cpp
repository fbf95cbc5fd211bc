#include "capture/cursor_transport.h"

#include <cairo.h>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "envdata/env_data.h"

namespace {

constexpr char kTag[] = "CursorTransport";

}  // namespace

CursorTransport::CursorTransport(std::shared_ptr<ItemChannel> channel)
    : channel_(std::move(channel)) {}

void CursorTransport::Enable(bool on) {
  connection_.disconnect();
  auto screen = on ? ScreenMgr::Instance() : nullptr;
  if (!screen) return;
  connection_ = screen->cursor_signal_.connect([weak = weak_from_this()](auto... shape) {
    if (auto self = weak.lock()) self->OnCursor(shape...);
  });
}

void CursorTransport::OnCursor(uint16_t width, uint16_t height, uint16_t hot_x, uint16_t hot_y,
                               uint16_t stride, uint64_t length, const uint32_t* pixels) {
  if (width == 0 || height == 0 || stride == 0 || length == 0 || !pixels || !channel_) return;
  const std::string png = EncodePng(width, height, stride, pixels);
  if (png.empty()) {
    LogError(LOG_QMF, "[{}] No cursor PNG", kTag);
    return;
  }
  std::string payload;
  PutLe(payload, hot_x, 4);
  PutLe(payload, hot_y, 4);
  payload += png;
  const std::string path =
      WriteItemFile("CUR.DAT", ITEM_CURSOR, channel_->features & FEATURE_FILE_TRANSFER_2, payload);
  if (path.empty())
    LogError(LOG_QMF, "[{}] Failed to write cursor data to tmp file", kTag);
  else
    channel_->push(path, nullptr);
}

std::string CursorTransport::EncodePng(uint16_t width, uint16_t height, uint16_t stride,
                                       const uint32_t* pixels) {
  // Cairo only reads the pixels here, but its surfaces can be drawn on.
  auto* data = reinterpret_cast<unsigned char*>(const_cast<uint32_t*>(pixels));
  const std::unique_ptr<cairo_surface_t, void (*)(cairo_surface_t*)> surface(
      cairo_image_surface_create_for_data(data, CAIRO_FORMAT_ARGB32, width, height, stride),
      cairo_surface_destroy);
  if (const auto status = cairo_surface_status(surface.get()); status != CAIRO_STATUS_SUCCESS) {
    LogError(LOG_QMF, "[{}] cairo_surface err: {}", kTag, cairo_status_to_string(status));
    return "";
  }
  std::string png;
  const auto append = [](void* out, const unsigned char* bytes, unsigned size) {
    static_cast<std::string*>(out)->append(reinterpret_cast<const char*>(bytes), size);
    return CAIRO_STATUS_SUCCESS;
  };
  const auto status = cairo_surface_write_to_png_stream(surface.get(), append, &png);
  return status == CAIRO_STATUS_SUCCESS ? png : "";
}
