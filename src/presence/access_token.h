#pragma once

#include <string>

/// Checks the signature, issuer and times of an access token. Empty when all is well, else
/// what is wrong with it.
std::string VerifyAccessToken(const std::string& token, const std::string& public_key_pem,
                              const std::string& issuer);
