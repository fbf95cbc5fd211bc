#include "transfer/ftc_record_reader.h"

#include "base/byte_reader.h"
#include "base/logger.h"

namespace {
constexpr uint32_t kLongestText = 1 << 20;
constexpr size_t kPiece = 1 << 20;  // the first one of a record always has room
constexpr std::chrono::milliseconds kConnectionCheck{250};
constexpr int kLongestPause = 10;  // s, of a record for which other channels wait
}  // namespace

void FtcRecordReader::DropRecord() {
  json_size_ = data_size_ = 0;
  if (taken_ == 0) return;
  buffer_ = {};
  room_->GiveBack(std::exchange(taken_, 0));
}

bool FtcRecordReader::Receive(std::byte* to, size_t size) {
  while (size > 0) {
    const ssize_t got = stream_->recv(to, size, room_->IsAlone(this) ? kLongestPause : -1);
    if (got <= 0) return false;
    last_receive_ = Clock::now();
    to += got;
    size -= static_cast<size_t>(got);
  }
  return true;
}

/// False when the stream was closed meanwhile.
bool FtcRecordReader::TakeRoom(size_t size) {
  while (!room_->Take(this, size, kConnectionCheck))
    if (!stream_->connected()) return false;
  taken_ += size;
  return true;
}

FtcRecordReader::Result FtcRecordReader::Read() {
  std::byte header[8];
  DropRecord();
  if (!Receive(header, sizeof header)) return Result::Ended;
  ByteReader lengths(header, sizeof header);
  const uint32_t json = lengths.U32Le();
  const uint32_t data = lengths.U32Le();
  if (json >= kLimit || data >= kLimit) return Result::TooLong;
  const bool is_kept = json <= kLongestText;
  const size_t room = is_kept ? json + data : kPiece;
  if (buffer_.size() < room) {
    buffer_.clear();  // nothing to copy
    buffer_.resize(room, boost::container::default_init);
  }
  for (size_t at = 0; at < json + data; at += kPiece) {
    const size_t piece = std::min<size_t>(kPiece, json + data - at);
    if (is_kept && at > 0 && !TakeRoom(piece)) return Result::Ended;
    if (!Receive(&buffer_[is_kept ? at : 0], piece)) return Result::Ended;
  }
  if (!is_kept) {
    LogError(LOG_QMF, "[FTC] A request of {} bytes is passed over", json);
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
