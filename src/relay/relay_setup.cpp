// The set-up of a relay link: the request that makes this host known, the exchange of tokens
// with the viewer, and the inner TLS tunnel.

#include <algorithm>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>

#include "base/json.h"
#include "base/logger.h"
#include "base/registry.h"
#include "relay/relay_connection.h"
#include "relay/relay_tls.h"
#include "relay/tls_stream.h"

namespace {

namespace http = boost::beast::http;

constexpr char kTag[] = "RelayConnection";
constexpr uint32_t kHeaderLimit = 8 << 10;
constexpr uint64_t kBodyLimit = 8 << 20;
constexpr size_t kLoggedBody = 1024;

void LogInvalidJson(int id, const char* transport, const std::string& body) {
  size_t offset = 0;
  std::string reason = "nested too deeply";
  try {
    [[maybe_unused]] const Json parsed = Json::parse(body);
  } catch (const Json::parse_error& error) {
    offset = error.byte;
    reason = error.what();
  }
  LogError(LOG_OBJ, "[{}] [{}][{}] Invalid JSON \"{}\", error offset = {}, {}", kTag, id, transport,
           body.substr(0, kLoggedBody), offset, reason);
}

uint16_t Port(const Json& object, uint16_t fallback) {
  return object.contains("port") ? static_cast<uint16_t>(JsonToUInt(object["port"])) : fallback;
}

std::shared_ptr<RelayZone> ReadZone(const Json& element) {
  auto text = [&element](const char* key) { return JsonToString(JsonMember(element, key)); };
  auto zone = std::make_shared<RelayZone>();
  zone->zone = text("zone");
  zone->region = text("region");
  zone->provider = text("provider");
  zone->tier = text("tier");
  zone->version = text("version");
  zone->ip = text("ip");
  zone->port = Port(element, 443);
  return zone;
}

}  // namespace

bool RelayConnection::Setup() {
  auto fail = [this](const char* problem) {
    LogError(LOG_OBJ, "[{}] [{}][{}] {}", kTag, id(), transport_name(), problem);
    return false;
  };
  if (!CreateRelayStream(nullptr)) return fail("Failed creating relay stream");
  if (!SignalSetupDone().value_or(true) && !web_socket())
    return fail("SignalSetupDone slot failed");
  if (!Handshake()) return fail("Failed handshaking");
  if (!web_socket() && tunnel_ && !SSL_tunnel()) return fail("Failed creating SSL tunnel");
  Start(true);
  return true;
}

std::string RelayConnection::SetupRequest() const {
  std::vector<std::pair<const char*, std::string>> fields = {{"RCT", relay_info_.category_}};
  if (tunnel_) fields.emplace_back("SST", "Ready");
  if (relay_info_.category_ == "command") {
    fields.insert(
        fields.end(),
        {{"QUIC", "Ready"}, {"LST", "zonal"}, {"NTY", "Ready"}, {"STD", "Ready"}, {"SON", "yes"}});
    const std::string region = Registry::Instance().ReadString("CloudRegion");
    if (!region.empty()) fields.emplace_back("BKD", region);
  }
  std::string request =
      "GET /api/qms_connect.json?qms_key=" + relay_info_.relay_key_qms_ + " HTTP/1.1\r\n";
  std::string logged;
  for (const auto& [name, value] : fields) {
    const std::string line = std::string(name) + ": " + value;
    request += line + "\r\n";
    logged += (logged.empty() ? "" : "|") + line;
  }
  for (int logger : {LOG_OBJ, LOG_QMF})
    LogInfo(logger, "[{}] [{}][{}] {}", kTag, id(), transport_name(), logged);
  return request + "\r\n";
}

bool RelayConnection::CreateRelayStream(RelayZones* zones) {
  auto stream = this->stream();
  if (!stream) {
    LogError(LOG_OBJ, "[{}] [{}][{}] No connection", kTag, id(), transport_name());
    return false;
  }
  const std::string request = SetupRequest();
  if (!stream->Write(request.data(), request.size(), limits_.exchange)) {
    LogError(LOG_OBJ, "[{}] [{}][{}] Send failed", kTag, id(), transport_name());
    return false;
  }
  std::string body;
  if (!ReadSetupAnswer(body)) return false;
  if (!body.empty()) ApplySetupAnswer(body, zones);
  return true;
}

bool RelayConnection::ReadSetupAnswer(std::string& body) {
  auto stream = this->stream();
  http::response_parser<http::string_body> parser;
  parser.header_limit(kHeaderLimit);
  parser.body_limit(kBodyLimit);
  parser.eager(true);
  std::string unparsed;
  while (!parser.is_done()) {
    char chunk[4096];
    const ssize_t count = stream->Read(chunk, sizeof chunk, limits_.exchange);
    if (count <= 0) {
      LogError(LOG_OBJ, "[{}] [{}][{}] Recv failed", kTag, id(), transport_name());
      return false;
    }
    unparsed.append(chunk, count);
    boost::system::error_code error;
    unparsed.erase(0, parser.put(boost::asio::buffer(unparsed), error));
    if (error && error != http::error::need_more) {
      LogError(LOG_OBJ, "[{}] [{}][{}] qms_connect parser error: {}", kTag, id(), transport_name(),
               error.message());
      return false;
    }
  }
  if (parser.get().result() != http::status::ok) {
    LogError(LOG_OBJ, "[{}] [{}][{}] qms_connect status code = {}", kTag, id(), transport_name(),
             static_cast<unsigned>(parser.get().result()));
    return false;
  }
  body = std::move(parser.get().body());
  return true;
}

void RelayConnection::ApplySetupAnswer(const std::string& body, RelayZones* zones) {
  const auto answer = ParseJson(body);
  if (!answer) return LogInvalidJson(id(), transport_name(), body);

  if (const Json& quic = JsonMember(*answer, "quic"); quic.is_object()) {
    const std::string host = JsonToString(JsonMember(quic, "ip"));
    const uint16_t port = Port(quic, 0);
    if (!host.empty() && port != 0) {
      LogInfo(LOG_OBJ, "[{}] [{}][{}] QUIC server = {}:{}", kTag, id(), transport_name(), host,
              port);
      SignalQuicServer(host, port);
    }
  }
  const Json& list = JsonMember(*answer, "list");
  if (!zones || !list.is_object()) return;
  zones->clear();
  const Json& zonal = JsonMember(list, "zonal");
  if (!zonal.is_array()) return;
  for (const Json& element : zonal) {
    if (!element.is_object()) continue;
    auto zone = ReadZone(element);
    if (zone->zone.empty() || zone->ip.empty() || zone->port == 0) continue;
    LogInfo(LOG_OBJ, "[{}] [{}][{}] zone {}, {}, {}, t{}, v{}, {}:{}", kTag, id(), transport_name(),
            zone->zone, zone->provider, zone->region, zone->tier, zone->version, zone->ip,
            zone->port);
    zones->emplace(zone->zone, zone);
  }
}

bool RelayConnection::Handshake() {
  auto stream = this->stream();
  if (!stream) {
    LogError(LOG_OBJ, "[{}] [{}][{}] No connection", kTag, id(), transport_name());
    return false;
  }
  LogDebug(LOG_OBJ, "[{}] [{}][{}] Relay handshaking", kTag, id(), transport_name());
  while (true) {
    RelayToken token{};
    const ssize_t count = stream->Read(token.data(), token.size(), limits_.exchange);
    if (count <= 0) {
      LogError(LOG_OBJ, "[{}] [{}][{}] Failed receiving", kTag, id(), transport_name());
      return false;
    }
    const std::string text(token.begin(), std::find(token.begin(), token.end(), '\0'));
    LogDebug(LOG_OBJ, "[{}] [{}][{}] Recv \"{}\", {} bytes", kTag, id(), transport_name(), text,
             count);
    if (static_cast<size_t>(count) != token.size()) {
      LogError(LOG_OBJ, "[{}] [{}][{}] Read {} bytes but expect 10", kTag, id(), transport_name(),
               count);
      return false;
    }
    if (token == kClientAcknowledged) return true;
    if (token != kClientReady && token != kClientReadyForTunnel) continue;
    tunnel_ = token == kClientReadyForTunnel;
    LogDebug(LOG_OBJ, "[{}] [{}][{}] Send \"{}\"", kTag, id(), transport_name(), kHostReady.data());
    if (!stream->Write(kHostReady.data(), kHostReady.size(), limits_.exchange)) {
      LogError(LOG_OBJ, "[{}] [{}][{}] Send \"{}\" failed", kTag, id(), transport_name(),
               kHostReady.data());
      return false;
    }
  }
}

bool RelayConnection::SSL_tunnel() {
  if (web_socket() || !IsConnected()) {
    LogError(LOG_OBJ, "[{}] [{}] SSL_tunnel(): no connection", kTag, id());
    return false;
  }
  if (!tunnel_) {
    LogError(LOG_OBJ, "[{}] [{}] SSL_tunnel(): QMC did not reply CST:Ready", kTag, id());
    return false;
  }
  LogInfo(LOG_OBJ, "[{}] [{}] Begin SSL tunnel", kTag, id());
  if (BuildTunnel()) {
    LogInfo(LOG_OBJ, "[{}] [{}] Start SSL tunnel", kTag, id());
    tlv_mode_ = true;
    return true;
  }
  Close();
  return false;
}

bool RelayConnection::BuildTunnel() {
  const auto deadline = std::chrono::steady_clock::now() + limits_.tunnel;
  auto left = [deadline] {
    return std::max(std::chrono::milliseconds(0),
                    std::chrono::duration_cast<std::chrono::milliseconds>(
                        deadline - std::chrono::steady_clock::now()));
  };
  auto late = [&] {
    if (left().count() == 0) LogError(LOG_OBJ, "[{}] [{}] SSL_tunnel(): timeout", kTag, id());
    return false;
  };
  auto tls = std::static_pointer_cast<TlsStream>(stream());
  if (!tls->AcceptInner(NewTunnelServerSession(), left())) return late();
  LogInfo(LOG_OBJ, "[{}] [{}] SSL version = {:#x}", kTag, id(), tls->inner_version());

  LogDebug(LOG_OBJ, "[{}] [{}] Send \"{}\"", kTag, id(), kHostTunnelReady.data());
  if (!tls->Write(kHostTunnelReady.data(), kHostTunnelReady.size(), left())) return late();
  RelayToken token{};
  const ssize_t count = tls->Read(token.data(), token.size(), left());
  if (count != static_cast<ssize_t>(token.size()) || token != kClientTunnelReady) {
    const std::string text(token.begin(), std::find(token.begin(), token.end(), '\0'));
    LogError(LOG_OBJ, "[{}] [{}] Expecting \"{}\" but got \"{}\"", kTag, id(),
             kClientTunnelReady.data(), text);
    return late();
  }
  tls->SwitchToInner();
  return true;
}
