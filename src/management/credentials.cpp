#include "management/credentials.h"

#include <strings.h>

#include <charconv>
#include <cstdlib>
#include <ctime>
#include <string_view>

#include "base/logger.h"
#include "base/process.h"
#include "base/text.h"
#include "crypto/keyring.h"
#include "crypto/lib_crypto.h"

namespace {

constexpr char kTag[] = "OneToMany";
constexpr int64_t kConsentSeconds = 300;

/// `keep_empty`: whether two separators in a row have an empty piece between them.
std::vector<std::string> Split(const std::string& text, char separator, bool keep_empty) {
  std::vector<std::string> pieces;
  for (size_t begin = 0; begin <= text.size();) {
    const size_t end = std::min(text.find(separator, begin), text.size());
    if (keep_empty || end > begin) pieces.push_back(text.substr(begin, end - begin));
    begin = end + 1;
  }
  return pieces;
}

bool IsRecent(const std::string& seconds) {
  int64_t time = 0;
  std::from_chars(seconds.data(), seconds.data() + seconds.size(), time);
  const int64_t now = std::time(nullptr);
  return time > 0 && time >= now - kConsentSeconds && time <= now + kConsentSeconds;
}

std::string DecryptPassword(const Json& value) {
  const LIB_CRYPTO::Bytes encrypted = Base64DecodeBytes(JsonToString(value));
  const KeyEntry key = Keyring::Instance().GetKey("id");
  LIB_CRYPTO::Bytes plain;
  if (encrypted.empty() || !key.key) return "";
  const size_t size = LIB_CRYPTO::Decrypt(key.key.get(), encrypted, plain);
  std::string password(plain.begin(), plain.begin() + static_cast<ptrdiff_t>(size));
  if (!plain.empty()) explicit_bzero(plain.data(), plain.size());
  return password;
}

}  // namespace

std::string DecryptSensitiveData(const Json& value) {
  const LIB_CRYPTO::Bytes encrypted = Base64DecodeBytes(JsonToString(value));
  const LIB_CRYPTO::Bytes key = Keyring::Instance().ReadAesKey("sensitive_data");
  LIB_CRYPTO::Bytes plain;
  if (encrypted.empty() || key.empty()) return "";
  const size_t size = LIB_CRYPTO::DecryptSymmetric("AES-256-ECB", encrypted, plain, key);
  return std::string(plain.begin(), plain.begin() + static_cast<ptrdiff_t>(size));
}

bool VerifyExecutableCredential(const std::string& credential, const std::string& action_id,
                                const std::string& checksum) {
  const auto pieces = Split(credential, '-', false);
  return pieces.size() >= 3 && pieces[0] == action_id && pieces[1] == checksum &&
         IsRecent(pieces[2]);
}

bool VerifyDefaultCredential(const std::string& credential, const std::string& action_id,
                             std::vector<std::string>& file_checksums, size_t file_count) {
  file_checksums.clear();
  const auto pieces = Split(credential, '-', false);
  if (pieces.size() < 3 || pieces[0] != action_id || file_count == 0) return false;
  file_checksums = Split(pieces[1], ',', true);
  if (file_checksums.size() != file_count) {
    LogError(LOG_QMF, "[{}] file_checksums.size() is {} but expecting {}", kTag,
             file_checksums.size(), file_count);
    return false;
  }
  return IsRecent(pieces[2]);
}

bool CheckAccount(const Json& order, std::string& user, bool& complete) {
  user = Base64Decode(JsonToString(JsonMember(order, "user")));
  std::string password = DecryptPassword(JsonMember(order, "password"));
  complete = !user.empty() && !password.empty();
  const bool accepted = pam_auth(user, password) == 0;
  explicit_bzero(password.data(), password.size());
  return accepted;
}

int Authorise(const char* order_name, const Json& order, bool default_credential_valid,
              std::string& user, std::optional<UserAccount>& account) {
  bool complete = false;
  account.reset();
  if (CheckAccount(order, user, complete)) account = UserAccount::Find(user);
  if (account) {
    LogInfo(LOG_QMF, "[{}] {}(): Verified user credential", kTag, order_name);
    return 0;
  }
  if (JsonMember(order, "default_credential").is_null()) {
    LogError(LOG_QMF, "[{}] {}(): Invalid user credential and no default_credential", kTag,
             order_name);
    return complete ? WRONG_PASSWORD : NO_CREDENTIAL;
  }
  if (!default_credential_valid) {
    LogError(LOG_QMF, "[{}] {}(): Invalid user credential and invalid default_credential", kTag,
             order_name);
    return NO_VALID_CREDENTIAL;
  }
  LogInfo(LOG_QMF, "[{}] {}(): Invalid user credential, use default_credential (root)", kTag,
          order_name);
  user.clear();
  return 0;
}
