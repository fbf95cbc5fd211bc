#pragma once

#include <openssl/core.h>
#include <openssl/err.h>

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "base/paths.h"
#include "crypto/openssl_ptr.h"

/// OpenSSL's text for an error, by default the first of this thread's last call.
std::string OpenSslError(unsigned long code = ERR_peek_error());

/// The service's use of OpenSSL: its set-up from the program directory, and wrappers that
/// never throw, log what failed and say so in their result.
///
/// Everything works in OpenSSL's default library context, except SSL contexts asked for in
/// FIPS mode. Usable from any thread.
class LIB_CRYPTO {
 public:
  using Bytes = std::vector<uint8_t>;

  /// Points OpenSSL, here and in the programs the service starts, at the installation's
  /// configuration. Once, before anything else uses OpenSSL.
  static void Init(const std::string& program_directory = GetExeDir());
  /// Makes the FIPS library context, or a new one after a change of the setting. Contexts
  /// replaced live on, because connections may still be using them.
  static void InitFIPS(const std::string& program_directory = GetExeDir());
  static OSSL_LIB_CTX* GetFipsLibCtx();

  /// RSA with PKCS #1 v1.5 padding. Results are the byte count of `out`, 0 on failure.
  static size_t Encrypt(EVP_PKEY* pkey, std::span<const uint8_t> in, Bytes& out);
  static size_t EncryptBase64(EVP_PKEY* pkey, const std::string& in, Bytes& out);
  static size_t Decrypt(EVP_PKEY* pkey, std::span<const uint8_t> in, Bytes& out);
  static size_t DecryptBase64(EVP_PKEY* pkey, const std::string& in, Bytes& out);

  /// A cipher by OpenSSL's name. `iv` is not looked at for ciphers without one. The
  /// parameter "padding" 0 turns padding off. Results as above.
  static size_t EncryptSymmetric(const std::string& algorithm, std::span<const uint8_t> in,
                                 Bytes& out, std::span<const uint8_t> key,
                                 std::span<const uint8_t> iv = {},
                                 const OSSL_PARAM* parameters = nullptr);
  static size_t DecryptSymmetric(const std::string& algorithm, std::span<const uint8_t> in,
                                 Bytes& out, std::span<const uint8_t> key,
                                 std::span<const uint8_t> iv = {},
                                 const OSSL_PARAM* parameters = nullptr);

  static bool RandomBytes(uint8_t* buf, size_t buf_len);
  /// A key of 128, 192 or 256 bits; empty for any other size or on failure.
  static Bytes RandomKey(int bits);

  /// A certificate for one year and its new RSA key. `subject_name` maps field names ("CN",
  /// which must be there, "O" ...) to values.
  static bool GenSelfSignedCert(X509Ptr* x509p, EvpPkeyPtr* pkeyp,
                                std::map<std::string, std::string> subject_name);

  /// A context with these option bits and nothing else set. Callers pass "EnableFips" as
  /// `fips`, read afresh.
  static SslCtxPtr CreateSslCtx(const SSL_METHOD* method, uint64_t options, bool fips);
  /// Verification callback for SSL_CTX_set_verify: logs the error and fails the handshake.
  static int SSL_verify_cb(int ok, X509_STORE_CTX* store);

  /// PEM texts; empty on failure. An empty pass phrase leaves the key unencrypted.
  static std::string GetKeyPublicPEM(EVP_PKEY* pkey);
  static std::string GetKeyPrivatePEM(EVP_PKEY* pkey, const std::string& pass_phrase,
                                      const EVP_CIPHER* cipher);
};
