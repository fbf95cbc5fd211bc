#include "transfer/ftc_record_reader.h"

#include "base/byte_reader.h"
#include "base/logger.h"

namespace {
constexpr uint32_t kShort = 1 << 20;  // a text is no longer, and anybody may send so much data
}

bool FtcRecordReader::Receive(std::byte* to, size_t size) {
  while (size > 0) {
    const ssize_t got = stream_->recv(to, size, -1);
    if (got <= 0) return false;
    last_receive_ = Clock::now();
    to += got;
    size -= static_cast<size_t>(got);
  }
  return true;
}

FtcRecordReader::Result FtcRecordReader::Read() {
  std::byte header[8];
  json_size_ = data_size_ = 0;
  if (!Receive(header, sizeof header)) return Result::Ended;
  ByteReader lengths(header, sizeof header);
  const uint32_t json = lengths.U32Le();
  const uint32_t data = lengths.U32Le();
  if (json >= kLimit || data >= kLimit) return Result::TooLong;
  const bool is_kept = json <= kShort && (data <= kShort || !may_send_files_ || may_send_files_());
  const size_t size = json + data, piece = is_kept ? size : kShort;
  if (buffer_.size() < piece) {
    buffer_.clear();  // nothing to copy
    buffer_.resize(piece, boost::container::default_init);
  }
  for (size_t at = 0; at < size; at += piece)
    if (!Receive(buffer_.data(), std::min(piece, size - at))) return Result::Ended;
  if (!is_kept) {
    LogError(LOG_QMF, "[FTC] A request of {} bytes is passed over", size);
    return Result::Record;
  }
  json_size_ = json;
  data_size_ = data;
  return Result::Record;
}

std::string_view FtcRecordReader::json() const {
  std::string_view text(reinterpret_cast<const char*>(buffer_.data()), json_size_);
  if (text.ends_with('\0')) text.remove_suffix(1);
  return text;
}

bool SendFtcText(socket_stream_virtual& stream, std::string_view json) {
  std::string record;
  PutLe(record, json.size(), 4);
  PutLe(record, 0, 4);
  record += json;
  return record.size() <= kTlvMaxPayload &&
         stream.send(record.data(), record.size()) == static_cast<ssize_t>(record.size());
}
