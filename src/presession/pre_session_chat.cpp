#include "presession/pre_session_chat.h"

#include <filesystem>

#include "base/logger.h"

namespace {

constexpr uint32_t kShowTranscriptWarning = 10;
constexpr uint32_t kNotDelivered = 5;  // reason of a disconnect

}  // namespace

PreSessionChat::PreSessionChat(const Stream& connection, const Json& viewer, bool rmm,
                               ShowLine show_line)
    : PreSessionChannel("Chat", connection),
      show_line_(std::move(show_line)),
      received_(MakeStream(TLV_DATA_C2S)),
      items_(std::make_shared<CDataCHProcess>(MakeStream(TLV_DATA_S2C))) {
  items_->SetAckMode(1);
  items_->SetFile64(true);
  MakeSession(rmm ? SESSION_CHAT_RMM : SESSION_CHAT, viewer);
  StartCommands();
}

void PreSessionChat::Run() {
  bool open = SendCommand(SessionIdCommand(id()));
  if (open && !session()->transcript().url.empty())
    open = SendCommand({.type = CMD_HOST_REQUEST, .wparam = kShowTranscriptWarning});
  while (open && !stopped()) {
    DataChannelPacket packet;
    if (received_->recv(packet.bytes().data(), DataChannelPacket::kSize, -1) <= 0) break;
    std::string name;
    if (items_->RecvHandler(packet, name) != CDataCHProcess::ITEM_RECEIVED) continue;
    const std::string path = std::filesystem::path(items_->GetWorkDir()) / name;
    open = OnItem(path);
    std::error_code ignored;
    std::filesystem::remove(path, ignored);
  }
}

bool PreSessionChat::OnItem(const std::string& path) {
  if (CDataCHProcess::GetFileType(path) != ITEM_CHAT) return true;
  if (show_line_(std::to_string(id()), session()->viewer().display_name, ReadChatItem(path)))
    return true;
  LogError(LOG_QMF, "[{}] [{}] The chat window does not take a line", tag_, id());
  SendCommand({.type = CMD_DISCONNECT, .wparam = kNotDelivered});
  return false;
}

bool PreSessionChat::SendMessage(const std::string& text) {
  const std::string path = text.empty() || stopped() ? "" : WriteChatItem(text);
  if (path.empty()) return false;
  items_->PushItem(path);
  return true;
}
