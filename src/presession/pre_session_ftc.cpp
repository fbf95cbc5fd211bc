#include "presession/pre_session_ftc.h"

#include "base/logger.h"

namespace {
constexpr size_t kLittleRoom = 2 << 20;  // for what waits unread

std::atomic<int> g_last_serial = 0;
}  // namespace

PreSessionFTC::PreSessionFTC(const Stream& connection, int64_t session_id,
                             HandleRequest handle_request, std::function<bool()> may_send_files)
    : PreSessionChannel("FTC", connection),
      session_id_(session_id),
      serial_(++g_last_serial),
      handle_request_(std::move(handle_request)),
      may_send_files_(std::move(may_send_files)),
      files_(MakeStream(TLV_FILE)),
      reader_(files_, may_send_files_),
      sender_(files_) {
  StartCommands();
}

void PreSessionFTC::Run() {
  LogInfo(LOG_QMF, "[{}] [{}][{}] Start", tag_, session_id_, serial_);
  const auto fit_room = [this] {
    commands_->Admit(may_send_files_() ? TlvLink::kUsualRoom : kLittleRoom);
  };
  fit_room();
  auto result = FtcRecordReader::Result::Record;
  while (!stopped() && sender_.WaitForRoom() &&
         (result = reader_.Read()) == FtcRecordReader::Result::Record) {
    fit_room();
    if (reader_.json().empty() || handle_request_(serial_, reader_.json(), reader_.data()))
      continue;
    LogError(LOG_QMF, "[{}] [{}][{}] Failed handle request", tag_, session_id_, serial_);
    const auto request = FtcRequest::Parse(reader_.json());
    if (request) Send(TransferErrorAnswer(*request, "parameter error"), {});
  }
  if (result == FtcRecordReader::Result::TooLong)
    LogError(LOG_QMF, "[{}] [{}][{}] A record is too long", tag_, session_id_, serial_);
  LogInfo(LOG_QMF, "[{}] [{}][{}] Stop", tag_, session_id_, serial_);
}
