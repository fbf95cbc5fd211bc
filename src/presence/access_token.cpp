#include "presence/access_token.h"

#include <jwt.h>

#include <cstring>
#include <ctime>
#include <memory>

namespace {

constexpr long kSlowClock = 300;  // seconds by which this computer may be behind the back end

}  // namespace

std::string VerifyAccessToken(const std::string& token, const std::string& public_key_pem,
                              const std::string& issuer) {
  jwt_t* decoded = nullptr;
  int error = jwt_decode(&decoded, token.c_str(),
                         reinterpret_cast<const unsigned char*>(public_key_pem.data()),
                         static_cast<int>(public_key_pem.size()));
  if (error) return "malformed token or wrong signature";
  std::unique_ptr<jwt_t, decltype(&jwt_free)> jwt(decoded, jwt_free);

  // A token may name another algorithm, for which anyone could sign with the public key.
  if (jwt_get_alg(jwt.get()) != JWT_ALG_RS256) return "wrong algorithm";
  const char* iss = jwt_get_grant(jwt.get(), "iss");
  if (!iss || issuer != iss) return "wrong issuer";
  long now = time(nullptr);
  long expires = jwt_get_grant_int(jwt.get(), "exp");
  if (expires != 0 && now > expires) return "token expired";
  const long latest_begin = now + kSlowClock;
  if (jwt_get_grant_int(jwt.get(), "nbf") > latest_begin ||
      jwt_get_grant_int(jwt.get(), "iat") > latest_begin)
    return "token not valid yet";
  return "";
}
