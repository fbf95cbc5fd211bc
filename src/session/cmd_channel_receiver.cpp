#include "session/cmd_channel_receiver.h"

#include "base/logger.h"
#include "relay/relay_connection.h"
#include "session/session_events.h"

namespace {

constexpr char kTag[] = "CmdChannel";

const char* TransportName(const socket_stream_virtual& stream) {
  if (stream.on_tunnel()) return "QUIC";
  const auto relay = std::dynamic_pointer_cast<RelayConnection>(stream.relay_connection());
  return relay ? relay->transport_name() : "";
}

}  // namespace

const char* ReadCommands(socket_stream_virtual& stream, std::chrono::seconds silence_limit,
                         const std::function<bool()>& stopped,
                         const std::function<bool(CommandMsg&)>& handle) {
  using std::chrono::steady_clock;
  const auto lost = [&stream](const char* reason) {
    LogError(LOG_QMF, "[{}] [{}] {}", kTag, TransportName(stream), reason);
    return reason;
  };
  auto last_command = steady_clock::now();
  while (!stopped()) {
    CommandMsg command;
    const ssize_t count = stream.recv_tlv(TLV_CMD_C2S, &command, sizeof command, 1);
    if (count < 0) return lost("Disconnected");
    if (count == 0) {
      if (steady_clock::now() - last_command > silence_limit) return lost("Timeout");
      continue;
    }
    last_command = steady_clock::now();
    if (command.plugin != 0) continue;
    if (command.type == CMD_KEEP_ALIVE)
      stream.send_tlv(TLV_CMD_S2C, &command, sizeof command);
    else if (!handle(command))
      break;
  }
  return nullptr;
}

CCmdChannelReceiver::CCmdChannelReceiver(CBaseObj* parent,
                                         std::shared_ptr<socket_stream_virtual> stream,
                                         std::chrono::seconds silence_limit)
    : CBaseObj(parent), stream_(std::move(stream)), silence_limit_(silence_limit) {
  Init(0);
}

CCmdChannelReceiver::~CCmdChannelReceiver() {
  Stop();
  Join(-1);
}

void CCmdChannelReceiver::Run() {
  if (!stream_) return LogError(LOG_QMF, "[{}] No connection", kTag);
  SetThreadName("CmdChReceiver");
  const auto handle = [this](CommandMsg& command) {
    const bool leaves = command.type == CMD_DISCONNECT;
    ObjEvent event = {.type = EVENT_CLIENT_COMMAND, .data = reinterpret_cast<uintptr_t>(&command)};
    SendSignal("ToEnvMgr", &event, false);
    return !leaves;
  };
  if (!ReadCommands(*stream_, silence_limit_, [this] { return stop_requested(); }, handle)) return;
  ObjEvent event;
  SendSignal("Exit", &event, false);
}
