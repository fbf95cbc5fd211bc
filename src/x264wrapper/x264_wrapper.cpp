#include "x264wrapper/x264_wrapper.h"

#include <unistd.h>
#include <x264.h>

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <new>
#include <stdexcept>
#include <vector>

// libx264 exports its allocator but leaves it out of its header.
extern "C" void* x264_malloc(int64_t size);
extern "C" void x264_free(void* p);

#define QM_EXPORTED __attribute__((visibility("default")))

namespace {

constexpr int kMaxSliceBytes = 10000;  // one slice fits the transport's packets

constexpr char kInit[] = "int QMx264Init(uint, tQMx264Conf*)";
constexpr char kAlloc[] = "tQMx264Handle* QMx264Alloc(uint, int, int)";
constexpr char kEncodeFrame[] = "int QMx264EncodeFrame(uint, tQMx264Handle*)";
constexpr char kSetPlaneBuffer[] = "void QMx264SetPlaneBuffer(tQMx264Handle*, int, void*)";
constexpr char kGetPlaneAddr[] = "unsigned char** QMx264GetPlaneAddr(tQMx264Handle*)";

// Both are indexed by encoder id and only grow. A time stamp runs on when its id is
// configured again. The locks are never held together.
std::mutex g_mutex_params;  // guards g_x264_params
std::vector<x264_param_t> g_x264_params;
std::mutex g_mutex_rec_cnt;  // guards g_rec_cnt
std::vector<int> g_rec_cnt;

template <typename T>
void GrowTo(std::vector<T>& table, uint32_t id) {
  if (id >= table.size()) table.resize(size_t{id} + 1);
}

template <typename T>
T OrDefault(T value, T fallback) {
  return value == T{} ? fallback : value;
}

}  // namespace

QM_EXPORTED long getNumCores();
long getNumCores() { return sysconf(_SC_NPROCESSORS_ONLN); }

namespace {

// Speed and low delay before compression: every picture comes out of the call that
// it went into.
x264_param_t MakeParams(const tQMx264Conf& conf) {
  x264_param_t p;
  x264_param_default(&p);
  p.i_log_level = X264_LOG_ERROR;  // its standard error is the caller's
  p.i_threads = p.b_sliced_threads && getNumCores() > 1 ? 2 : 1;
  p.i_sync_lookahead = 0;
  p.i_width = conf.width;
  p.i_height = conf.height;
  p.i_csp = conf.csp == X264_CSP_I444 ? X264_CSP_I444 : X264_CSP_I420;
  p.i_frame_total = 0;

  p.vui.i_vidformat = 5;  // unspecified
  p.vui.b_fullrange = 0;
  p.vui.i_colorprim = 1;  // BT.709, as the next one
  p.vui.i_transfer = 1;
  p.vui.i_colmatrix = 6;  // BT.601, with which the pictures are converted
  p.vui.i_chroma_loc = 0;

  p.i_frame_reference = 1;
  p.i_keyint_max = X264_KEYINT_MAX_INFINITE;
  p.b_intra_refresh = 0;
  p.i_bframe = 0;
  p.b_deblocking_filter = 0;
  p.b_cabac = 0;
  p.i_slice_max_size = kMaxSliceBytes;

  p.analyse.inter = X264_ANALYSE_I4x4 | X264_ANALYSE_I8x8;
  p.analyse.i_weighted_pred = X264_WEIGHTP_NONE;
  p.analyse.b_weighted_bipred = 0;
  p.analyse.i_me_method = X264_ME_DIA;
  p.analyse.i_subpel_refine = 1;
  p.analyse.b_mixed_references = 0;
  p.analyse.i_trellis = 0;

  p.rc.i_rc_method = X264_RC_CRF;
  p.rc.f_rf_constant = OrDefault(conf.rf_constant, 23.0f);
  p.rc.i_qp_min = conf.qp_min;
  p.rc.i_qp_max = OrDefault(conf.qp_max, 51);
  p.rc.i_bitrate = OrDefault(conf.avg_bitrate, 5000);
  p.rc.i_vbv_max_bitrate = OrDefault(conf.max_bitrate, 7500);
  p.rc.i_vbv_buffer_size = p.rc.i_vbv_max_bitrate;
  p.rc.b_mb_tree = 0;
  p.rc.i_lookahead = 0;

  p.b_vfr_input = 0;
  p.i_fps_num = 30005;
  p.i_fps_den = 1000;
  return p;
}

}  // namespace

QM_EXPORTED int QMx264Init(uint32_t id, tQMx264Conf* conf) {
  if (!conf) {
    std::fprintf(stderr, "%s: conf is nullptr\n", kInit);
    return -1;
  }
  try {
    {
      std::lock_guard lock(g_mutex_rec_cnt);
      GrowTo(g_rec_cnt, id);
    }
    std::lock_guard lock(g_mutex_params);
    GrowTo(g_x264_params, id);
    g_x264_params[id] = MakeParams(*conf);
    return 0;
  } catch (const std::exception& e) {  // no memory for that many ids
    std::fprintf(stderr, "%s: id = %u: %s\n", kInit, id, e.what());
    return -1;
  }
}

QM_EXPORTED tQMx264Handle* QMx264Alloc(uint32_t id, int width, int height) {
  if (width <= 0 || height <= 0) {
    std::fprintf(stderr, "[%d] %s: bad parameters, width = %d, height = %d\n", id, kAlloc, width,
                 height);
    return nullptr;
  }
  std::lock_guard lock(g_mutex_params);
  if (id >= g_x264_params.size()) {
    std::fprintf(stderr, "[%d] %s: id (%du) is out of range!\n", id, kAlloc, id);
    return nullptr;
  }
  x264_param_t& params = g_x264_params[id];
  params.i_width = width;
  params.i_height = height;

  auto* handle = static_cast<tQMx264Handle*>(std::calloc(1, sizeof(tQMx264Handle)));
  if (!handle) {
    std::fprintf(stderr, "[%d] %s: calloc(sizeof(tQMx264Handle)) failed\n", id, kAlloc);
    return nullptr;
  }
  handle->picture = static_cast<x264_picture_t*>(std::calloc(1, sizeof(x264_picture_t)));
  if (!handle->picture) {
    std::fprintf(stderr, "[%d] %s: calloc(sizeof(x264_picture_t)) failed\n", id, kAlloc);
    QMx264Free(handle);
    return nullptr;
  }
  handle->encoder = x264_encoder_open(&params);
  if (!handle->encoder) {
    std::fprintf(stderr, "[%d] %s: x264_encoder_open() failed\n", id, kAlloc);
    QMx264Free(handle);
    return nullptr;
  }
  if (x264_picture_alloc(handle->picture, params.i_csp, params.i_width, params.i_height) < 0) {
    QMx264Free(handle);
    return nullptr;
  }
  return handle;
}

QM_EXPORTED int QMx264EncodeFrame(uint32_t id, tQMx264Handle* handle) {
  if (!handle) {
    std::fprintf(stderr, "%s: id = %du, handle is nullptr\n", kEncodeFrame, id);
    return -1;
  }
  {
    std::lock_guard lock(g_mutex_rec_cnt);
    if (id >= g_rec_cnt.size()) {
      std::fprintf(stderr, "%s: id (%d) is out of range!\n", kEncodeFrame, id);
      return -1;
    }
    handle->picture->i_pts = g_rec_cnt[id];
  }

  x264_picture_t out;
  x264_nal_t* nals = nullptr;
  int nal_count = 0;
  // Without a lock, so that the encoders of several monitors run side by side.
  handle->size = x264_encoder_encode(handle->encoder, &nals, &nal_count, handle->picture, &out);
  // libx264 lays the payloads of one call out one after the other.
  handle->data = handle->size > 0 && nal_count > 0 ? nals[0].p_payload : nullptr;

  if (handle->size != 0) {
    std::lock_guard lock(g_mutex_rec_cnt);
    ++g_rec_cnt[id];
  }
  return handle->size;
}

QM_EXPORTED void QMx264Free(tQMx264Handle* handle) {
  if (!handle) return;
  if (handle->encoder) x264_encoder_close(handle->encoder);
  if (handle->picture) {
    x264_picture_clean(handle->picture);
    std::free(handle->picture);
  }
  std::free(handle);
}

QM_EXPORTED void QMx264SetPlaneBuffer(tQMx264Handle* handle, int plane_id, void* buffer) {
  if (!handle) {
    std::fprintf(stderr, "%s: handle is nullptr!\n", kSetPlaneBuffer);
    return;
  }
  if (plane_id < 0 || plane_id > 3) {
    std::fprintf(stderr, "%s: bad plane_id = %d (0 <= plane_id < 4)\n", kSetPlaneBuffer, plane_id);
    return;
  }
  if (handle->picture) handle->picture->img.plane[plane_id] = static_cast<uint8_t*>(buffer);
}

QM_EXPORTED unsigned char** QMx264GetPlaneAddr(tQMx264Handle* handle) {
  if (!handle) {
    std::fprintf(stderr, "%s: handle is nullptr!\n", kGetPlaneAddr);
    return nullptr;
  }
  return handle->picture ? handle->picture->img.plane : nullptr;
}

QM_EXPORTED void* QMx264MemMalloc(int64_t size) { return size > 0 ? x264_malloc(size) : nullptr; }

QM_EXPORTED void QMx264MemFree(void* p) {
  if (p) x264_free(p);
}
