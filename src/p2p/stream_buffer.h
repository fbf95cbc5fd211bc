#pragma once

#include <boost/beast/core/flat_buffer.hpp>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace Quic {

/// No peer needs longer messages, and they are buffered before it has proven anything.
constexpr size_t kMaxMessage = 16 << 20;

/// Received bytes of one stream, cut into its messages:
///
///   length (u32, little-endian, 1 or more) | payload
class StreamBuffer {
 public:
  enum class Result { Message, Incomplete, Invalid };

  /// Room for `size` more bytes; Commit makes those written readable.
  std::span<std::byte> Prepare(size_t size) {
    auto room = buffer_.prepare(size);
    return {static_cast<std::byte*>(room.data()), room.size()};
  }
  void Commit(size_t size) { buffer_.commit(size); }

  /// The oldest message, which stays until Consume drops it.
  Result GetNextData(std::span<const std::byte>* message) const;
  void Consume(size_t message_size);

  size_t size() const { return buffer_.size(); }

 private:
  boost::beast::flat_buffer buffer_;
};

}  // namespace Quic
