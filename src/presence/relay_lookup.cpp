#include "backend/backend_api.h"
#include "backend/backend_host.h"
#include "base/registry.h"
#include "presence/backend_call.h"
#include "presence/be_state.h"

namespace {

void TakeRelay(const Json& relay, RelayInfo& info) {
  auto text = [&relay](const char* key) { return JsonToString(JsonMember(relay, key)); };
  info.fqdn_ = text("fqdn");
  info.ip_addr_ = text("ip_addr");
  uint32_t port = JsonToUInt(JsonMember(relay, "port"));
  info.port_ = port <= UINT16_MAX ? static_cast<uint16_t>(port) : 0;
  info.relay_key_qms_ = text("relay_key_qms");
  info.relay_key_qmc_ = text("relay_key_qmc");
  info.enforce_qmc_relay_url_ = text("enforce_qmc_relay_url");
  info.enforce_qms_relay_url_ = text("enforce_qms_relay_url");
}

void TakeZones(const Json& relay, RelayInfo& info) {
  info.zone_relay_mappings_.clear();
  const Json& zones = JsonMember(relay, "zone_relay_mappings");
  if (!zones.is_object()) return;
  for (const auto& [zone, host] : zones.items()) {
    info.zone_relay_mappings_[zone] = JsonToString(host);
    LogInfo(LOG_QMF, "[{}] zone_relay_mappings_[{}] = {}", kTag, zone, JsonToString(host));
  }
}

}  // namespace

int QMSZorBEMach::GetRelayInfo(RelayInfo& info, const std::string& client_uuid) {
  if (info.category_.empty()) return 0;

  Registry& registry = Registry::Instance();
  info.relay_fe_ = registry.ReadString("CloudRelayFrontEnd");
  std::string suffix = info.relay_fe_.empty() ? "" : ", RFE = " + info.relay_fe_;
  if (info.category_ == "command") {
    info.zone_.clear();
    LogInfo(LOG_OBJ, "[{}] Get relay info for {}{}", kTag, info.category_, suffix);
  } else {
    info.zone_ = registry.ReadString("CloudRelayZone");
    LogInfo(LOG_OBJ, "[{}] Get relay info for {}, zone = {}{}", kTag, info.category_, info.zone_,
            suffix);
  }

  std::unique_lock lock(relay_info_mutex_);
  BackendCall call;
  const std::string token = env_.access_token_;
  CBackendApi(token).GetRelayInfo(call.http_status, call.answer, DeviceId(), client_uuid,
                                  info.category_, info.zone_, info.relay_fe_);
  lock.unlock();
  call.Report(8, call.Result());
  if (call.Result() != kBackendSuccess) {
    LogError(LOG_QMF, "[{}] Failed to get relay info{}, result = {}", kTag, suffix, call.Result());
    if (call.Result() == kBackendLoginExpired && token == env_.access_token_.Get())
      ReportLoginExpired();
    // The next heartbeat, which would notice that the back end has moved, may be hours away.
    if (call.http_status == 0 && !HasErrand()) DoAtRest([this] { FollowSettings(false); });
    return 0;
  }

  const Json& relay = call.Data("relay_info");
  const std::string category = JsonToString(JsonMember(relay, "category"));
  if (category != info.category_) {
    LogError(LOG_QMF, "[{}] Wrong relay category '{}', requested '{}'", kTag, category,
             info.category_);
    return 0;
  }
  TakeRelay(relay, info);

  if (info.quic_version_ == kQuicVersion) {
    RelayInfo command_relay = links().relay->GetRelayInfo();
    info.quic_server_host_ = command_relay.quic_server_host_;
    info.quic_server_port_ = command_relay.quic_server_port_;
    info.is_remote_ = info.category_ == "remote";
    if (!registry.ReadBool("EnableQUIC", true) || info.quic_server_host_.empty() ||
        info.quic_server_port_ == 0)
      info.quic_version_ = 0;
  } else {
    info.quic_version_ = 0;
  }

  if (env_.server_id_ == kGatewayServerId) {
    if (JsonToBool(call.Command("gateway_relay"))) {
      info.fqdn_ = env_.server_host_;
      info.port_ = env_.server_port_;
    }
    TakeZones(relay, info);
  }
  if (info.fqdn_.empty()) info.fqdn_ = info.ip_addr_;
  if (info.fqdn_.empty() || info.port_ == 0 || info.relay_key_qms_.empty())
    LogError(LOG_QMF, "[{}] Empty relay info!", kTag);
  return kBackendSuccess;
}
