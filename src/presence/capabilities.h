#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

/// What this service can do, as the back end's bits 0 to 191.
extern std::array<std::atomic<uint64_t>, 3> g_ServiceCapabilities;

/// Takes out what the on-demand edition and ARM processors lack.
void AdjustServiceCapabilities(bool kiv_edition, bool arm);
/// The whole set as one hexadecimal number.
std::string ServiceCapabilitiesHex();
