/*
 * Signs one token per table row with freshly made RSA keys and compares the verdict of
 * VerifyAccessToken with the row's. Each refused row departs from a good token in one respect, so
 * a failure points at one check. Times are relative to the moment of signing.
 */
#include "presence/access_token.h"

#include <gtest/gtest.h>
#include <jwt.h>

#include <ctime>

#include "crypto/lib_crypto.h"

namespace {

struct Token {
  const char* name;
  jwt_alg_t algorithm;
  const char* issuer;
  long expires_in;
  bool other_key;
  bool valid;
  long issued_in = 0;
};

TEST(VerifyAccessToken, AcceptsOnlyTheBackEndsOwn) {
  EvpPkeyPtr key(EVP_RSA_gen(2048)), other(EVP_RSA_gen(2048));
  const std::string public_pem = LIB_CRYPTO::GetKeyPublicPEM(key.get());

  // A start up to 300 seconds ahead is accepted: 60 passes, 1800 doesn't. Both rows expire after
  // 3600, so the expiry can't decide them.
  const Token tokens[] = {
      {"good", JWT_ALG_RS256, "backend", 60, false, true},
      {"expired", JWT_ALG_RS256, "backend", -60, false, false},
      {"wrong issuer", JWT_ALG_RS256, "other", 60, false, false},
      {"signed by another", JWT_ALG_RS256, "backend", 60, true, false},
      {"public key as shared secret", JWT_ALG_HS256, "backend", 60, false, false},
      {"issued by a clock that is ahead", JWT_ALG_RS256, "backend", 3600, false, true, 60},
      {"for later", JWT_ALG_RS256, "backend", 3600, false, false, 1800},
      {"not signed", JWT_ALG_NONE, "backend", 60, false, false},
  };
  for (const Token& token : tokens) {
    SCOPED_TRACE(token.name);
    std::string secret =
        LIB_CRYPTO::GetKeyPrivatePEM((token.other_key ? other : key).get(), "", nullptr);
    // HS256 signs and checks with the same secret. With the public PEM in that role the signature
    // matches, so it takes the algorithm check to refuse the token.
    if (token.algorithm == JWT_ALG_HS256) secret = public_pem;
    if (token.algorithm == JWT_ALG_NONE) secret.clear();
    jwt_t* jwt = nullptr;
    ASSERT_EQ(jwt_new(&jwt), 0);
    jwt_add_grant(jwt, "iss", token.issuer);
    jwt_add_grant_int(jwt, "exp", time(nullptr) + token.expires_in);
    jwt_add_grant_int(jwt, "iat", time(nullptr) + token.issued_in);
    jwt_add_grant_int(jwt, "nbf", time(nullptr) + token.issued_in);
    ASSERT_EQ(jwt_set_alg(
                  jwt, token.algorithm,
                  secret.empty() ? nullptr : reinterpret_cast<const unsigned char*>(secret.data()),
                  static_cast<int>(secret.size())),
              0);
    char* text = jwt_encode_str(jwt);
    ASSERT_NE(text, nullptr);
    EXPECT_EQ(VerifyAccessToken(text, public_pem, "backend").empty(), token.valid);
    // jwt_encode_str allocates the text with malloc, and the caller owns it.
    free(text);
    jwt_free(jwt);
  }
  EXPECT_NE(VerifyAccessToken("A", public_pem, "backend"), "");
}

}  // namespace
