#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/unique_fd.h"

/// An object in shared memory that the screencast program writes while we read it.
///
/// It is read, never mapped: the program may make it shorter at any moment, and who touches a
/// page that has gone dies. One thread uses it.
class SharedMemory {
 public:
  /// Only an object of `owner` is opened: any program may take the name first.
  SharedMemory(const std::string& name, uid_t owner);

  /// False when there is none, or when the name leads to another one by now.
  bool IsCurrent() const;
  /// All `size` bytes, or false.
  bool Read(uint64_t offset, void* data, size_t size) const;

  /// Deletes what an ended program left behind.
  static bool RemoveStale();

 private:
  UniqueFd fd_;
};

/// The picture of a monitor: 44 bytes, little-endian and without gaps, then the pixels, which are
/// 32-bit words of alpha, red, green and blue.
///
///   abandoned (u8) | x, y (i32) | width, height (u32) | 16 bytes | stride (i32) | size (u32) |
///   3 bytes
struct ShmFrameHeader {
  static constexpr size_t kSize = 44;

  bool deprecated = false;  // the program has begun another object
  int32_t x = 0, y = 0;
  uint32_t width = 0, height = 0;
  int32_t stride = 0;
  uint32_t size = 0;  // of the pixels

  static std::optional<ShmFrameHeader> Read(const SharedMemory& memory);
  /// `monitor` as the compositor names it, or empty for all monitors in one picture.
  static std::string ObjectName(const std::string& monitor);
};

/// The shape of the pointer: 56 bytes and the pixels, premultiplied.
///
///   monitor (i32) | x, y (i32) | serial (u64) | hot spot x, y (i32) | scale (float) | 4 bytes |
///   width, height (i32) | 4 bytes | stride (i32) | size (u32)
struct ShmCursorHeader {
  static constexpr size_t kSize = 56;
  static constexpr uint64_t kDeprecated = ~uint64_t{0};

  int32_t monitor = 0;
  uint64_t serial = 0;  // grows with each new shape; kDeprecated: an abandoned object
  int32_t hot_x = 0, hot_y = 0;
  float scale = 1;  // how much larger the image is than it is to be shown
  int32_t width = 0, height = 0;
  uint32_t size = 0;  // of the pixels; 0: no image

  static std::optional<ShmCursorHeader> Read(const SharedMemory& memory);
  static std::string ObjectName();
};
