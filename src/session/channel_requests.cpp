#include "session/channel_requests.h"

#include <atomic>
#include <string_view>

#include "base/json.h"
#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "Control";

enum class Served { Unknown, Channel, Component, NotServed };

Served KindOfChannel(std::string_view type) {
  static constexpr std::pair<std::string_view, Served> kKinds[] = {
      {"remote", Served::Channel},   {"chat", Served::Channel},
      {"file", Served::Channel},     {"cmpt", Served::Component},
      {"fileop", Served::NotServed}, {"diagnosis", Served::NotServed},
      {"diagop", Served::NotServed}, {"usbop", Served::Channel},
  };
  for (const auto& [name, served] : kKinds) {
    if (name == type) return served;
  }
  return Served::Unknown;
}

class ChannelRequest {
 public:
  ChannelRequest(ControllerLinks& links, const ComponentStarter& start_component,
                 const StreamPtr& stream, const ZEPA_MSG& request)
      : links_(links), start_component_(start_component), stream_(stream), request_(request) {}

  void Serve() {
    if (!CheckProof()) return;
    int result = AUTH_REFUSED;
    std::string answer = "{}";
    if (ReadRequest() && links_.FindRelay(kTag, relay_, viewer_uuid_)) {
      switch (served_) {
        case Served::Channel:
          return StartChannel();
        case Served::Component:
          result = StartComponent(&answer);
          break;
        default:
          result = AUTH_NOT_SERVED;
      }
    }
    SendChannelAck(stream_, ACK_CHANNEL, result, answer);
  }

 private:
  bool CheckProof() {
    bool rmm = false;
    proven_key_ = links_.ProvenKey(ProofIn(request_), &rmm);
    if (proven_key_.empty()) {
      LogError(LOG_QMF, "[{}] Cloud session ID not match, reject client", kTag);
      return false;
    }
    LogInfo(LOG_QMF, "[{}] {}Cloud session ID match, accept client", kTag, rmm ? "[RMM] " : "");
    return true;
  }

  bool ReadRequest() {
    const std::string text = JsonTextIn(request_);
    const auto request = ParseJson(text);
    if (!request || !request->is_object()) {
      LogError(LOG_QMF, "[{}] Failed to parse {}", kTag, text);
      return false;
    }
    viewer_uuid_ = JsonToString(JsonMember(*request, "uuid"));
    int quic = 0;
    if (request->contains("quicVersion")) {
      quic = JsonToInt(JsonMember(*request, "quicVersion"));
      LogInfo(LOG_QMF, "[{}] [P2P] cmd auth, client QUIC v{}", kTag, quic);
    }
    const std::string type = LowerCase(JsonToString(JsonMember(*request, "type")));
    if (type.empty()) {
      LogError(LOG_QMF, "[{}] No channel key type", kTag);
      return false;
    }
    served_ = KindOfChannel(type);
    if (served_ == Served::Unknown) LogError(LOG_QMF, "[{}] Unknown channel type {}", kTag, type);
    relay_ = RelayInfo(type, quic);
    return served_ != Served::Unknown;
  }

  void StartChannel() {
    // The channel may keep the callback, and run it late. Only one of the two answers.
    auto answered = std::make_shared<std::atomic<bool>>(false);
    const auto tell_viewer = [answered, stream = stream_](const OrderedJson& relay) {
      if (answered->exchange(true)) return false;
      return SendChannelAck(stream, ACK_CHANNEL, AUTH_OK, relay.dump()) > 0;
    };
    if (links_.StartChannel(relay_, tell_viewer)) return;
    if (!answered->exchange(true)) SendChannelAck(stream_, ACK_CHANNEL, AUTH_NOT_SERVED);
  }

  int StartComponent(std::string* answer) {
    OrderedJson request = {{"relay_addr", relay_.fqdn_},
                           {"relay_port", relay_.port_},
                           {"ssl", true},
                           {"relay_key_qms", relay_.relay_key_qms_}};
    if (!relay_.enforce_qms_relay_url_.empty()) {
      request["enforce_qms_relay_url"] = relay_.enforce_qms_relay_url_;
    }
    const auto add_proof = [&](const char* name, const std::string& secret) {
      const auto checksum = GenerateAuthChecksum(proven_key_, secret);
      if (!checksum.empty()) request[name] = Base64EncodeBytes(checksum);
    };
    add_proof("sharing_auth_hash", links_.SessionSecret(false));
    add_proof("rmm_sharing_auth_hash", links_.SessionSecret(true));
    const int result = start_component_(request.dump());
    if (result == 0) *answer = BuildRelayInfoJson(relay_, false).dump();
    return result;
  }

  ControllerLinks& links_;
  const ComponentStarter& start_component_;
  const StreamPtr& stream_;
  const ZEPA_MSG& request_;
  std::string proven_key_;  // the viewer proves the same to the component
  std::string viewer_uuid_;
  Served served_ = Served::Unknown;
  RelayInfo relay_;
};

}  // namespace

void ServeChannelRequest(ControllerLinks& links, const ComponentStarter& start_component,
                         const StreamPtr& stream, const ZEPA_MSG& request) {
  LogDebug(LOG_QMF, "[{}] AuthCommand", kTag);
  if (!stream) return LogError(LOG_QMF, "[{}] AuthCommand(): no connection", kTag);
  ChannelRequest(links, start_component, stream, request).Serve();
}
