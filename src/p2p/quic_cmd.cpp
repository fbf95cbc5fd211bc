#include "p2p/quic_cmd.h"

#include "base/json.h"
#include "base/logger.h"

namespace QuicCmd {

namespace {

constexpr char kTag[] = "UdpP2PConn";
constexpr int kIPv4 = 2;
constexpr size_t kMaxCandidates = 16;  // each gets a datagram every half second

bool ParseAddress(const Json& json, PeerAddresses::Endpoint* endpoint) {
  const std::string ip = JsonToString(JsonMember(json, "ip"));
  boost::system::error_code error;
  boost::asio::ip::address address;
  if (JsonToUInt(JsonMember(json, "family")) == kIPv4)
    address = boost::asio::ip::make_address_v4(ip, error);
  else
    address = boost::asio::ip::make_address_v6(ip, error);
  *endpoint = {address, static_cast<uint16_t>(JsonToUInt(JsonMember(json, "port")))};
  return !error;
}

/// The first thing that is wrong with the BIND, or null.
const char* ParseBind(const Json& bind, Message* message) {
  message->peer_key = JsonToString(JsonMember(bind, "peer_key"));
  if (message->peer_key.empty()) return "peer_key";

  PeerAddresses& peer = message->peer;
  const Json& turn = JsonMember(bind, "turn");
  if (!turn.is_object()) return "turn";
  peer.turn = JsonToBool(JsonMember(turn, "enable"));

  const Json& stun = JsonMember(bind, "stun");
  if (!stun.is_object()) return "stun";
  peer.stun = JsonToBool(JsonMember(stun, "enable"));
  const Json& address = JsonMember(stun, "address");
  if (!address.is_object() || !ParseAddress(address, &peer.stun_address) ||
      peer.stun_address.port() == 0)
    return "stun address";

  const Json& direct = JsonMember(bind, "direct");
  if (!direct.is_object() || !direct.contains("address")) return "direct";
  peer.direct = JsonToBool(JsonMember(direct, "enable"));
  if (!peer.direct) return nullptr;
  const Json& candidates = JsonMember(direct, "address");
  if (!candidates.is_array()) return "direct address";
  for (const Json& candidate : candidates) {
    if (peer.direct_addresses.size() == kMaxCandidates) break;
    if (!candidate.is_object()) return "direct address";
    PeerAddresses::Endpoint endpoint;
    if (!ParseAddress(candidate, &endpoint)) {
      LogError(LOG_OBJ, "[{}] Invalid direct address, keeping {}", kTag,
               peer.direct_addresses.size());
      break;
    }
    peer.direct_addresses.push_back(endpoint);
  }
  return nullptr;
}

}  // namespace

std::optional<Message> Parse(std::string_view text) {
  text = text.substr(0, text.find('\0'));
  const auto json = ParseJson(text);
  if (!json || !json->is_object()) {
    LogError(LOG_OBJ, "[{}] Failed to parse a command of {} bytes", kTag, text.size());
    return std::nullopt;
  }
  Message message{static_cast<Command>(JsonToInt(JsonMember(*json, "cmd"))), 0, {}, {}};
  switch (message.command) {
    case REG_R:
      message.result = JsonToInt(JsonMember(*json, "result"));
      return message;
    case BIND:
      if (const char* wrong = ParseBind(JsonMember(*json, "bind"), &message)) {
        LogError(LOG_OBJ, "[{}] Invalid '{}' in 'BIND'", kTag, wrong);
        return std::nullopt;
      }
      return message;
    default:
      LogError(LOG_OBJ, "[{}] Recv invalid cmd type {}", kTag, static_cast<int>(message.command));
      return std::nullopt;
  }
}

std::string BuildReg(const std::string& key) {
  return OrderedJson{{"cmd", REG}, {"reg", {{"key", key}}}}.dump();
}

std::string BuildBindResult(const PeerAddresses* own) {
  if (!own) return OrderedJson{{"cmd", BIND_R}, {"result", -1}}.dump();
  OrderedJson direct = {{"enable", own->direct}};
  if (own->direct) {
    direct["address"] = OrderedJson::array();
    for (const auto& endpoint : own->direct_addresses)
      direct["address"].push_back(
          {{"ip", endpoint.address().to_string()}, {"port", endpoint.port()}, {"family", kIPv4}});
  }
  return OrderedJson{
      {"cmd", BIND_R},
      {"result", 1},
      {"bind",
       {{"turn", {{"enable", own->turn}}}, {"stun", {{"enable", own->stun}}}, {"direct", direct}}}}
      .dump();
}

std::string BuildUnbind() { return OrderedJson{{"cmd", UNBIND}}.dump(); }

}  // namespace QuicCmd
