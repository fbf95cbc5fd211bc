#include <algorithm>
#include <array>

#include "backend/results.h"
#include "base/byte_reader.h"
#include "base/json.h"
#include "base/logger.h"
#include "base/text.h"
#include "session/environment_mgr.h"
#include "sessiontable/session_mgr.h"

namespace {

constexpr char kTag[] = "Environ";
constexpr int kQuicVersion = 3;
constexpr size_t kLongestAnswer = 2043;

}  // namespace

void CEnvironmentMgr::MakeTransfers() {
  const auto& make = services_.parts->transfers;
  if (!make) return;
  file_stream_ = std::make_shared<socket_stream_virtual>(TLV_FILE, client_stream_, false);
  transfers_ = make(Context(), file_stream_,
                    {.request = [this](const std::string& json) { OnFileStreamRequest(json); },
                     .started = [this] { services_.idle->MarkFileTransfer(handle(), true); },
                     .finished =
                         [this](int64_t session_id, const FileTransferRecord& record) {
                           OnFileTransferStatus(session_id, record);
                         }});
  if (!transfers_) LogError(LOG_OBJ, "[{}] Remote FTC start failed", kTag);
}

void CEnvironmentMgr::OnFileStreamRequest(const std::string& json) {
  const auto request = ParseJson(json);
  if (!request) return LogError(LOG_OBJ, "[{}] Failed to parse a file request", kTag);
  const std::string name = JsonToString(JsonMember(*request, "request"));
  if (name == "newSession") return OpenTransferChannel(*request);
  if (name == "closeFile" || name == "cancelFile") {
    LogInfo(LOG_OBJ, "[{}] RemoteFTC: Got FTC cmd: {}, ID: {}", kTag, name,
            JsonToString(JsonMember(*request, "fileID")));
    AddRemoteFTCAction(0, json, nullptr, 0);
    return;
  }
  LogError(LOG_OBJ, "[{}] RemoteFTC: Wrong File format - request {}", kTag, json);
}

void CEnvironmentMgr::OpenTransferChannel(const Json& request) {
  // It goes into requests to the back end and to the relay.
  const std::string type = LowerCase(JsonToString(JsonMember(request, "type")));
  if (!std::all_of(type.begin(), type.end(), [](char c) { return c >= 'a' && c <= 'z'; }))
    return LogError(LOG_OBJ, "[{}] Wrong type of file channel", kTag);
  int quic_version = 0;
  if (const Json& offered = JsonMember(request, "quicVersion"); !offered.is_null()) {
    quic_version = JsonToInt(offered);
    LogInfo(LOG_OBJ, "[{}] [P2P] cmd auth, client QUIC v{}", kTag, quic_version);
  }
  RelayInfo info(type, quic_version == kQuicVersion ? kQuicVersion : 0);
  if (int result = services_.links->GetRelayInfo(info, UriEscape(session()->viewer().uuid));
      result != kBackendSuccess)
    return LogError(LOG_OBJ, "[{}] GetRelayInfo({}) failed with {}", kTag, type, result);
  LogInfo(LOG_OBJ, "[{}] RemoteFTC: Got new session request, type = {}", kTag, type);

  OrderedJson answer;
  BuildRelayInfoJson(answer, info, true);
  answer["request"] = "newSession";
  // The channel may come up after this session has gone.
  const auto on_setup = [weak = weak_from_this(), text = answer.dump()] {
    const auto live = std::dynamic_pointer_cast<CEnvironmentMgr>(weak.lock());
    return live && live->SendSessionRequestResponse(text);
  };
  if (services_.links->StartChannel(info, on_setup)) return;
  LogError(LOG_OBJ, "[{}] Failed to start new {} channel", kTag, type);
  SendSessionRequestResponse("{}");
}

bool CEnvironmentMgr::SendSessionRequestResponse(const std::string& json) {
  if (json.size() > kLongestAnswer) {
    LogError(LOG_OBJ, "[{}] session request response size error, json len: {}", kTag, json.size());
    return false;
  }
  std::string header;
  PutLe(header, json.size(), 4);
  PutLe(header, 0, 4);  // no data follows the text
  std::lock_guard lock(file_stream_mutex_);
  for (const std::string_view part : {std::string_view(header), std::string_view(json)}) {
    if (ssize_t sent = file_stream_->send(part.data(), part.size()); sent <= 0) {
      LogError(LOG_OBJ, "[{}] send() failed with {}", kTag, sent);
      return false;
    }
  }
  return true;
}

bool CEnvironmentMgr::AddRemoteFTCAction(int channel, const std::string& request, const void* data,
                                         size_t size) {
  const int64_t id = session()->id();
  if (!running() || !transfers_ || id == 0) {
    LogError(LOG_OBJ, "[{}] {}", kTag, id == 0 ? "No session ID" : "No RemoteFTCHandler");
    return false;
  }
  return transfers_->AddAction(id, channel, request, data, size);
}

void CEnvironmentMgr::OnFileTransferStatus(int64_t session_id, const FileTransferRecord& record) {
  constexpr int kUpload = 1;
  if (record.direction == kUpload && files_) files_->ChangeOwner(record.path);
  SessionMgr::Instance().ReportFileTransfer(session_id, record);
  services_.idle->MarkFileTransfer(handle(), false);
}
