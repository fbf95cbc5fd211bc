#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

/// What a packet is about. Of the even and odd twins, a reply always has the other one's parity.
enum DataPacketType : uint8_t {
  PACKET_LOST_0 = 0,  // asks the sender of an item of type 3 or 128 for a packet again
  PACKET_LOST_1 = 1,  // the same for type 2 or 129
  PACKET_ITEM = 2,    // an item for the session
  PACKET_ITEM_ODD = 3,
  PACKET_SMALL_ITEM = 6,  // a short text
  PACKET_SMALL_ITEM_ODD = 7,
  PACKET_FILE_REQUEST_FIRST = 17,  // for the file browser, and its answers
  PACKET_FILE_REQUEST_LAST = 23,
  PACKET_PRINT_INFO = 23,  // host to viewer: name of the print item that follows
  PACKET_ECHO = 127,
  PACKET_FILE_ITEM = 128,  // an item for the file browser; or the reply to a received item
  PACKET_FILE_ITEM_ODD = 129,
  PACKET_ECHO_REPLY = 255,
};

inline bool IsFileBrowserItem(uint8_t type) {
  return type == PACKET_FILE_ITEM || type == PACKET_FILE_ITEM_ODD;
}

/// The sub-code of an item's packets.
enum DataPacketSubCode : uint16_t {
  SUBCODE_DATA = 0,
  SUBCODE_RESUMED = 3,  // data of a resumed transfer
  SUBCODE_ACK = 4,      // the receiver's echo of a packet with WaitForAck
  SUBCODE_ENDED_1 = 0xFFFC,
  SUBCODE_ENDED_2 = 0xFFFD,
  SUBCODE_LOST = 0xFFFE,
  SUBCODE_RECEIVED = 0xFFFF,  // all of the item has arrived
};

/// One packet of a data channel, always 1460 bytes on the wire, little-endian:
///
///   0 checksum: XOR of bytes 1 to length - 1 | 1 reserved | 2 channel (u16) | 4 type | 5 reserved
///   | 6 sub-code (u16) | 8 timestamp (u32), names the item | 12 packet count (u32)
///   | 16 packet index (u32), from 1 | 20 length (u16): 24 + data bytes used | 22 flags
///   | 23 reserved | 24 data (1436)
///
/// Packet 1 of an item tells its name and size; packet i holds the bytes from (i - 2) * 1436.
class DataChannelPacket {
 public:
  static constexpr size_t kSize = 1460;
  static constexpr size_t kHeaderSize = 24;
  static constexpr size_t kMaxData = kSize - kHeaderSize;
  /// For an item of that size.
  static uint32_t CountFor(uint64_t size) {
    return static_cast<uint32_t>((size + kMaxData - 1) / kMaxData + 1);
  }
  enum Flags : uint8_t { SizeIs64Bit = 0x02, WaitForAck = 0x04 };

  uint8_t checksum() const { return Get<uint8_t>(0); }
  uint16_t channel() const { return Get<uint16_t>(2); }
  uint8_t type() const { return Get<uint8_t>(4); }
  uint16_t sub_code() const { return Get<uint16_t>(6); }
  uint32_t timestamp() const { return Get<uint32_t>(8); }
  uint32_t packet_count() const { return Get<uint32_t>(12); }
  uint32_t packet_index() const { return Get<uint32_t>(16); }
  uint16_t length() const { return Get<uint16_t>(20); }
  uint8_t flags() const { return Get<uint8_t>(22); }

  void set_channel(uint16_t value) { Put(2, value); }
  void set_type(uint8_t value) { Put(4, value); }
  void set_sub_code(uint16_t value) { Put(6, value); }
  void set_timestamp(uint32_t value) { Put(8, value); }
  void set_packet_count(uint32_t value) { Put(12, value); }
  void set_packet_index(uint32_t value) { Put(16, value); }
  void set_flags(uint8_t value) { Put(22, value); }
  void set_data_size(size_t size) { Put(20, static_cast<uint16_t>(kHeaderSize + size)); }

  /// The data bytes that `length` names, whatever a peer wrote there.
  std::span<const std::byte> data() const {
    const size_t end = std::clamp<size_t>(length(), kHeaderSize, kSize);
    return std::span(bytes_).subspan(kHeaderSize, end - kHeaderSize);
  }
  /// The whole data area, for the sender.
  std::span<std::byte, kMaxData> buffer() { return std::span(bytes_).subspan<kHeaderSize>(); }
  /// Stores data, cut to the area, and its length.
  void SetData(const void* data, size_t size) {
    size = std::min(size, kMaxData);
    if (size > 0) std::memcpy(buffer().data(), data, size);
    set_data_size(size);
  }
  /// To be called last, after any change.
  void UpdateChecksum() { bytes_[0] = CalcPacketChecksum(); }

  std::span<std::byte, kSize> bytes() { return bytes_; }
  std::span<const std::byte, kSize> bytes() const { return bytes_; }

 private:
  template <typename T>
  T Get(size_t offset) const {
    T value = 0;
    for (size_t i = sizeof(T); i-- > 0;)
      value = static_cast<T>(uint64_t{value} << 8 | std::to_integer<uint8_t>(bytes_[offset + i]));
    return value;
  }
  template <typename T>
  void Put(size_t offset, T value) {
    for (size_t i = 0; i < sizeof(T); ++i)
      bytes_[offset + i] = static_cast<std::byte>(uint64_t{value} >> (8 * i));
  }
  std::byte CalcPacketChecksum() const {
    std::byte sum{0};
    const size_t end = std::min<size_t>(length(), kSize);
    for (size_t i = 1; i < end; ++i) sum ^= bytes_[i];
    return sum;
  }

  std::array<std::byte, kSize> bytes_{};
};
