#include <algorithm>

#include "base/json.h"
#include "base/logger.h"
#include "base/text.h"
#include "session/environment_mgr.h"
#include "session/transfer_channel.h"
#include "sessiontable/session_mgr.h"
#include "transfer/ftc_record_reader.h"

namespace {

constexpr char kTag[] = "Environ";

}  // namespace

void CEnvironmentMgr::MakeTransfers() {
  const auto& make = services_.parts->transfers;
  if (!make) return;
  file_stream_ = std::make_shared<socket_stream_virtual>(TLV_FILE, client_stream_, false);
  transfers_ = make(
      Context(), {.finished =
                      [](int64_t session_id, const FileTransferRecord& record) {
                        SessionMgr::Instance().ReportFileTransfer(session_id, record);
                      },
                  .upload =
                      [this](const std::string& file_id, uint64_t size, const std::string& path) {
                        if (drag_drop_) drag_drop_->OnUpload(file_id, size, path);
                      }});
  if (!transfers_) return LogError(LOG_OBJ, "[{}] Remote FTC start failed", kTag);
  // On a slow disk a request may take longer than the session lasts.
  file_requests_ = std::make_shared<CCloudFileStreamHandler>(
      file_stream_, [this, weak = weak_from_this()](std::string_view json) {
        if (const auto held = weak.lock()) OnFileStreamRequest(json);
      });
}

void CEnvironmentMgr::OnFileStreamRequest(std::string_view json) {
  const auto request = ParseJson(json);
  if (!request) return LogError(LOG_OBJ, "[{}] Failed to parse a file request", kTag);
  const std::string name = JsonToString(JsonMember(*request, "request"));
  if (name == "newSession") return OnNewSession(*request);
  if (name == "closeFile" || name == "cancelFile") {
    LogInfo(LOG_OBJ, "[{}] RemoteFTC: Got FTC cmd: {}, ID: {}", kTag, name,
            JsonToString(JsonMember(*request, "fileID")));
    AddRemoteFTCAction(0, std::string(json), nullptr, 0);
    return;
  }
  LogError(LOG_OBJ, "[{}] RemoteFTC: Wrong File format - request {}", kTag, json);
}

void CEnvironmentMgr::OnNewSession(const Json& request) {
  // It goes into requests to the back end and to the relay.
  const std::string type = LowerCase(JsonToString(JsonMember(request, "type")));
  if (!std::all_of(type.begin(), type.end(), [](char c) { return c >= 'a' && c <= 'z'; }))
    return LogError(LOG_OBJ, "[{}] Wrong type of file channel", kTag);
  // From here on this session may go at any time.
  const auto send = [stream = file_stream_](const std::string& answer) {
    return SendFtcText(*stream, answer);
  };
  if (!OpenTransferChannel(services_.links, request, type, session()->viewer().uuid, send))
    send("{}");
}

bool CEnvironmentMgr::AddRemoteFTCAction(int channel, const std::string& request, const void* data,
                                         size_t size) {
  const int64_t id = session()->id();
  if (!running() || !transfers_ || id == 0) {
    LogError(LOG_OBJ, "[{}] {}", kTag, id == 0 ? "No session ID" : "No RemoteFTCHandler");
    return false;
  }
  const bool known = transfers_->AddAction(id, channel, request, data, size);
  services_.idle->MarkFileTransfer(handle(), transfers_->busy());
  return known;
}
