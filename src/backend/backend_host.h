#pragma once

#include <cstdint>
#include <string>

#include "backend/proxy_settings.h"

/// The gateway whose address the user enters: no regions, no statistics.
inline constexpr uint32_t kGatewayServerId = 245;

/// "QMS/{version} quillmere2 linux", with " KIV" in the on-demand edition.
std::string GetUserAgent();

/// A value of the installation (group "INSTALL"), or its default from the build.
std::string InstallSetting(const char* key);

/// The back end that the configuration selects, before the device's region counts.
void GetBackendHost(uint32_t& server_id, std::string& host, uint16_t& port);
/// The region look-up service of an infrastructure generation, always on port 443. Empty when
/// there is none.
std::string GetLookupHost(uint32_t server_id, uint8_t generation);

/// GetBackendHost, then the host of the device's region in its place, which also brings the
/// hosts of the statistics up to date. `relay_host`: gets the host for relay look-ups.
/// `other_region`: as in LookupRegion. `proxy`: of the request that asks; when not valid, the one
/// of the settings. False when the region is not known; the host is then the one of GetBackendHost.
bool ResolveBackendHost(uint32_t& server_id, std::string& host, uint16_t& port,
                        std::string* relay_host = nullptr, std::string* other_region = nullptr,
                        const ProxyInfo& proxy = {});
