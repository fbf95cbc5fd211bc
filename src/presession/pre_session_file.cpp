#include "presession/pre_session_file.h"

#include <filesystem>

#include "base/logger.h"
#include "session/session_parts.h"
#include "session/transfer_channel.h"
#include "sessiontable/session_mgr.h"
#include "transfer/cloud_file_stream_handler.h"
#include "transfer/ftc_record_reader.h"

namespace {

constexpr int kJoinLimit = 3000;  // ms
constexpr int kNoChannel = -1;
constexpr int64_t kBrowse = 0x10;  // of the viewer's feature options
constexpr int64_t kTransfer = 0x4;

}  // namespace

PreSessionFile::PreSessionFile(const Stream& connection, const Json& viewer, bool rmm,
                               std::shared_ptr<ControllerLinks> links,
                               decltype(FileTransferLinks::answer) answer)
    : PreSessionChannel("File", connection),
      links_(std::move(links)),
      received_(MakeStream(TLV_DATA_C2S)),
      file_stream_(MakeStream(TLV_FILE)),
      items_(std::make_shared<CDataCHProcess>(MakeStream(TLV_DATA_S2C))),
      browser_(MakeStream(TLV_DATA_S2C), MakeItemChannel(items_, 0)),
      transfers_(
          {.user = [this] { return browser_.user(); },
           .answer =
               [this, answer = std::move(answer)](int channel, FtcText json, FileBlock data) {
                 if (channel == kNoChannel)
                   end_answer_ = json.Take();
                 else
                   answer(channel, std::move(json), std::move(data));
               },
           .finished =
               [](int64_t session_id, const FileTransferRecord& record) {
                 SessionMgr::Instance().ReportFileTransfer(session_id, record);
               },
           .desktop_upload = nullptr}) {
  items_->SetAckMode(1);
  items_->SetFile64(true);
  MakeSession(rmm ? SESSION_FILE_RMM : SESSION_FILE, viewer, MakeSessionKey());
  session()->UpdateViewer([&viewer](ViewerInfo& info) {
    const auto text = [&viewer](const char* key) { return JsonToString(JsonMember(viewer, key)); };
    info.account = {.user = text("osAcct"), .domain = text("osDomain")};
    if (info.feature_options & kBrowse) info.feature_options |= kTransfer;
  });
}

void PreSessionFile::Run() {
  const ViewerInfo viewer = session()->viewer();
  session()->UpdateViewer([](ViewerInfo& info) { info.account = {}; });
  if (viewer.account.user.empty()) return;  // that would stand for the desktop user
  // The viewer is told of its directions later, but may ask for files at once.
  const SessionPermission permission = session()->permission();
  if (!permission.text().empty())
    transfers_.SetTransferControl(SessionTransfers::Allowed(permission));
  browser_.InitWithUser(viewer.account.user, (viewer.feature_options & kHiddenFilesOption) != 0);
  StartCommands();
  // A request may still wait for its relay when the channel ends.
  const auto weak = weak_from_this();
  const auto requests =
      std::make_shared<CCloudFileStreamHandler>(file_stream_, [weak](std::string_view json) {
        if (const auto live = weak.lock()) static_cast<PreSessionFile&>(*live).OnRequest(json);
      });
  requests->Init(0);
  requests->Start();
  if (SendCommand(SessionIdCommand(id()))) Receive();
  Stop();
  requests->Stop();
  requests->Join(kJoinLimit);
  transfers_.Stop();
}

void PreSessionFile::Receive() {
  while (!stopped()) {
    DataChannelPacket packet;
    if (received_->recv(packet.bytes().data(), DataChannelPacket::kSize, -1) <= 0) return;
    if (packet.channel() != 0 || packet.length() > DataChannelPacket::kSize) continue;
    if (packet.type() >= PACKET_FILE_REQUEST_FIRST && packet.type() <= PACKET_FILE_REQUEST_LAST) {
      browser_.HandleDataMsg(packet);
      continue;
    }
    std::string name;
    if (items_->RecvHandler(packet, name) != CDataCHProcess::ITEM_RECEIVED) continue;
    std::error_code ignored;  // nobody here takes files that come as items
    std::filesystem::remove(std::filesystem::path(items_->GetWorkDir()) / name, ignored);
  }
}

void PreSessionFile::SetFileTransferControl(bool up, bool down) {
  transfers_.SetTransferControl(SessionTransfers::Allowed(session()->permission()));
  const uint32_t directions =
      (up ? SessionTransfers::UPSTREAM : 0) | (down ? SessionTransfers::DOWNSTREAM : 0);
  SendCommand({.type = CMD_FILE_TRANSFER_CONTROL, .wparam = directions});
  LogInfo(LOG_QMF, "[{}] [{}] Sent file transfer control up: {}, down: {}", tag_, id(), up, down);
}

void PreSessionFile::OnRequest(std::string_view json) {
  const auto request = ParseJson(json);
  const std::string name = request ? JsonToString(JsonMember(*request, "request")) : "";
  const auto send = [stream = file_stream_](const std::string& answer) {
    return SendFtcText(*stream, answer);
  };
  if (name == "newSession") {
    OpenTransferChannel(links_, *request, "fileop", session()->viewer().uuid, send);
  } else if (name == "closeFile" || name == "cancelFile") {
    end_answer_.clear();
    AddAction(kNoChannel, json, {});
    // The viewer waits here for its own words, unless the file could not be stored.
    const auto answer = FtcRequest::Parse(end_answer_);
    const bool failed = answer && !answer->Text("error").empty();
    send(failed ? end_answer_ : std::string(json));
  }
}
