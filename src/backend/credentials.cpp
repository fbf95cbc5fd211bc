/*
 * Builds the Authorization line of back-end requests. MakeAuthorizationHeader settles on a token,
 * the given account or the fallback account; an account's Base64 pair then goes through
 * EncryptWithSessionKey, which takes its key from a file beside the executable. Without a usable
 * key the pair is sent in the Basic form, so a missing key file changes the header but does not
 * stop the request.
 */
#include "backend/credentials.h"

#include <cctype>
#include <charconv>
#include <cstdint>
#include <ctime>
#include <fstream>
#include <iterator>
#include <vector>

#include "backend/backend_host.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "crypto/lib_crypto.h"

namespace {

// The key length of AES-256, and also what lets ParseKeys find the end of a key.
constexpr size_t kKeySize = 32;

struct SessionKey {
  int id;
  std::string key;
};

/// Entries "id,key" separated by commas. Keys are raw text that may hold commas, so they are
/// taken by their length.
std::vector<SessionKey> ParseKeys(const std::string& text) {
  std::vector<SessionKey> keys;
  size_t at = 0;
  while (true) {
    while (at < text.size() && (text[at] == ',' || isspace(static_cast<unsigned char>(text[at]))))
      ++at;
    SessionKey entry{};
    // Ids are hexadecimal: "1f," followed by 32 characters gives id 31. The first entry without a
    // number, comma or full key ends the parsing, and the entries before it are kept.
    auto [end, error] = std::from_chars(text.data() + at, text.data() + text.size(), entry.id, 16);
    at = end - text.data();
    if (error != std::errc() || at >= text.size() || text[at] != ',' ||
        text.size() - at - 1 < kKeySize)
      return keys;
    entry.key = text.substr(at + 1, kKeySize);
    at += 1 + kKeySize;
    keys.push_back(std::move(entry));
  }
}

/// Tokens are kept with three characters that tell their form.
std::string WithoutPrefix(const std::string& token) {
  // A token of three characters or fewer has nothing behind its prefix and gives an empty string.
  return token.size() > 3 ? token.substr(3) : "";
}

}  // namespace

void SetDefaultBasicCredentials(std::string& email, std::string& password) {
  email = InstallSetting("FallbackAccount");
  password = InstallSetting("FallbackPassword");
}

int GetSessionKey(std::string& key) {
  constexpr char tag[] = "GetSessionKey";
  key.clear();
  const std::string path = GetExeDir() + (IsCloudServerID245() ? "/enc2.bin" : "/enc1.bin");
  std::ifstream file(path, std::ios::binary);
  if (!file) {
    LogError(LOG_OBJ, "[{}] Unable to open enc file {}", tag, path);
    return 0;
  }
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  if (file.bad()) {
    LogError(LOG_OBJ, "[{}] Unable to read enc file {}", tag, path);
    return 0;
  }
  const auto keys = ParseKeys(text);
  if (keys.empty()) {
    LogError(LOG_OBJ, "[{}] Empty enc file {}", tag, path);
    return 0;
  }
  // The clock's second picks the entry, so successive calls may use different keys. The returned
  // id tells which one it was.
  const SessionKey& chosen = keys[static_cast<size_t>(time(nullptr)) % keys.size()];
  key = chosen.key;
  return chosen.id;
}

int EncryptWithSessionKey(const std::string& text, std::string& cipher_text) {
  cipher_text.clear();
  std::string key;
  const int id = GetSessionKey(key);
  // For empty text the id is still returned, with cipher_text left empty.
  if (id == 0 || text.empty()) return id;
  LIB_CRYPTO::Bytes secret;
  auto bytes = [](const std::string& from) {
    return std::span(reinterpret_cast<const uint8_t*>(from.data()), from.size());
  };
  // Here 0 means failure, which leaves cipher_text empty; callers have to check that and not the
  // id.
  if (LIB_CRYPTO::EncryptSymmetric("AES-256-ECB", bytes(text), secret, bytes(key)) != 0)
    cipher_text = Base64EncodeBytes(secret);
  return id;
}

std::string MakeAuthorizationHeader(const std::string& user, const std::string& password,
                                    const std::string& token) {
  // Half an account counts as none. A complete one takes precedence over the token.
  const bool has_account = !user.empty() && !password.empty();
  std::string name = user, secret = password;
  if (!has_account) SetDefaultBasicCredentials(name, secret);

  if (!token.empty() && !has_account) {
    if (token.starts_with("T2:")) return "Authorization: Bearer " + WithoutPrefix(token);
    // This form needs an account name beside the token, and at this point it is the fallback's.
    return "Authorization: T1 " + Base64Encode(name + ":" + WithoutPrefix(token));
  }
  const std::string pair = Base64Encode(name + ":" + secret);
  std::string cipher_text;
  const int id = EncryptWithSessionKey(pair, cipher_text);
  if (cipher_text.empty()) return "Authorization: Basic " + pair;
  return fmt::format("Authorization: {}:{} {}", IsCloudServerID245() ? "E2" : "E1", id,
                     cipher_text);
}
