#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>

/// Reads numbers and texts from bytes that came from outside. A read past the end gives
/// 0 or an empty text and makes ok() false for good, so a parser reads on and tests
/// once.
class ByteReader {
 public:
  explicit ByteReader(std::span<const std::byte> bytes) : bytes_(bytes) {}
  ByteReader(const void* data, size_t size) : bytes_(static_cast<const std::byte*>(data), size) {}

  uint8_t U8() { return static_cast<uint8_t>(Little(1)); }
  uint16_t U16Le() { return static_cast<uint16_t>(Little(2)); }
  uint32_t U32Le() { return static_cast<uint32_t>(Little(4)); }
  uint64_t U64Le() { return Little(8); }
  uint16_t U16Be() { return static_cast<uint16_t>(Big(2)); }
  uint32_t U32Be() { return static_cast<uint32_t>(Big(4)); }

  std::span<const std::byte> Bytes(size_t count) {
    if (count > bytes_.size()) {
      ok_ = false;
      bytes_ = {};
      return {};
    }
    auto taken = bytes_.first(count);
    bytes_ = bytes_.subspan(count);
    return taken;
  }
  void Skip(size_t count) { Bytes(count); }
  /// Text up to the next NUL, which is taken too, or to the end.
  std::string Text() {
    const char* begin = reinterpret_cast<const char*>(bytes_.data());
    size_t length = bytes_.empty() ? 0 : strnlen(begin, bytes_.size());
    std::string text(bytes_.empty() ? "" : begin, length);
    bytes_ = bytes_.subspan(length < bytes_.size() ? length + 1 : length);
    return text;
  }

  std::span<const std::byte> rest() const { return bytes_; }
  size_t left() const { return bytes_.size(); }
  bool ok() const { return ok_; }

 private:
  uint64_t Little(size_t count) {
    uint64_t value = 0;
    auto taken = Bytes(count);
    for (size_t i = taken.size(); i-- > 0;) value = value << 8 | static_cast<uint8_t>(taken[i]);
    return value;
  }
  uint64_t Big(size_t count) {
    uint64_t value = 0;
    for (std::byte b : Bytes(count)) value = value << 8 | static_cast<uint8_t>(b);
    return value;
  }

  std::span<const std::byte> bytes_;
  bool ok_ = true;
};

/// Appends numbers to a growing or fixed byte string.
inline void PutLe(std::string& out, uint64_t value, size_t count) {
  for (size_t i = 0; i < count; ++i) out.push_back(static_cast<char>(value >> (8 * i)));
}
inline void PutBe(std::string& out, uint64_t value, size_t count) {
  for (size_t i = count; i-- > 0;) out.push_back(static_cast<char>(value >> (8 * i)));
}
