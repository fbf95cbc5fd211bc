#include "media/encoder_video_x264.h"

#include <chrono>
#include <mutex>
#include <string>
#include <thread>

#include "base/logger.h"
#include "base/paths.h"

namespace {

constexpr char kTag[] = "VideoEnc";
constexpr char kLibrary[] = "libQMx264Wrapper.so";
constexpr std::chrono::milliseconds kFrameDelay(33);

// The library keeps one configuration for each id, and the encoders of all sessions for one
// monitor share it: nobody else may come between setting it and opening an encoder with it.
std::mutex g_open_mutex;

}  // namespace

CEncoderVideoQMx264::~CEncoderVideoQMx264() {
  CEncoderVideo::Stop();
  Release();
}

bool CEncoderVideoQMx264::Load() {
  // A run-time search path is not looked at when something else, such as a sanitizer, stands
  // between the program and the loader.
  if (!library_.Open({kLibrary, GetExeDir() + "/" + kLibrary}) ||
      !library_.Find("QMx264Init", &init_) || !library_.Find("QMx264Alloc", &alloc_) ||
      !library_.Find("QMx264Free", &free_) ||
      !library_.Find("QMx264GetPlaneAddr", &get_plane_addr_) ||
      !library_.Find("QMx264EncodeFrame", &encode_frame_)) {
    LogError(LOG_OBJ, "[{}] [{}, {}] LoadLibrary fail: {}", kTag, session_index(), encoder_index_,
             SharedLibrary::Error());
    return false;
  }
  const unsigned processors = std::thread::hardware_concurrency();
  frame_delay_limit_ = processors > 0 ? processors * 3 / 2 : 100;
  return true;
}

bool CEncoderVideoQMx264::Apply(const VideoConfig& config) {
  const int width = static_cast<int>(config.DstWidth);
  const int height = static_cast<int>(config.DstHeight);
  tQMx264Conf conf{.width = width,
                   .height = height,
                   .qp_min = config.QpMin,
                   .qp_max = config.QpMax,
                   .rf_constant = config.RfConstant,
                   .avg_bitrate = config.AvgBitrate,
                   .max_bitrate = config.MaxBitrate,
                   .csp = config.Csp};
  if (width == 0 || height == 0) return false;
  {
    std::lock_guard lock(g_open_mutex);
    init_(encoder_index_, &conf);
    handle_ = alloc_(encoder_index_, width, height);
  }
  if (!handle_) {
    LogError(LOG_OBJ, "[{}] [{}, {}] QMx264Alloc fail", kTag, session_index(), encoder_index_);
    return false;
  }
  planes_ = get_plane_addr_(handle_);
  LogDebug(LOG_OBJ, "[{}] [{}, {}] encoding {}x{} in {}", kTag, session_index(), encoder_index_,
           width, height, config.Csp == VIDEO_CSP_I444 ? "I444" : "I420");
  return true;
}

void CEncoderVideoQMx264::Release() {
  if (handle_) free_(handle_);
  handle_ = nullptr;
  planes_ = nullptr;
}

int CEncoderVideoQMx264::Encode() {
  // An encoder that holds a picture back gets it again until it gives something.
  unsigned delays = 0;
  while (encode_frame_(encoder_index_, handle_) == 0) {
    if (delays > frame_delay_limit_ || stop_requested()) {
      LogError(LOG_OBJ,
               "[{}] [{}, {}] Encode_Frame: Fatal error!!! Stop Encoding!! FrameSize={}, Delay={}",
               kTag, session_index(), encoder_index_, handle_->size, frame_delay_limit_);
      return -1;
    }
    LogError(LOG_OBJ, "[{}] [{}, {}] Encode_Frame: frame delay for threading #{}/#{}", kTag,
             session_index(), encoder_index_, ++delays, frame_delay_limit_);
    std::this_thread::sleep_for(kFrameDelay);
  }
  if (handle_->size < 0) {
    LogError(LOG_OBJ, "[{}] [{}, {}] Encode_frame 0 fail", kTag, session_index(), encoder_index_);
    return handle_->size;
  }
  SendPacket(handle_->data, static_cast<size_t>(handle_->size));
  return handle_->size;
}
