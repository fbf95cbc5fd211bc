#include "backend/relay_info.h"

OrderedJson BuildRelayInfoJson(const RelayInfo& info, bool allow_quic) {
  OrderedJson relay = {{"fqdn", info.fqdn_},
                       {"ip_addr", info.ip_addr_},
                       {"type", info.category_},
                       {"relay_key_qmc", info.relay_key_qmc_},
                       {"port", info.port_}};
  if (!info.enforce_qmc_relay_url_.empty())
    relay["enforce_qmc_relay_url"] = info.enforce_qmc_relay_url_;
  OrderedJson document = {{"relay_info", std::move(relay)}};
  if (allow_quic && info.quic_version_ == kQuicVersion)
    document["quic_info"] = {{"version", kQuicVersion},
                             {"server_host", info.quic_server_host_},
                             {"server_port", info.quic_server_port_}};
  return document;
}
