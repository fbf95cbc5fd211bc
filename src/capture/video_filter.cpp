#include "capture/video_filter.h"

#include <libyuv.h>

#include "base/logger.h"

void CVideoFilter::HandleEvent(const ObjEvent* event) {
  LogDebug(LOG_OBJ, "[VideoFilter] [{}] handle event: {}", index_, event->type);
  const auto* config = EventData<const VideoConfig>(*event);
  if (event->type != E_VIDEO_RECONFIG || !config) return;
  if (config->CfgAction & VIDEO_CFG_RESET) FilterReset();
  if (config->CfgAction & VIDEO_CFG_APPLY) {
    config_ = *config;
    FilterPrivInit();
  }
}

int CVideoFilterLibyuv::FilterPrivInit() {
  if (config_.ScaleRatio == 1.0f) return 0;
  LogInfo(LOG_QMF, "[FilterPrivInit] [{}] Scaling from {}x{} to {}x{}, scale ratio = {}", index_,
          config_.SrcWidth, config_.SrcHeight, config_.DstWidth, config_.DstHeight,
          config_.ScaleRatio);
  scaled_buffer_.assign(size_t{config_.DstWidth} * config_.DstHeight * 4, 0);
  return 0;
}

int CVideoFilterLibyuv::FilterDo(uint8_t bits_per_pixel, const uint8_t* picture,
                                 uint8_t* const planes[3]) {
  if (!planes || !picture || bits_per_pixel != 32 || !planes[0] || !planes[1] || !planes[2])
    return 1;
  const int width = static_cast<int>(config_.DstWidth);
  const int height = static_cast<int>(config_.DstHeight);
  int stride = static_cast<int>(config_.SrcWidth) * 4;
  if (config_.ScaleRatio != 1.0f) {
    const int result = libyuv::ARGBScale(picture, stride, static_cast<int>(config_.SrcWidth),
                                         static_cast<int>(config_.SrcHeight), scaled_buffer_.data(),
                                         width * 4, width, height, libyuv::kFilterBox);
    if (result != 0) {
      LogError(LOG_QMF, "[FilterDo] [{}] libyuv::ARGBScale() failed with {}", index_, result);
      return 1;
    }
    picture = scaled_buffer_.data();
    stride = width * 4;
  }

  // Without scaling the planes still have the destination's even size, so an odd last column
  // or row of the picture is left out.
  const bool full_colour = config_.Csp == VIDEO_CSP_I444;
  const int chroma = full_colour ? width : width / 2;
  const auto convert = full_colour ? libyuv::ARGBToI444 : libyuv::ARGBToI420;
  const int result = convert(picture, stride, planes[0], width, planes[1], chroma, planes[2],
                             chroma, width, height);
  if (result != 0) {
    LogError(LOG_QMF, "[FilterDo] [{}] libyuv::{}() failed with {}", index_,
             full_colour ? "ARGBToI444" : "ARGBToI420", result);
    return 1;
  }
  EventToSource();
  return 0;
}
