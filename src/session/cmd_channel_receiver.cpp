#include "session/cmd_channel_receiver.h"

#include "base/logger.h"
#include "relay/relay_connection.h"
#include "sessiontable/command_msg.h"

namespace {

constexpr char kTag[] = "CmdChannel";

const char* TransportName(const socket_stream_virtual& stream) {
  if (stream.on_tunnel()) return "QUIC";
  const auto relay = std::dynamic_pointer_cast<RelayConnection>(stream.relay_connection());
  return relay ? relay->transport_name() : "";
}

}  // namespace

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
  using std::chrono::steady_clock;
  if (!stream_) return LogError(LOG_QMF, "[{}] No connection", kTag);
  SetThreadName("CmdChReceiver");
  auto last_command = steady_clock::now();
  while (!stop_requested()) {
    CommandMsg command;
    const ssize_t count = stream_->recv_tlv(TLV_CMD_C2S, &command, sizeof command, 1);
    if (count < 0) return ReportExit("Disconnected");
    if (count == 0) {
      if (steady_clock::now() - last_command > silence_limit_) return ReportExit("Timeout");
      continue;
    }
    last_command = steady_clock::now();
    if (command.plugin != 0) continue;
    if (command.type == CMD_KEEP_ALIVE) {
      stream_->send_tlv(TLV_CMD_S2C, &command, sizeof command);
      continue;
    }
    const bool leaves = command.type == CMD_DISCONNECT;
    ObjEvent event = {.type = kCommandEvent, .data = reinterpret_cast<uintptr_t>(&command)};
    SendSignal("ToEnvMgr", &event, false);
    if (leaves) return;
  }
}

void CCmdChannelReceiver::ReportExit(const char* reason) {
  LogError(LOG_QMF, "[{}] [{}] {}", kTag, TransportName(*stream_), reason);
  ObjEvent event;
  SendSignal("Exit", &event, false);
}
