#include "relay/relay_tls.h"

#include <openssl/err.h>
#include <openssl/pem.h>

#include <cstring>
#include <mutex>

#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "crypto/lib_crypto.h"

namespace {

constexpr char kTag[] = "RelayConnection";
constexpr char kTrustDirectory[] = "/etc/ssl/certs/";

/// Fixed when the first link is made, so that all links of a run are alike.
uint64_t RelayTlsOptions() {
  static const uint64_t options = [] {
    Registry& registry = Registry::Instance();
    uint64_t bits = SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_COMPRESSION;
    if (!registry.ReadBool("EnableTLS11", true)) bits |= SSL_OP_NO_TLSv1_1;
    if (!registry.ReadBool("EnableTLS12", true)) bits |= SSL_OP_NO_TLSv1_2;
    if (!registry.ReadBool("EnableTLS13", false)) bits |= SSL_OP_NO_TLSv1_3;
    return bits;
  }();
  return options;
}

SslCtxPtr NewContext(const SSL_METHOD* method) {
  return LIB_CRYPTO::CreateSslCtx(method, RelayTlsOptions(),
                                  Registry::Instance().ReadBool("EnableFips", false));
}

int VerifyRelay(int preverified, X509_STORE_CTX* context) {
  if (preverified) return 1;
  LogError(LOG_OBJ, "[{}] ssl_verify_cb(): \"{}\", abort", kTag,
           X509_verify_cert_error_string(X509_STORE_CTX_get_error(context)));
  return 0;
}

int CopyPassPhrase(char* buffer, int size, int, void*) {
  constexpr char kSetting[] = "ServerPemPassphrase";
  Registry& registry = Registry::Instance();
  const std::string pass_phrase =
      registry.ReadString(kSetting, registry.ReadString(kSetting, "", "INSTALL"));
  const int length = std::min(size, static_cast<int>(pass_phrase.size()));
  std::memcpy(buffer, pass_phrase.data(), length);
  return length;
}

bool UseGeneratedCertificate(SSL_CTX* context) {
  static std::mutex mutex;  // guards the pair; held while it is made
  static X509Ptr certificate;
  static EvpPkeyPtr key;
  std::lock_guard lock(mutex);
  if (!certificate) {
    X509Ptr new_certificate;
    EvpPkeyPtr new_key;
    if (!LIB_CRYPTO::GenSelfSignedCert(&new_certificate, &new_key,
                                       {{"C", "US"}, {"CN", "Quillmere Inc. Self CA"}}))
      return false;
    certificate = std::move(new_certificate);
    key = std::move(new_key);
    LogDebug(LOG_OBJ, "[{}] Generated self-signed cert", kTag);
  }
  return SSL_CTX_use_certificate(context, certificate.get()) == 1 &&
         SSL_CTX_use_PrivateKey(context, key.get()) == 1;
}

}  // namespace

bool UseCertificateFile(SSL_CTX* context, const std::string& path) {
  LogDebug(LOG_OBJ, "[{}] Use self-signed cert in file", kTag);
  SSL_CTX_set_default_passwd_cb(context, CopyPassPhrase);
  if (SSL_CTX_use_certificate_file(context, path.c_str(), SSL_FILETYPE_PEM) == 1 &&
      SSL_CTX_use_PrivateKey_file(context, path.c_str(), SSL_FILETYPE_PEM) == 1)
    return true;
  LogError(LOG_OBJ, "[{}] Cannot use {}: {}", kTag, path, OpenSslError());
  return false;
}

SslPtr NewRelayClientSession(const std::string& host) {
  SslCtxPtr context = NewContext(TLS_client_method());
  if (!context) return nullptr;
  ERR_clear_error();
  SSL_CTX_set_default_verify_paths(context.get());
  SSL_CTX_load_verify_dir(context.get(), kTrustDirectory);
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, VerifyRelay);

  SslPtr session(SSL_new(context.get()));
  if (!session || SSL_set1_host(session.get(), host.c_str()) != 1) {
    LogError(LOG_OBJ, "[{}] SSL_new() failed: {}", kTag, OpenSslError());
    return nullptr;
  }
  if (SSL_set_tlsext_host_name(session.get(), host.c_str()) != 1)
    LogError(LOG_OBJ, "[{}] SSL_set_tlsext_host_name() failed: {}", kTag, OpenSslError());
  return session;
}

SslPtr NewTunnelServerSession() {
  SslCtxPtr context = NewContext(TLS_server_method());
  if (!context) return nullptr;
  ERR_clear_error();
  if (!UseGeneratedCertificate(context.get()) &&
      !UseCertificateFile(context.get(), GetExeDir() + "/QMServer.pem"))
    return nullptr;
  SSL_CTX_set_num_tickets(context.get(), 0);
  return SslPtr(SSL_new(context.get()));
}
