#pragma once

#include <cstdint>

/// libQMx264Wrapper.so: low-latency H.264 encoding with libx264 behind eight plain
/// functions. The service loads it with dlopen and looks them up by name.
///
/// Settings and time stamps are kept for each encoder id, a small number that the
/// caller chooses. For one encoder: QMx264Init, QMx264Alloc, then for every picture
/// fill the planes and call QMx264EncodeFrame, at last QMx264Free. A new
/// configuration takes a new handle.
///
/// Any thread may call any function, but one handle belongs to one thread at a time.

extern "C" {

struct x264_t;
struct x264_picture_t;

/// The layout is fixed: caller and library are built and delivered apart.
struct tQMx264Conf {
  int32_t width;
  int32_t height;
  int32_t qp_min;
  int32_t qp_max;       // 0: 51
  float rf_constant;    // 0: 23
  int32_t avg_bitrate;  // kbit/s, 0: 5000
  int32_t max_bitrate;  // kbit/s, also the buffer's size in kbit, 0: 7500
  int32_t csp;          // 12: I444, anything else: I420
};
static_assert(sizeof(tQMx264Conf) == 32);

/// An encoder and its input picture. `data` and `size` are the output of the last
/// QMx264EncodeFrame: Annex B, valid until the next call with this handle.
struct tQMx264Handle {
  int32_t size;  // 0: no output, negative: error of libx264
  uint8_t* data;
  x264_t* encoder;
  x264_picture_t* picture;
};
static_assert(sizeof(tQMx264Handle) == 32);

/// Sets the configuration of an id. Returns 0, or -1 without one.
int QMx264Init(uint32_t id, tQMx264Conf* conf);

/// Opens an encoder with the id's configuration and this size. Null on failure.
tQMx264Handle* QMx264Alloc(uint32_t id, int width, int height);

/// Encodes the picture in the handle's planes. Returns `size`, or -1 for a null
/// handle or an unknown id.
int QMx264EncodeFrame(uint32_t id, tQMx264Handle* handle);

void QMx264Free(tQMx264Handle* handle);

/// Puts a buffer of the caller's in place of a plane (0 to 3). QMx264Free releases
/// plane 0 and only that, so it must come from QMx264MemMalloc or be null by then;
/// the block it pointed to before goes to QMx264MemFree.
void QMx264SetPlaneBuffer(tQMx264Handle* handle, int plane_id, void* buffer);

/// The four plane pointers of the picture. The strides are the width, and half of it
/// for the colour planes of I420.
unsigned char** QMx264GetPlaneAddr(tQMx264Handle* handle);

void* QMx264MemMalloc(int64_t size);
void QMx264MemFree(void* p);
}
