#include "session/auth_checksum.h"

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include "base/logger.h"

namespace {

bool AppendDigest(const std::string& text, std::string* out) {
  unsigned char digest[kAuthChecksumSize];
  if (EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha1(), nullptr) != 1) {
    LogError(LOG_QMF, "[{}] EVP_Digest(sha1) failed: {}", "Control",
             ERR_error_string(ERR_get_error(), nullptr));
    return false;
  }
  out->append(reinterpret_cast<char*>(digest), sizeof digest);
  return true;
}

}  // namespace

std::vector<uint8_t> GenerateAuthChecksum(const std::string& relay_key, const std::string& secret,
                                          const std::string& security_code) {
  if (relay_key.empty() || secret.empty()) return {};
  std::string text = secret;
  std::string checksum;
  const bool made = AppendDigest(relay_key, &text) &&
                    (security_code.empty() || AppendDigest(security_code, &text)) &&
                    AppendDigest(text, &checksum);
  OPENSSL_cleanse(text.data(), text.size());
  if (!made) return {};
  return {checksum.begin(), checksum.end()};
}

bool VerifyAuthChecksum(std::span<const uint8_t> proof, const std::string& relay_key,
                        const std::string& secret, const std::string& security_code) {
  const std::vector<uint8_t> expected = GenerateAuthChecksum(relay_key, secret, security_code);
  return expected.size() == kAuthChecksumSize && proof.size() == kAuthChecksumSize &&
         CRYPTO_memcmp(proof.data(), expected.data(), kAuthChecksumSize) == 0;
}
