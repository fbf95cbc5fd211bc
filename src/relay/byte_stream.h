#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstddef>

/// An encrypted connection to a relay, over TLS or a WebSocket. One thread reads while any
/// number write and another closes.
class ByteStream {
 public:
  using Limit = std::chrono::milliseconds;
  static constexpr Limit kNoLimit = Limit::max();

  virtual ~ByteStream() = default;

  virtual bool IsOpen() const = 0;
  /// Between 1 and `size` bytes of what one record or message brought; 0 when the time ran out,
  /// -1 once the stream ended.
  virtual ssize_t Read(void* buffer, size_t size, Limit limit) = 0;
  /// All bytes, as one message. A stream that could not take them is closed, because the peer
  /// may have received a part.
  virtual bool Write(const void* data, size_t size, Limit limit) = 0;
  /// Wakes everyone who waits.
  virtual void Close() = 0;
  /// The socket, to tell connections apart in a log.
  virtual int id() const = 0;
};
