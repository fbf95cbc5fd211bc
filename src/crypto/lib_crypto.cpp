/*
 * Wraps OpenSSL for the rest of the program: start-up configuration, RSA and symmetric encryption,
 * random keys, self-signed certificates, TLS contexts and PEM texts. Init configures the default
 * library context and, if the registry asks for it, a second one for FIPS, which CreateSslCtx
 * picks up through an atomic pointer. Encryption and decryption share one routine for RSA and one
 * for symmetric ciphers; the public methods check the arguments and pass them on. Failures are
 * reported by an empty or zero result, with OpenSSL's reason usually in the log, so the error
 * queue is cleared before the calls whose errors are read.
 */
#include "crypto/lib_crypto.h"

#include <glib.h>
#include <openssl/conf.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/provider.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <sys/stat.h>

#include <atomic>
#include <mutex>

#include "base/logger.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "LibCrypto";
// 365 days of 86,400 seconds each.
constexpr long kCertificateSeconds = 31'536'000;

// Null until InitFIPS has run. Atomic, because GetFipsLibCtx reads it without taking the mutex
// that InitFIPS uses.
std::atomic<OSSL_LIB_CTX*> fips_context = nullptr;

// Peeking takes the newest error and leaves it in the queue. Callers clear the queue beforehand,
// or a leftover from an earlier call could be reported as the cause.
std::string LastError() { return OpenSslError(ERR_peek_last_error()); }

// Accepts the directory with or without its final slash: "/opt/app" and "/opt/app/" with "config"
// both give "/opt/app/config".
std::string Join(const std::string& directory, const char* name) {
  return directory.ends_with('/') ? directory + name : directory + "/" + name;
}

void SetProviderPath(OSSL_LIB_CTX* context, const std::string& program_directory) {
  // An installation without modules of its own uses the system's.
  std::string modules = Join(program_directory, "ossl-modules");
  struct stat status;
  // stat follows symbolic links, so a link to a directory counts too. A null context means
  // OpenSSL's default one.
  if (stat(modules.c_str(), &status) == 0 && S_ISDIR(status.st_mode))
    OSSL_PROVIDER_set_default_search_path(context, modules.c_str());
}

// Puts a space before each name, as in " default legacy", so that the result can follow the colon
// of a log line directly. It is empty when none of the five is available.
std::string LoadedProviders(OSSL_LIB_CTX* context) {
  std::string text;
  for (const char* name : {"default", "legacy", "fips", "base", "null"})
    if (OSSL_PROVIDER_available(context, name)) text.append(" ").append(name);
  return text;
}

/// What encryption and decryption do not share: OpenSSL's calls and their names in the log.
struct RsaCalls {
  int (*init)(EVP_PKEY_CTX*);
  // Called twice by RunRsa: with a null output it reports the room needed, with a buffer it does
  // the work.
  int (*run)(EVP_PKEY_CTX*, unsigned char*, size_t*, const unsigned char*, size_t);
  const char* init_name;
  const char* run_name;
  const char* length_failure;
};
constexpr RsaCalls kRsaEncrypt = {EVP_PKEY_encrypt_init, EVP_PKEY_encrypt,
                                  "EVP_PKEY_encrypt_init()", "EVP_PKEY_encrypt()",
                                  "Failed to determine buffer length"};
constexpr RsaCalls kRsaDecrypt = {EVP_PKEY_decrypt_init, EVP_PKEY_decrypt,
                                  "EVP_PKEY_decrypt_init()", "EVP_PKEY_decrypt()",
                                  "EVP_PKEY_decrypt() failed to determine buffer length"};

/// Runs the operation into `out` and returns the count written; 0 on failure.
size_t RunRsa(const RsaCalls& calls, EVP_PKEY* pkey, std::span<const uint8_t> in,
              LIB_CRYPTO::Bytes& out) {
  // Emptied at once so that a failure leaves no old bytes behind. `in` must therefore not view the
  // memory of `out`, which is cleared and resized before the input is read.
  out.clear();
  ERR_clear_error();
  const char* type_name = EVP_PKEY_get0_type_name(pkey);
  const std::string type = type_name ? type_name : "";

  EvpPkeyCtxPtr context(EVP_PKEY_CTX_new(pkey, nullptr));
  if (!context) {
    LogError(LOG_OBJ, "[{}] [{}] EVP_PKEY_CTX_new() failed: {}", kTag, type, LastError());
    return 0;
  }
  if (calls.init(context.get()) <= 0) {
    LogError(LOG_OBJ, "[{}] [{}] {} failed: {}", kTag, type, calls.init_name, LastError());
    return 0;
  }
  // The padding setting exists for RSA keys; for another key type the call would fail, so it is
  // skipped.
  if (EVP_PKEY_get_base_id(pkey) == EVP_PKEY_RSA &&
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0) {
    LogError(LOG_OBJ, "[{}] [{}] EVP_PKEY_CTX_set_rsa_padding(RSA_PKCS1_PADDING) failed: {}", kTag,
             type, LastError());
    return 0;
  }
  size_t size = 0;
  // The size asked for here is an upper limit. Decrypting with a 2048-bit key reports up to 256
  // bytes, even if the text turns out to have 32.
  if (calls.run(context.get(), nullptr, &size, in.data(), in.size()) <= 0) {
    LogError(LOG_OBJ, "[{}] [{}] {}: {}", kTag, type, calls.length_failure, LastError());
    return 0;
  }
  out.resize(size);
  if (calls.run(context.get(), out.data(), &size, in.data(), in.size()) <= 0) {
    LogError(LOG_OBJ, "[{}] [{}] {} failed: {}", kTag, type, calls.run_name, LastError());
    out.clear();
    return 0;
  }
  // `size` now holds the count really written, while `out` still has the length of the first
  // answer. Decrypt cuts it to this count, and Encrypt expects the two to agree.
  return size;
}

// Starts from 1, so that padding counts as on when the parameter is absent or can't be read as a
// number, which is OpenSSL's own default.
bool PaddingIsOff(const OSSL_PARAM* parameters) {
  const OSSL_PARAM* padding = parameters ? OSSL_PARAM_locate_const(parameters, "padding") : nullptr;
  uint32_t value = 1;
  return padding && OSSL_PARAM_get_uint32(padding, &value) && value == 0;
}

// Checks the lengths against the fetched cipher, then runs OpenSSL's init, update and final steps
// in that order. Returns the length of `out`; on failure it returns 0 and leaves `out` empty. As
// `out` is cleared first, none of the input spans may point into it.
size_t RunCipher(bool encrypt, const std::string& algorithm, std::span<const uint8_t> in,
                 LIB_CRYPTO::Bytes& out, std::span<const uint8_t> key, std::span<const uint8_t> iv,
                 const OSSL_PARAM* parameters) {
  out.clear();
  ERR_clear_error();
  // Completes the function names in the log, such as EVP_EncryptUpdate().
  const char* direction = encrypt ? "Encrypt" : "Decrypt";
  EvpCipherPtr cipher(EVP_CIPHER_fetch(nullptr, algorithm.c_str(), nullptr));
  if (!cipher) {
    LogError(LOG_OBJ, "[{}] [{}] EVP_CIPHER_fetch() failed: {}", kTag, algorithm, LastError());
    return 0;
  }
  const size_t block = EVP_CIPHER_get_block_size(cipher.get());
  const size_t key_length = EVP_CIPHER_get_key_length(cipher.get());
  const size_t iv_length = EVP_CIPHER_get_iv_length(cipher.get());
  // OpenSSL gets the key as a bare pointer and reads as many bytes as the cipher needs. A 31-byte
  // key for AES-256 would be read one byte past its end, so the length must match exactly.
  if (key.size() != key_length) {
    LogError(LOG_OBJ, "[{}] [{}] expecting key length {} but got {}", kTag, algorithm, key_length,
             key.size());
    return 0;
  }
  // A cipher without a vector, such as one in ECB mode, has length 0 here and ignores whatever
  // `iv` holds.
  if (iv_length != 0 && iv.size() != iv_length) {
    LogError(LOG_OBJ, "[{}] [{}] expecting IV length {} but got {}", kTag, algorithm, iv_length,
             iv.size());
    return 0;
  }
  // Without padding the input has to fill whole blocks: for blocks of 16, 32 bytes pass and 20 are
  // refused with a remainder of 4. Stream ciphers have a block size of 1, so this test can't
  // reject them.
  if (PaddingIsOff(parameters) && in.size() % block != 0) {
    Log(LOG_OBJ, encrypt ? spdlog::level::warn : spdlog::level::err,
        "[{}] [{}] not padding and length of {} text ({}) is not multiple of block size ({})", kTag,
        algorithm, encrypt ? "plain" : "encrypted", in.size(), block);
    return 0;
  }

  EvpCipherCtxPtr context(EVP_CIPHER_CTX_new());
  if (!context) {
    LogError(LOG_OBJ, "[{}] [{}] EVP_CIPHER_CTX_new() failed: {}", kTag, algorithm, LastError());
    return 0;
  }
  // Shared way out for the three steps. It empties `out`, which may already hold part of the
  // result, and returns a size_t because the function does.
  auto failed = [&](const char* step) {
    LogError(LOG_OBJ, "[{}] [{}] EVP_{}{}() failed: {}", kTag, algorithm, direction, step,
             LastError());
    out.clear();
    return size_t{0};
  };
  // The parameters go in together with key and vector, so a "padding" entry applies before the
  // first byte is processed.
  if (EVP_CipherInit_ex2(context.get(), cipher.get(), key.data(), iv.data(), encrypt, parameters) !=
      1)
    return failed("Init_ex");
  // One block of room beyond the input is enough for the padding: 5 bytes with blocks of 16
  // reserve 21 and use 16, and 32 bytes reserve 48 and use them fully.
  out.resize(in.size() + block);
  int written = 0;
  int rest = 0;
  // OpenSSL takes the length as an int. The size is compared first, so that the cast can't change
  // the value.
  if (in.size() > INT32_MAX || EVP_CipherUpdate(context.get(), out.data(), &written, in.data(),
                                                static_cast<int>(in.size())) != 1)
    return failed("Update");
  // Appends after what Update wrote. When decrypting with padding this step also checks and strips
  // it, so a wrong key can show up as late as here.
  if (EVP_CipherFinal_ex(context.get(), out.data() + written, &rest) != 1)
    return failed("Final_ex");
  // Cuts the spare room. For 5 padded bytes Update writes 0 and Final 16; on the way back Update
  // holds the block and Final writes the 5.
  out.resize(written + rest);
  return out.size();
}

// The pointer belongs to the BIO and dies with it, hence the copy into a string.
std::string Content(BIO* bio) {
  char* data = nullptr;
  long size = BIO_get_mem_data(bio, &data);
  return size > 0 ? std::string(data, size) : std::string();
}

}  // namespace

// OpenSSL cuts a longer message to the buffer and still ends it with a zero, so the conversion to
// a string is bounded.
std::string OpenSslError(unsigned long code) {
  char text[256];
  ERR_error_string_n(code, text, sizeof text);
  return text;
}

void LIB_CRYPTO::Init(const std::string& program_directory) {
  const std::string config_directory = Join(program_directory, "config/ssl");
  const std::string config = config_directory + "/openssl.cnf";
  // The include directory and the module path are both set before the configuration is loaded,
  // since loading it resolves include lines and looks up provider modules.
  SetProcessEnv("OPENSSL_CONF_INCLUDE", config_directory);
  SetProviderPath(nullptr, program_directory);

  ERR_clear_error();
  if (OSSL_LIB_CTX_load_config(nullptr, config.c_str()) == 1) {
    LogInfo(LOG_OBJ, "[{}] [NON-FIPS] Loaded {}", kTag, config);
    // Set after success alone: programs started later would otherwise inherit the name of a
    // configuration that doesn't load. On failure an inherited value stays, and the default
    // context goes on with OpenSSL's built-in settings.
    SetProcessEnv("OPENSSL_CONF", config);
  } else {
    LogError(LOG_OBJ, "[{}] [NON-FIPS] Failed loading {}: {}", kTag, config, LastError());
  }
  LogInfo(LOG_OBJ, "[{}] Default library context (NULL) loaded providers:{}", kTag,
          LoadedProviders(nullptr));
  if (Registry::Instance().ReadBool("EnableFips")) InitFIPS(program_directory);
}

void LIB_CRYPTO::InitFIPS(const std::string& program_directory) {
  // Each call builds a new context instead of changing the published one, which other threads may
  // be using.
  OSSL_LIB_CTX* context = OSSL_LIB_CTX_new();
  if (!context) {
    fips_context = nullptr;
    LogError(LOG_OBJ, "[{}] InitFIPS(): OSSL_LIB_CTX_new() failed", kTag);
    return;
  }
  // The search path belongs to a context, so the one set in Init for the default context doesn't
  // reach this one.
  SetProviderPath(context, program_directory);
  const std::string config = Join(program_directory, "config/ssl/openssl-fips.cnf");
  ERR_clear_error();
  if (OSSL_LIB_CTX_load_config(context, config.c_str()) == 1) {
    LogInfo(LOG_OBJ, "[{}] [FIPS] Loaded {}", kTag, config);
  } else {
    LogError(LOG_OBJ, "[{}] [FIPS] Failed loading {}: {}", kTag, config, LastError());
    // Else OpenSSL would fall back to ordinary algorithms, and nobody would notice.
    OSSL_PROVIDER_load(context, "null");
  }
  LogInfo(LOG_OBJ, "[{}] FIPS library context ({}) loaded providers:{}", kTag, fmt::ptr(context),
          LoadedProviders(context));

  // Published once complete. The one before stays: SSL contexts made in it may still live.
  static auto& all = *new std::vector<OSSL_LIB_CTX*>;
  static std::mutex mutex;  // guards all
  // Covers the list and the pointer together, so that with concurrent calls the published context
  // is the last one in the list.
  std::lock_guard lock(mutex);
  all.push_back(context);
  fips_context = context;
}

// The pointer stays valid after a later InitFIPS, because replaced contexts are kept and not
// freed.
OSSL_LIB_CTX* LIB_CRYPTO::GetFipsLibCtx() { return fips_context; }

size_t LIB_CRYPTO::Encrypt(EVP_PKEY* pkey, std::span<const uint8_t> in, Bytes& out) {
  g_return_val_if_fail(nullptr != pkey, 0);
  g_return_val_if_fail(!in.empty(), 0);
  size_t size = RunRsa(kRsaEncrypt, pkey, in, out);
  // A failed run also ends here: it returned 0 and left `out` empty, so the sizes agree, and the
  // reason has already been logged.
  if (size == out.size()) return size;
  LogError(LOG_OBJ, "[{}] [{}] EVP_PKEY_encrypt() out_len ({}) != out.size() ({})", kTag,
           EVP_PKEY_get0_type_name(pkey), size, out.size());
  return 0;
}

// The input is Base64, the output is raw bytes. Text that decodes to nothing is refused by the
// check for empty input in Encrypt.
size_t LIB_CRYPTO::EncryptBase64(EVP_PKEY* pkey, const std::string& in, Bytes& out) {
  return Encrypt(pkey, Base64DecodeBytes(in), out);
}

size_t LIB_CRYPTO::Decrypt(EVP_PKEY* pkey, std::span<const uint8_t> in, Bytes& out) {
  g_return_val_if_fail(nullptr != pkey, 0);
  g_return_val_if_fail(!in.empty(), 0);
  // RunRsa finishes before resize begins, so this shortens the buffer to the real text, for
  // instance from 256 to 32 bytes. After a failure both are 0; an empty plain text gives 0 as
  // well, and callers can't tell the two apart by the result.
  out.resize(RunRsa(kRsaDecrypt, pkey, in, out));
  return out.size();
}

size_t LIB_CRYPTO::DecryptBase64(EVP_PKEY* pkey, const std::string& in, Bytes& out) {
  return Decrypt(pkey, Base64DecodeBytes(in), out);
}

// The vector isn't checked here because some ciphers need none; RunCipher compares it with what
// the cipher asks for.
size_t LIB_CRYPTO::EncryptSymmetric(const std::string& algorithm, std::span<const uint8_t> in,
                                    Bytes& out, std::span<const uint8_t> key,
                                    std::span<const uint8_t> iv, const OSSL_PARAM* parameters) {
  g_return_val_if_fail(!algorithm.empty(), 0);
  g_return_val_if_fail(!in.empty(), 0);
  g_return_val_if_fail(!key.empty(), 0);
  return RunCipher(true, algorithm, in, out, key, iv, parameters);
}

size_t LIB_CRYPTO::DecryptSymmetric(const std::string& algorithm, std::span<const uint8_t> in,
                                    Bytes& out, std::span<const uint8_t> key,
                                    std::span<const uint8_t> iv, const OSSL_PARAM* parameters) {
  g_return_val_if_fail(!algorithm.empty(), 0);
  g_return_val_if_fail(!in.empty(), 0);
  g_return_val_if_fail(!key.empty(), 0);
  return RunCipher(false, algorithm, in, out, key, iv, parameters);
}

bool LIB_CRYPTO::RandomBytes(uint8_t* buf, size_t buf_len) {
  g_return_val_if_fail(nullptr != buf, false);
  g_return_val_if_fail(0 != buf_len, false);
  ERR_clear_error();
  // OpenSSL takes the count as an int, so a larger one is refused before the cast.
  if (buf_len > INT32_MAX) return false;
  const int size = static_cast<int>(buf_len);
  // The private generator comes first because the bytes may become keys. If it fails, the public
  // one is tried, and false means that neither filled the buffer.
  if (RAND_priv_bytes(buf, size) == 1) return true;
  LogError(LOG_OBJ, "[{}] RAND_priv_bytes() failed: {}", kTag, LastError());
  if (RAND_bytes(buf, size) == 1) return true;
  LogError(LOG_OBJ, "[{}] RAND_bytes() failed: {}", kTag, LastError());
  return false;
}

// Accepts the three AES sizes, giving 16, 24 or 32 bytes. Another size or a failure of the
// generator gives an empty key, so callers must check for that.
LIB_CRYPTO::Bytes LIB_CRYPTO::RandomKey(int bits) {
  if (bits != 128 && bits != 192 && bits != 256) return {};
  Bytes key(bits / 8);
  if (!RandomBytes(key.data(), key.size())) key.clear();
  return key;
}

bool LIB_CRYPTO::GenSelfSignedCert(X509Ptr* x509p, EvpPkeyPtr* pkeyp,
                                   std::map<std::string, std::string> subject_name) {
  g_return_val_if_fail(nullptr != x509p, false);
  g_return_val_if_fail(nullptr != pkeyp, false);
  // operator[] adds an empty "CN" when there is none. The map was passed by value, so the caller's
  // own isn't touched, and the function returns before the empty entry could reach a certificate.
  g_return_val_if_fail(!subject_name["CN"].empty(), false);
  // From here on a failure leaves both outputs null. They are filled after signing, so the caller
  // gets a matching pair or nothing.
  x509p->reset();
  pkeyp->reset();

  // The size is read from a variable argument list as a size_t; a plain int literal would have the
  // wrong type there.
  EvpPkeyPtr pkey(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t{2048}));
  g_return_val_if_fail(nullptr != pkey, false);
  X509Ptr x509(X509_new());
  g_return_val_if_fail(nullptr != x509, false);

  X509_set_version(x509.get(), X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(x509.get()), 1);
  // The offsets count from the present: valid from now until 365 days later.
  X509_gmtime_adj(X509_getm_notBefore(x509.get()), 0);
  X509_gmtime_adj(X509_getm_notAfter(x509.get()), kCertificateSeconds);
  // The certificate takes its own reference to the key, so the caller may release the two in
  // either order.
  X509_set_pubkey(x509.get(), pkey.get());
  X509_NAME* subject = X509_get_subject_name(x509.get());
  // The map yields its keys sorted, so C comes before CN and CN before O. The first -1 lets
  // OpenSSL measure the string, the second appends the entry at the end.
  for (const auto& [field, value] : subject_name)
    X509_NAME_add_entry_by_txt(subject, field.c_str(), MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(value.c_str()), -1, -1, 0);
  // Copies the name, so it must follow the loop. An issuer equal to the subject is what makes the
  // certificate self-signed in form.
  X509_set_issuer_name(x509.get(), subject);

  ERR_clear_error();
  // Signed last, because the signature covers the fields set above and a later change would
  // invalidate it.
  if (X509_sign(x509.get(), pkey.get(), EVP_sha256()) == 0) {
    LogError(LOG_OBJ, "[{}] GenSelfSignedCert() X509_sign failed: {}", kTag, LastError());
    return false;
  }
  *x509p = std::move(x509);
  *pkeyp = std::move(pkey);
  return true;
}

SslCtxPtr LIB_CRYPTO::CreateSslCtx(const SSL_METHOD* method, uint64_t options, bool fips) {
  ERR_clear_error();
  OSSL_LIB_CTX* library = fips ? GetFipsLibCtx() : nullptr;
  SslCtxPtr context(fips ? SSL_CTX_new_ex(library, nullptr, method) : SSL_CTX_new(method));
  if (!context) {
    if (fips)
      LogError(LOG_OBJ, "[{}] SSL_CTX_new_ex({}) failed: {}", kTag, fmt::ptr(library),
               OpenSslError(ERR_get_error()));
    else
      LogError(LOG_OBJ, "[{}] SSL_CTX_new() failed: {}", kTag, OpenSslError(ERR_get_error()));
    return nullptr;
  }
  // Adds the bits to those OpenSSL sets by itself. Reading them back afterwards therefore shows
  // the combined value, and a 1 in the trace means that the options don't switch that version off.
  if (options != 0) SSL_CTX_set_options(context.get(), options);
  const uint64_t set = SSL_CTX_get_options(context.get());
  LogTrace(LOG_OBJ,
           "[{}] ({}:{}) SSL_CTX_get_options = {:#x}, TLS v1.1({:d}), v1.2({:d}), v1.3({:d})", kTag,
           __FILE__, __LINE__, set, !(set & SSL_OP_NO_TLSv1_1), !(set & SSL_OP_NO_TLSv1_2),
           !(set & SSL_OP_NO_TLSv1_3));
  return context;
}

// OpenSSL calls this during the check of a certificate chain with its own verdict in `ok`. The
// verdict is passed on unchanged; returning 0 ends the verification, and the log keeps the reason.
int LIB_CRYPTO::SSL_verify_cb(int ok, X509_STORE_CTX* store) {
  if (ok == 1) return 1;
  LogError(LOG_OBJ, "[{}] SSL_verify_cb(): \"{}\", abort", kTag,
           X509_verify_cert_error_string(X509_STORE_CTX_get_error(store)));
  return 0;
}

// Returns an empty string for a null key or a failure, which callers such as GenerateKeyPair test
// for.
std::string LIB_CRYPTO::GetKeyPublicPEM(EVP_PKEY* pkey) {
  if (!pkey) return {};
  BioPtr bio(BIO_new(BIO_s_mem()));
  if (!bio) {
    LogError(LOG_OBJ, "[{}] Failed to new memory BIO for public key", kTag);
    return {};
  }
  if (PEM_write_bio_PUBKEY(bio.get(), pkey) != 1) {
    LogError(LOG_OBJ, "[{}] PEM_write_bio_PublicKey() failed", kTag);
    return {};
  }
  std::string pem = Content(bio.get());
  if (pem.empty()) LogError(LOG_OBJ, "[{}] Invalid public_key_base64_len ({})", kTag, pem.size());
  return pem;
}

std::string LIB_CRYPTO::GetKeyPrivatePEM(EVP_PKEY* pkey, const std::string& pass_phrase,
                                         const EVP_CIPHER* cipher) {
  if (!pkey) return {};
  BioPtr bio(BIO_new(BIO_s_mem()));
  if (!bio) return {};
  // The cipher matters only together with a pass phrase. A phrase without a cipher counts as a
  // failure before OpenSSL is called, and the result is then an empty string.
  const bool encrypted = !pass_phrase.empty();
  // Without a cipher OpenSSL would write the key in the clear whatever the pass phrase.
  const bool written =
      (!encrypted || cipher) &&
      PEM_write_bio_PrivateKey(
          bio.get(), pkey, encrypted ? cipher : nullptr,
          encrypted ? reinterpret_cast<const unsigned char*>(pass_phrase.data()) : nullptr,
          static_cast<int>(pass_phrase.size()), nullptr, nullptr) == 1;
  if (!written) LogError(LOG_OBJ, "[{}] PEM_write_bio_PrivateKey() failed", kTag);
  std::string pem = Content(bio.get());
  if (pem.empty()) LogError(LOG_OBJ, "[{}] Invalid private_key_base64_len ({})", kTag, pem.size());
  return pem;
}
