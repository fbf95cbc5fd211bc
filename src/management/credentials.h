#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/user_rights.h"

/// Who may order what. An order names a local account with its password, encrypted for this
/// device's key. Instead of a password that is right it may bring the back end's consent to work
/// as root: the "default credential", a text under a key that only the two know, which names the
/// action, the digests of its files and the time.

/// Empty on any failure.
std::string DecryptSensitiveData(const Json& value);

/// For an order with one program: "{action id}-{its checksum}-{Unix time}".
bool VerifyExecutableCredential(const std::string& credential, const std::string& action_id,
                                const std::string& checksum);
/// For files: "{action id}-{checksum},{checksum} ...-{Unix time}". Fills `file_checksums`.
bool VerifyDefaultCredential(const std::string& credential, const std::string& action_id,
                             std::vector<std::string>& file_checksums, size_t file_count);

/// True when the order's "user" and "password" are those of a local account. `complete`: it names
/// both.
bool CheckAccount(const Json& order, std::string& user, bool& complete);

/// Results of orders that nobody is entitled to.
enum : int { NO_CREDENTIAL = -3, WRONG_PASSWORD = -4, NO_VALID_CREDENTIAL = -6 };

/// While this lives, the calling thread touches files with the rights of the account, or without
/// one with the service's own. Test it first, as UserRights.
class AccountRights {
 public:
  explicit AccountRights(const std::optional<UserAccount>& account) {
    if (account) rights_.emplace(*account);
  }
  explicit operator bool() const { return !rights_ || *rights_; }

 private:
  std::optional<UserRights> rights_;
};

/// Finds out as whom an order runs: `account`, or root without one. Returns 0, or the order's
/// result. `user`: whom the order named, empty for root. `order_name`: for the log.
int Authorise(const char* order_name, const Json& order, bool default_credential_valid,
              std::string& user, std::optional<UserAccount>& account);
