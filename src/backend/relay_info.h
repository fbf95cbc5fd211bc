#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/json.h"

/// The version of QUIC that this host offers to viewers.
constexpr int kQuicVersion = 3;

/// One relay for one category of use, as the back end describes it. A copy stands alone.
struct RelayInfo {
  RelayInfo() = default;
  RelayInfo(std::string category, int viewer_quic_version)
      : category_(std::move(category)),
        quic_version_(viewer_quic_version == kQuicVersion ? kQuicVersion : 0) {}

  std::string category_;  // "command", or the type of a viewer's channel ("remote", ...)
  std::string zone_;
  std::string relay_fe_;  // relay front end sent with the request
  std::string fqdn_;
  std::string ip_addr_;
  std::string relay_key_qms_;  // this host's key; never leaves it
  std::string relay_key_qmc_;  // the viewer's key
  uint16_t port_ = 443;
  std::string enforce_qmc_relay_url_;
  std::string enforce_qms_relay_url_;  // WebSocket URL that this host must use, or empty
  std::vector<std::string> package_names_ = {"com.quillmere.remote"};  // WebSocket subprotocols
  std::map<std::string, std::string> zone_relay_mappings_;
  int quic_version_ = 0;  // 0 unless the viewer speaks it too and it can be used
  std::string quic_server_host_;
  uint16_t quic_server_port_ = 0;
  bool is_remote_ = false;  // the relay stays open beside the tunnel
};

/// What the viewer needs to reach the relay, for a message to it.
OrderedJson BuildRelayInfoJson(const RelayInfo& info, bool allow_quic);
