#include "x264wrapper/x264_wrapper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr int kI444 = 12;
constexpr int kI420 = 2;

using Bytes = std::vector<uint8_t>;
using Handle = std::unique_ptr<tQMx264Handle, decltype(&QMx264Free)>;

Handle Open(uint32_t id, int width, int height, int csp) {
  tQMx264Conf conf{};
  conf.width = width;
  conf.height = height;
  conf.csp = csp;
  EXPECT_EQ(QMx264Init(id, &conf), 0);
  return Handle(QMx264Alloc(id, width, height), QMx264Free);
}

// A desktop-like picture: a smooth ground with a sharp block that moves on with
// every frame. Each plane differs, so that exchanged planes are noticed.
void Draw(uint8_t* plane, int width, int height, int index, int frame) {
  const int left = (frame * 7) % (width / 2);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const bool block = x >= left && x < left + width / 4 && y >= height / 4 && y < height / 2;
      plane[y * width + x] =
          static_cast<uint8_t>(block ? 200 - 50 * index : 60 + 30 * index + x / 8);
    }
  }
}

struct Clip {
  Bytes stream;    // what the encoder gave
  Bytes pictures;  // what went in, plane after plane
};

Clip Encode(uint32_t id, int width, int height, int csp, int frames) {
  Clip clip;
  Handle handle = Open(id, width, height, csp);
  if (!handle) {
    ADD_FAILURE() << "no encoder";
    return clip;
  }
  const int shift = csp == kI444 ? 0 : 1;
  for (int frame = 0; frame < frames; ++frame) {
    for (int i = 0; i < 3; ++i) {
      const int w = i == 0 ? width : width >> shift;
      const int h = i == 0 ? height : height >> shift;
      uint8_t* plane = QMx264GetPlaneAddr(handle.get())[i];
      Draw(plane, w, h, i, frame);
      clip.pictures.insert(clip.pictures.end(), plane, plane + w * h);
    }
    // No delay: each call gives its own picture.
    const int size = QMx264EncodeFrame(id, handle.get());
    EXPECT_GT(size, 0);
    EXPECT_EQ(size, handle->size);
    clip.stream.insert(clip.stream.end(), handle->data, handle->data + std::max(size, 0));
  }
  return clip;
}

Bytes Decode(const Bytes& stream) {
  std::string dir = (std::filesystem::temp_directory_path() / "x264-XXXXXX").string();
  if (!mkdtemp(dir.data())) return {};
  std::ofstream(dir + "/in.h264", std::ios::binary)
      .write(reinterpret_cast<const char*>(stream.data()),
             static_cast<std::streamsize>(stream.size()));
  const std::string command = "ffmpeg -v error -xerror -i " + dir +
                              "/in.h264 -fps_mode passthrough -f rawvideo " + dir + "/out.yuv";
  EXPECT_EQ(std::system(command.c_str()), 0);
  std::ifstream out(dir + "/out.yuv", std::ios::binary);
  Bytes pictures{std::istreambuf_iterator<char>(out), {}};
  std::filesystem::remove_all(dir);
  return pictures;
}

double MeanError(const Bytes& a, const Bytes& b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += std::abs(a[i] - b[i]);
  return sum / static_cast<double>(a.size());
}

TEST(X264Wrapper, DecodedPicturesLookLikeTheDrawnOnes) {
  for (int csp : {kI420, kI444}) {
    SCOPED_TRACE(csp);
    const Clip clip = Encode(0, 320, 240, csp, 12);
    const Bytes decoded = Decode(clip.stream);
    ASSERT_EQ(decoded.size(), clip.pictures.size());
    EXPECT_LT(MeanError(decoded, clip.pictures), 2.0);
  }
}

TEST(X264Wrapper, SlicesFitTheTransport) {
  constexpr uint32_t kId = 1;
  Handle handle = Open(kId, 1280, 720, kI420);
  ASSERT_TRUE(handle);
  uint8_t* luma = QMx264GetPlaneAddr(handle.get())[0];
  uint32_t noise = 1;
  for (int i = 0; i < 1280 * 720; ++i) {
    noise = noise * 1664525 + 1013904223;
    luma[i] = static_cast<uint8_t>(noise >> 24);
  }
  ASSERT_GT(QMx264EncodeFrame(kId, handle.get()), 10000);
  const uint8_t start_code[] = {0, 0, 1};
  const uint8_t* end = handle->data + handle->size;
  const uint8_t* unit = handle->data;
  while (unit != end) {
    const uint8_t* next = std::search(unit + 3, end, std::begin(start_code), std::end(start_code));
    EXPECT_LE(next - unit, 10000 + 4);
    unit = next;
  }
}

TEST(X264Wrapper, EncodersOfSeveralMonitorsRunSideBySide) {
  std::vector<std::thread> monitors;
  for (uint32_t id = 2; id < 6; ++id) {
    monitors.emplace_back([id] { EXPECT_FALSE(Encode(id, 64, 64, kI420, 20).stream.empty()); });
  }
  for (std::thread& monitor : monitors) monitor.join();
}

TEST(X264Wrapper, TakesTheCallersPlane) {
  constexpr uint32_t kId = 0;
  Handle handle = Open(kId, 64, 64, kI444);
  ASSERT_TRUE(handle);
  unsigned char** planes = QMx264GetPlaneAddr(handle.get());
  unsigned char* old = planes[0];
  void* mine = QMx264MemMalloc(64 * 64);
  std::fill_n(static_cast<uint8_t*>(mine), 64 * 64, uint8_t{128});
  std::fill_n(planes[1], 64 * 64, uint8_t{128});
  std::fill_n(planes[2], 64 * 64, uint8_t{128});
  QMx264SetPlaneBuffer(handle.get(), 0, mine);
  EXPECT_EQ(planes[0], mine);
  for (int bad : {-1, 4}) QMx264SetPlaneBuffer(handle.get(), bad, old);
  EXPECT_GT(QMx264EncodeFrame(kId, handle.get()), 0);
  const Bytes decoded = Decode(Bytes(handle->data, handle->data + handle->size));
  EXPECT_EQ(decoded, Bytes(3 * 64 * 64, 128));
  QMx264MemFree(old);
}

TEST(X264Wrapper, RefusesWhatItCannotEncode) {
  constexpr uint32_t kUnknown = 1000;
  EXPECT_EQ(QMx264Init(0, nullptr), -1);
  EXPECT_EQ(QMx264Alloc(kUnknown, 64, 64), nullptr);
  Handle handle = Open(10, 64, 64, kI420);
  ASSERT_TRUE(handle);
  for (int bad : {0, -64}) {
    EXPECT_EQ(QMx264Alloc(10, bad, 64), nullptr);
    EXPECT_EQ(QMx264Alloc(10, 64, bad), nullptr);
  }
  EXPECT_EQ(QMx264Alloc(9, 64, 64), nullptr) << "known but never configured";
  EXPECT_EQ(QMx264EncodeFrame(kUnknown, handle.get()), -1);
  EXPECT_EQ(QMx264EncodeFrame(10, nullptr), -1);
  EXPECT_EQ(QMx264GetPlaneAddr(nullptr), nullptr);
  QMx264SetPlaneBuffer(nullptr, 0, nullptr);
  QMx264Free(nullptr);
  QMx264MemFree(nullptr);
  for (int64_t size : {0, -1}) EXPECT_EQ(QMx264MemMalloc(size), nullptr);
}

}  // namespace
