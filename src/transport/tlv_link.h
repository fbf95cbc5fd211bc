#pragma once

#include <sys/types.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>

#include "transport/tlv.h"

/// A transport that carries frames both ways: the relay connection, or a data stream of the
/// peer-to-peer tunnel. Tests put one in memory in their place.
///
/// Any thread may call any operation. Results are byte counts, -1 for a closed transport or
/// a refused payload. A peer that does not take what is sent to it holds nobody up for longer than
/// kSendLimit: the transport is closed then.
class TlvLink {
 public:
  static constexpr std::chrono::seconds kSendLimit{15};
  static constexpr size_t kUsualRoom = 64 << 20;

  virtual ~TlvLink() = default;

  virtual bool IsConnected() const = 0;
  virtual void Close() = 0;
  /// Whole frames only: frames of different threads never mix.
  virtual ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) = 0;
  /// Any number of bytes, in frames of `frame` bytes, the last one with what is left.
  virtual ssize_t SendInFrames(TLV_TAG tag, const void* data, size_t size, size_t frame) {
    for (size_t at = 0; at < size; at += frame) {
      const size_t next = std::min(frame, size - at);
      if (SendTlvData(tag, static_cast<const std::byte*>(data) + at, next) !=
          static_cast<ssize_t>(next))
        return -1;
    }
    return static_cast<ssize_t>(size);
  }
  /// Between 1 and `size` bytes. Waits while nothing is queued, `timeout` seconds (0: not at
  /// all, -1: without limit); 0 when the time ran out or the transport was closed meanwhile.
  virtual ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) = 0;
  /// The same without waiting and without taking the bytes.
  virtual ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size) = 0;
  virtual ssize_t tlv_size(TLV_TAG tag) = 0;
  /// The peer has been admitted: from now on `room` bytes of what it sends may wait here, and no
  /// longer just a few.
  virtual void Admit(size_t /*room*/ = kUsualRoom) {}
};
