#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "transfer/ftc_message.h"
#include "transport/socket_stream_virtual.h"

/// Reads the records of a file-transfer stream, which follow one another directly:
///
///   JSON length (u32, little-endian) | data length (u32) | JSON text | data
///
/// Each length is below 20 MiB and may be 0. The JSON length may count a final zero byte. A record
/// with a text above 1 MiB, which no request needs, is read as an empty one: as a document it can
/// take 30 times its size and more.
class FtcRecordReader {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr uint32_t kLimit = 20 << 20;

  /// Data above 1 MiB is kept only while `may_send_files` says so; else its record is read as an
  /// empty one too.
  explicit FtcRecordReader(std::shared_ptr<socket_stream_virtual> stream,
                           std::function<bool()> may_send_files = nullptr)
      : stream_(std::move(stream)), may_send_files_(std::move(may_send_files)) {}

  enum class Result { Record, Ended, TooLong };
  /// Waits for the next record, which stays until the next call.
  Result Read();
  /// When bytes last came, maybe of a record that isn't whole yet. Any thread may ask.
  Clock::time_point last_receive() const { return last_receive_; }
  std::string_view json() const;
  std::span<const std::byte> data() const { return {buffer_.data() + json_size_, data_size_}; }

 private:
  bool Receive(std::byte* to, size_t size);

  const std::shared_ptr<socket_stream_virtual> stream_;
  const std::function<bool()> may_send_files_;
  FileBlock buffer_;  // only grows
  size_t json_size_ = 0;
  size_t data_size_ = 0;
  std::atomic<Clock::time_point> last_receive_ = Clock::time_point::min();
};

/// Writes a record without data in one frame. False when it is too long for one.
bool SendFtcText(socket_stream_virtual& stream, std::string_view json);
