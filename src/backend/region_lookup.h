#pragma once

#include <cstdint>
#include <string>

#include "backend/proxy_settings.h"
#include "backend/region_info.h"

/// "InfraGenStatus": four generations of the back end's infrastructure in one number, from the
/// highest byte: newest allowed, oldest allowed, enforced (0: none), in use (0: none found).
inline constexpr uint32_t kDefaultInfraGenStatus = 0x03020000;

inline constexpr char kMainRegion[] = "US";

bool IsValidInfraGenStatus(uint32_t status);
/// True when the two differ in more than the generation in use.
bool InfraGenStatusChanged(uint32_t a, uint32_t b);

// Each request goes through `proxy`, or through the one of the settings when that is not valid.

bool InfraGenEcho(const std::string& host, uint16_t port, const ProxyInfo& proxy = {});
/// The newest generation between the bounds whose look-up service answers, or 0.
uint8_t DetectInfraGen(uint32_t server_id, uint8_t lower, uint8_t upper,
                       const ProxyInfo& proxy = {});
/// The answer of the look-up service, empty on failure.
std::string DownloadRegionTable(const std::string& host, uint16_t port,
                                const ProxyInfo& proxy = {});

/// The region that a deployment code names; empty when it names none.
std::string RegionOfCode(const std::string& code);

/// The hosts of the device's region, from the local table or, when that is missing, stale or
/// lacks the region, from the look-up service.
/// `other`: a region to look up in place of the device's own, which stores nothing. It becomes
/// "US" when the service doesn't know it.
/// When no allowed generation answers, the result is true and the api host a text that
/// resolves nowhere, so that no request leaves the device. Blocks for up to half a minute.
bool LookupRegion(uint32_t server_id, RegionFqdn& record, std::string* other = nullptr,
                  const ProxyInfo& proxy = {});
