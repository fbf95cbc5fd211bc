#pragma once

#include <array>
#include <boost/asio/buffer.hpp>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

/// One datagram between the tunnel's socket and the relay or the peer:
///
///   type | subtype | 6 reserved bytes | payload
///
/// The payload is a whole QUIC packet, empty in a hole punch. Datagrams of the tunnel's own
/// QUIC endpoints, which reach the socket over loopback, have no header.
class UdpPacket {
 public:
  enum Type : uint8_t { Cmd = 1, Data = 2, HolePunch = 3 };
  enum Subtype : uint8_t { Request = 0, Response = 1 };
  static constexpr size_t kHeaderSize = 8;

  UdpPacket() = default;
  /// The payload is not copied: it must outlive the packet.
  UdpPacket(Type type, std::span<const std::byte> payload) : header_{type}, payload_(payload) {}
  explicit UdpPacket(Subtype punch) : header_{HolePunch, punch} {}

  /// False for a datagram shorter than the header.
  bool Parse(std::span<const std::byte> datagram) {
    *this = {};
    if (datagram.size() < kHeaderSize) return false;
    memcpy(header_.data(), datagram.data(), kHeaderSize);
    payload_ = datagram.subspan(kHeaderSize);
    return true;
  }

  uint8_t type() const { return header_[0]; }
  uint8_t subtype() const { return header_[1]; }
  std::span<const std::byte> payload() const { return payload_; }
  /// The header of all packets of that type but hole punches.
  static std::span<const std::byte> Header(Type type) {
    static constexpr std::array<uint8_t, kHeaderSize> kCmd{Cmd}, kData{Data};
    return std::as_bytes(std::span(type == Cmd ? kCmd : kData));
  }
  /// Header and payload for one gathered send.
  std::array<boost::asio::const_buffer, 2> Buffers() const {
    return {boost::asio::buffer(header_), boost::asio::buffer(payload_.data(), payload_.size())};
  }

 private:
  std::array<uint8_t, kHeaderSize> header_{};
  std::span<const std::byte> payload_;
};
