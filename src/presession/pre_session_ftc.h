#pragma once

#include <functional>
#include <span>
#include <string_view>

#include "presession/pre_session_channel.h"
#include "transfer/cloud_file_stream_send_handler.h"
#include "transfer/ftc_record_reader.h"

/// A file-transfer channel: carries the requests and the blocks of files of a session that the
/// viewer has beside it. Whoever serves them answers by the channel's serial number.
class PreSessionFTC : public PreSessionChannel {
 public:
  /// False when nobody serves it.
  using HandleRequest =
      std::function<bool(int serial, std::string_view json, std::span<const std::byte> data)>;

  /// `may_send_files`: whether the viewer has any use for long records, of files or of USB devices.
  /// One who only watches gets little memory.
  PreSessionFTC(const Stream& connection, int64_t session_id, HandleRequest handle_request,
                std::function<bool()> may_send_files);

  void Run() override;
  int64_t id() const override { return session_id_; }
  int serial() const { return serial_; }
  FtcRecordReader::Clock::time_point last_receive() const { return reader_.last_receive(); }
  bool Send(FtcText json, FileBlock data) { return sender_.Push(std::move(json), std::move(data)); }

 private:
  const int64_t session_id_;
  const int serial_;
  const HandleRequest handle_request_;
  const std::function<bool()> may_send_files_;
  const Stream files_;
  FtcRecordReader reader_;
  CCloudFileStreamSendHandler sender_;
};
