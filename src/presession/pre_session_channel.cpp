#include "presession/pre_session_channel.h"

#include <system_error>

#include "base/base_thread.h"
#include "base/logger.h"
#include "session/cmd_channel_receiver.h"
#include "sessiontable/session_mgr.h"

namespace {

constexpr uint16_t kNoDeviceType = 0xFFFF;

ViewerInfo ReadViewer(const Json& viewer) {
  const auto text = [&viewer](const char* key) { return JsonToString(JsonMember(viewer, key)); };
  ViewerInfo info;
  info.computer_name = text("deviceName");
  info.display_name = text("displayName");
  info.uuid = text("uuid");
  info.qlid = text("qlid");
  info.version = text("version");
  info.hide_bubble = JsonToBool(JsonMember(viewer, "hideBubble"));
  info.type = static_cast<uint16_t>(JsonToInt(JsonMember(viewer, "deviceType")));
  if (info.type == 0) info.type = kNoDeviceType;
  info.feature_options = static_cast<uint32_t>(strtoul(text("featureOp").c_str(), nullptr, 16));
  info.CompleteDisplayName();
  return info;
}

}  // namespace

PreSessionChannel::PreSessionChannel(const char* tag, const Stream& connection)
    : tag_(tag),
      commands_(std::make_shared<socket_stream_virtual>(TLV_CMD_S2C, connection, true)) {}

PreSessionChannel::Stream PreSessionChannel::MakeStream(TLV_TAG tag) const {
  return std::make_shared<socket_stream_virtual>(tag, commands_, false);
}

void PreSessionChannel::MakeSession(SessionCategory category, const Json& viewer, std::string key) {
  const ViewerInfo info = ReadViewer(viewer);
  LogInfo(LOG_QMF, "[{}] Client {}, device {} ({}), QLID {}, UUID {}, version {}, features {:#x}",
          tag_, info.display_name, info.computer_name, info.type, info.qlid, info.uuid,
          info.version, info.feature_options);
  session_ = SessionMgr::Instance().CreateSession(static_cast<int>(commands_->connection_type()),
                                                  category, 0, std::move(key), true, false);
  session_->UpdateViewer([&info](ViewerInfo& viewer) { viewer = info; });
}

void PreSessionChannel::StartCommands() try {
  command_thread_ = std::thread([this] {
    SetThreadName(tag_);
    const auto handle = [this](const CommandMsg& command) {
      if (command.type != CMD_DISCONNECT) return true;
      LogInfo(LOG_QMF, "[{}] [{}] Client disconnect: {}", tag_, id(), command.wparam);
      return false;
    };
    ReadCommands(*commands_, kSilenceLimit, [this] { return stopped(); }, handle);
    Stop();
  });
} catch (const std::system_error& error) {  // no thread to be had
  LogError(LOG_QMF, "[{}] {}", tag_, error.what());
  Stop();  // its end removes the session
}

void PreSessionChannel::End() {
  Stop();
  if (command_thread_.joinable()) command_thread_.join();
  if (session_) SessionMgr::Instance().DeleteSession(session_->handle());
}

void PreSessionChannel::Stop() {
  stopped_ = true;
  commands_->close();
}

bool PreSessionChannel::SendCommand(const CommandMsg& command) {
  return commands_->send(&command, sizeof command) > 0;
}
