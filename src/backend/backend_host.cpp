/*
 * Works out which host and port a back-end request goes to. GetBackendHost derives them from the
 * configured server id, and ResolveBackendHost then replaces the host with that of the device's
 * region and passes the region's statistics hosts on to SetTrackingHosts. Host names come from
 * INSTALL settings with build defaults or are composed from the product version, so a new version
 * also means new host names.
 */
#include "backend/backend_host.h"

#include <algorithm>
#include <map>
#include <string_view>

#include "backend/region_lookup.h"
#include "backend/reports.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/version.h"

// Each installation's cloud has names of its own. A build for one sets them here; the
// configuration overrides them.
#ifndef QM_API_DOMAIN_SUFFIX
#define QM_API_DOMAIN_SUFFIX ".quillmere.example"
#endif
#ifndef QM_CONNECTIVITY_CHECK_URL
#define QM_CONNECTIVITY_CHECK_URL "https://www.example.com/"
#endif
#ifndef QM_TOKEN_ISSUER
#define QM_TOKEN_ISSUER "quillmere"
#endif

namespace {

// Keyed by string_view, so that find compares the text of a C string and not its address.
const std::map<std::string_view, const char*> kInstallDefaults = {
    {"ApiDomainSuffix", QM_API_DOMAIN_SUFFIX},
    {"ConnectivityCheckUrl", QM_CONNECTIVITY_CHECK_URL},
    {"TokenIssuer", QM_TOKEN_ISSUER},
};

/// "qz-{service}-univ-qms-linux-{version digits}"
std::string UniversalHost(const char* service) {
  std::string version = kProductVersion;
  std::erase(version, '.');
  return std::string("qz-") + service + "-univ-qms-linux-" + version;
}

/// The back ends of the maker's own use, whose hosts have fixed names.
bool IsFixedServer(uint32_t server_id) { return server_id >= 240 && server_id <= 244; }

}  // namespace

std::string GetUserAgent() {
  return std::string("QMS/") + kProductVersion + " quillmere2 linux" +
         (IsKivEdition() ? " KIV" : "");
}

std::string InstallSetting(const char* key) {
  auto found = kInstallDefaults.find(key);
  return Registry::Instance().ReadString(key, found == kInstallDefaults.end() ? "" : found->second,
                                         "INSTALL");
}

void GetBackendHost(uint32_t& server_id, std::string& host, uint16_t& port) {
  Registry& registry = Registry::Instance();
  server_id = static_cast<uint32_t>(registry.ReadInt("CloudServerID"));
  port = static_cast<uint16_t>(registry.ReadInt("CloudPort", 443));
  // The gateway has a port setting of its own, so CloudPort, read above, does not count for it.
  if (server_id == kGatewayServerId) {
    host = registry.ReadString("CloudUserServer");
    port = static_cast<uint16_t>(registry.ReadInt("CloudUserPort", 443));
  } else if (IsFixedServer(server_id)) {
    host = InstallSetting(("ApiHost" + std::to_string(server_id)).c_str());
  } else {
    host = UniversalHost("v3") + InstallSetting("ApiDomainSuffix");
  }
}

std::string GetLookupHost(uint32_t server_id, uint8_t generation) {
  if (generation < 2 || server_id == kGatewayServerId) return "";
  if (server_id == 240) return InstallSetting("LookupHost240");
  if (IsFixedServer(server_id)) return InstallSetting("LookupHostTest");
  // Generation 2 has the plain name; 3 adds "-g3" before the domain suffix.
  const std::string suffix = generation > 2 ? "-g" + std::to_string(generation) : "";
  return UniversalHost("lookup-v1") + suffix + InstallSetting("ApiDomainSuffix");
}

bool ResolveBackendHost(uint32_t& server_id, std::string& host, uint16_t& port,
                        std::string* relay_host, std::string* other_region,
                        const ProxyInfo& proxy) {
  GetBackendHost(server_id, host, port);
  // Set before the look-up, so that the caller has a relay host even when this returns false.
  if (relay_host) *relay_host = host;
  if (server_id == kGatewayServerId) {
    SetTrackingHosts("", "");
    return true;
  }
  RegionFqdn region;
  if (!LookupRegion(server_id, region, other_region, proxy)) return false;
  // The port stays the one from GetBackendHost; a region changes host names alone.
  host = region.api;
  // Not every region has hosts of its own for relay look-ups.
  if (relay_host) *relay_host = region.api_relay.empty() ? region.api : region.api_relay;
  // A caller that asks for other_region leaves the statistics hosts as they are.
  if (!other_region) SetTrackingHosts(region.tracking_api, region.tracking_cas);
  return true;
}
