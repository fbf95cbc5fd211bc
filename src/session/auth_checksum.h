#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// A viewer never sends a secret. It proves that it knows it with
///
///   SHA-1( secret + SHA-1(relay key) [+ SHA-1(security code)] )
///
/// where the relay key is the one of this host on the command link that the viewer was given.
constexpr size_t kAuthChecksumSize = 20;

/// The expected proof; empty when there is no secret or no relay key. An empty security code
/// counts as none.
std::vector<uint8_t> GenerateAuthChecksum(const std::string& relay_key, const std::string& secret,
                                          const std::string& security_code = "");
/// Takes the same time for every wrong proof.
bool VerifyAuthChecksum(std::span<const uint8_t> proof, const std::string& relay_key,
                        const std::string& secret, const std::string& security_code = "");
