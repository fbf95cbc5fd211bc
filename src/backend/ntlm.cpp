#include "backend/ntlm.h"

#include <glib.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/params.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/text.h"
#include "crypto/lib_crypto.h"

namespace {

constexpr std::string_view kSignature("NTLMSSP\0", 8);
constexpr uint32_t kNegotiateFlags = 0x02808207;
constexpr uint32_t kAuthenticateFlags = 0x00008201;
constexpr uint32_t kDomainSupplied = 0x1000;
constexpr uint32_t kWorkstationSupplied = 0x2000;
constexpr size_t kNegotiateHeader = 32;
constexpr size_t kAuthenticateHeader = 64;
constexpr size_t kChallengeOffset = 24;
constexpr size_t kResponseSize = 24;
constexpr size_t kMaxName = 1024;

using Hash = std::array<uint8_t, 21>;  // 16 bytes and 5 zeros: three DES keys of 7 bytes

std::string Upper(std::string text) {
  for (char& c : text) c = g_ascii_toupper(c);
  return text;
}

/// Each byte as one 16-bit unit; there is no character set conversion.
std::string Wide(const std::string& text) {
  std::string wide;
  for (char c : text) {
    wide += c;
    wide += '\0';
  }
  return wide;
}

void PutSecurityBuffer(std::string& message, size_t length, size_t offset) {
  PutLe(message, length, 2);
  PutLe(message, length, 2);
  PutLe(message, offset, 4);
}

uint32_t NameFlags(const NtlmContext& context) {
  return (context.domain.empty() ? 0 : kDomainSupplied) |
         (context.workstation.empty() ? 0 : kWorkstationSupplied);
}

bool PutHeaderValue(const std::string& message, char* buffer, size_t size) {
  const std::string value = "NTLM " + Base64Encode(message);
  if (value.size() >= size) return false;
  memcpy(buffer, value.c_str(), value.size() + 1);
  return true;
}

/// DES of an 8-byte text under a 7-byte key, whose bits fill the upper seven of eight bytes.
bool Des(const uint8_t* key, const uint8_t* text, std::string& out) {
  uint64_t bits = 0;
  for (int i = 0; i < 7; ++i) bits = bits << 8 | key[i];
  std::array<uint8_t, 8> spread;
  for (int i = 0; i < 8; ++i) spread[i] = static_cast<uint8_t>(bits >> (49 - 7 * i) << 1);

  uint32_t padding = 0;
  const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_uint32("padding", &padding),
                                   OSSL_PARAM_construct_end()};
  LIB_CRYPTO::Bytes secret;
  if (LIB_CRYPTO::EncryptSymmetric("DES-ECB", std::span(text, 8), secret, spread, {}, parameters) !=
      8)
    return false;
  out.append(secret.begin(), secret.end());
  return true;
}

bool CalcLmHash(const std::string& password, Hash& hash) {
  constexpr char kText[] = "KGS!@#$%";
  std::string key = Upper(password.substr(0, 14));
  key.resize(14);
  std::string result;
  for (size_t half : {0, 7})
    if (!Des(reinterpret_cast<const uint8_t*>(key.data()) + half,
             reinterpret_cast<const uint8_t*>(kText), result))
      return false;
  hash = {};
  std::copy(result.begin(), result.end(), hash.begin());
  return true;
}

bool Respond(const Hash& hash, const NtlmContext& context, std::string& response) {
  for (size_t key : {0, 7, 14})
    if (!Des(hash.data() + key, context.challenge.data(), response)) return false;
  return true;
}

}  // namespace

bool NtlmContext::SetUser(const std::string& account, const std::string& secret) {
  if (account.empty() || secret.empty()) return false;
  const size_t slash = account.find('\\');
  domain = slash == std::string::npos ? "" : Upper(account.substr(0, slash));
  user = slash == std::string::npos ? account : account.substr(slash + 1);
  password = secret;
  char host[1024] = {};
  if (gethostname(host, sizeof host - 1) != 0) return false;
  workstation = Upper(host);
  return domain.size() <= kMaxName && user.size() <= kMaxName;
}

bool NtlmCreateNegotiate(const NtlmContext& context, char* buffer, size_t size) {
  if (!buffer || size == 0) return false;
  const size_t domain_size = context.domain.size();
  const size_t workstation_size = context.workstation.size();
  std::string message(kSignature);
  PutLe(message, 1, 4);
  PutLe(message, kNegotiateFlags | NameFlags(context), 4);
  PutSecurityBuffer(message, domain_size, domain_size ? kNegotiateHeader : 0);
  PutSecurityBuffer(message, workstation_size,
                    workstation_size ? kNegotiateHeader + domain_size : 0);
  return PutHeaderValue(message + context.domain + context.workstation, buffer, size);
}

bool NtlmFindChallenge(NtlmContext& context, const char* answer, size_t length) {
  constexpr std::string_view kField = "Proxy-Authenticate: NTLM ";
  if (!answer || length == 0) return false;
  std::string_view text(answer, length);
  if (!text.starts_with("HTTP/1.0 407") && !text.starts_with("HTTP/1.1 407")) return false;
  const size_t field = text.find(kField);
  if (field == std::string_view::npos) return false;
  text.remove_prefix(field + kField.size());
  const std::string encoded(text.substr(0, std::min<size_t>(text.find_first_of("\r\n"), 4096)));

  gsize size = 0;
  guchar* decoded = g_base64_decode(encoded.c_str(), &size);
  const std::string message(reinterpret_cast<char*>(decoded), size);
  g_free(decoded);
  if (size < kChallengeOffset + context.challenge.size() || !message.starts_with(kSignature) ||
      message[kSignature.size()] != 2)
    return false;
  std::copy_n(message.begin() + kChallengeOffset, context.challenge.size(),
              context.challenge.begin());
  return true;
}

bool CalcNTLMHash(const NtlmContext& context, uint8_t* hash, size_t size) {
  if (!hash || size != std::tuple_size_v<Hash>) return false;
  memset(hash, 0, size);
  const std::string text = Wide(context.password);
  if (EVP_Digest(text.data(), text.size(), hash, nullptr, EVP_md4(), nullptr) == 1) return true;
  LogError(LOG_OBJ, "[{}] EVP_Digest(md4) failed: {}", "CalcNTLMHash",
           OpenSslError(ERR_peek_last_error()));
  return false;
}

bool NtlmCreateAuthenticate(const NtlmContext& context, char* buffer, size_t size) {
  if (!buffer || size == 0) return false;
  Hash lm, nt;
  std::string lm_response, nt_response;
  if (!CalcLmHash(context.password, lm) || !CalcNTLMHash(context, nt.data(), nt.size()) ||
      !Respond(lm, context, lm_response) || !Respond(nt, context, nt_response))
    return false;

  const std::string domain = Wide(context.domain);
  const std::string user = Wide(context.user);
  const std::string workstation = Wide(context.workstation);
  const size_t user_at = kAuthenticateHeader + domain.size();
  const size_t workstation_at = user_at + user.size();
  const size_t lm_at = workstation_at + workstation.size();
  const size_t nt_at = lm_at + kResponseSize;

  std::string message(kSignature);
  PutLe(message, 3, 4);
  PutSecurityBuffer(message, kResponseSize, lm_at);
  PutSecurityBuffer(message, kResponseSize, nt_at);
  PutSecurityBuffer(message, domain.size(), kAuthenticateHeader);
  PutSecurityBuffer(message, user.size(), user_at);
  PutSecurityBuffer(message, workstation.size(), workstation_at);
  PutSecurityBuffer(message, 0, nt_at + kResponseSize);
  PutLe(message, kAuthenticateFlags | NameFlags(context), 4);
  return PutHeaderValue(message + domain + user + workstation + lm_response + nt_response, buffer,
                        size);
}
