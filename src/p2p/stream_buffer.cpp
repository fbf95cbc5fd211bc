#include "p2p/stream_buffer.h"

#include "base/byte_reader.h"

namespace Quic {

namespace {
constexpr size_t kLengthSize = 4;
constexpr size_t kKeptCapacity = 1 << 20;
}  // namespace

StreamBuffer::Result StreamBuffer::GetNextData(std::span<const std::byte>* message) const {
  ByteReader reader(buffer_.data().data(), buffer_.size());
  const size_t length = reader.U32Le();
  if (!reader.ok()) return Result::Incomplete;
  if (length == 0 || length > kMaxMessage) return Result::Invalid;
  if (reader.left() < length) return Result::Incomplete;
  *message = reader.Bytes(length);
  return Result::Message;
}

void StreamBuffer::Consume(size_t message_size) {
  buffer_.consume(kLengthSize + message_size);
  if (buffer_.size() == 0 && buffer_.capacity() > kKeptCapacity) buffer_.shrink_to_fit();
}

}  // namespace Quic
