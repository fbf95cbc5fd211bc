#include "p2p/quic_server.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "base/logger.h"
#include "base/text.h"
#include "crypto/lib_crypto.h"

namespace Quic {

namespace {

constexpr std::chrono::milliseconds kAcceptWait{500};

/// Replaces the file whole, so that no other process ever reads half of it.
template <typename Write>
bool WritePem(const std::string& path, Write write) {
  std::string temporary = path + ".XXXXXX";
  UniqueFd fd(mkostemp(temporary.data(), O_CLOEXEC));  // readable by its owner only
  if (!fd) return false;
  BioPtr bio(BIO_new_fd(fd.get(), BIO_NOCLOSE));
  if (bio && write(bio.get()) && rename(temporary.c_str(), path.c_str()) == 0) return true;
  unlink(temporary.c_str());
  return false;
}

}  // namespace

Server::Server(Events events, std::chrono::milliseconds idle_timeout, const std::string& directory)
    : Base("QuicServer", std::move(events), idle_timeout),
      certificate_path_(directory + "/quic.cert"),
      key_path_(directory + "/quic.key") {}

bool Server::Start(uint16_t peer) {
  if (!EnsureCertificate() || !InitSslCtx() || !Listen(peer)) return false;
  thread_ = std::thread([this] { AcceptLoop(); });
  return true;
}

bool Server::EnsureCertificate() {
  static std::mutex mutex;  // two first channels at once would write pairs that do not match
  std::lock_guard lock(mutex);
  std::error_code error;
  if (std::filesystem::exists(certificate_path_, error) &&
      std::filesystem::exists(key_path_, error))
    return true;

  X509Ptr certificate;
  EvpPkeyPtr key;
  if (!LIB_CRYPTO::GenSelfSignedCert(&certificate, &key,
                                     {{"C", "US"}, {"CN", "Quillmere Inc. Self CA"}}))
    return false;
  if (!WritePem(key_path_, [&](BIO* out) {
        return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
      })) {
    LogError(LOG_OBJ, "[{}] PEM_write_PrivateKey() failed", tag_);
    return false;
  }
  if (!WritePem(certificate_path_,
                [&](BIO* out) { return PEM_write_bio_X509(out, certificate.get()); })) {
    LogError(LOG_OBJ, "[{}] PEM_write_X509() failed", tag_);
    return false;
  }
  return true;
}

bool Server::InitSslCtx() {
  context_ = LIB_CRYPTO::CreateSslCtx(OSSL_QUIC_server_method(), 0, false);
  if (!context_) return false;
  if (SSL_CTX_use_certificate_chain_file(context_.get(), certificate_path_.c_str()) < 1) {
    LogError(LOG_OBJ, "[{}] Failed loading certificate file: {}", tag_, certificate_path_);
    return false;
  }
  if (SSL_CTX_use_PrivateKey_file(context_.get(), key_path_.c_str(), SSL_FILETYPE_PEM) <= 0) {
    LogError(LOG_OBJ, "[{}] Failed loading private key: {}", tag_, key_path_);
    return false;
  }
  SSL_CTX_set_verify(context_.get(), SSL_VERIFY_NONE, nullptr);
  SSL_CTX_set_alpn_select_cb(context_.get(), SelectAlpn, this);
  return true;
}

int Server::SelectAlpn(SSL*, const unsigned char** out, unsigned char* out_size,
                       const unsigned char* offered, unsigned offered_size, void* self) {
  unsigned char* selected = nullptr;
  if (SSL_select_next_proto(&selected, out_size, kAlpn, sizeof kAlpn, offered, offered_size) !=
      OPENSSL_NPN_NEGOTIATED) {
    LogError(LOG_OBJ, "[{}] Invalid ALPN", static_cast<Server*>(self)->tag_);
    return SSL_TLSEXT_ERR_ALERT_FATAL;
  }
  *out = selected;
  return SSL_TLSEXT_ERR_OK;
}

bool Server::Listen(uint16_t peer) {
  UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP));
  if (!socket) {
    LogError(LOG_OBJ, "[{}] Failed creating socket", tag_);
    return false;
  }
  // Whoever comes first takes the one connection, so nobody on the network may come directly.
  sockaddr_in local{};
  local.sin_family = AF_INET;
  if (setsockopt(socket.get(), SOL_SOCKET, SO_BINDTODEVICE, "lo", 3) < 0)
    local.sin_addr.s_addr = htonl(INADDR_LOOPBACK);  // old kernels want root for the device
  if (bind(socket.get(), reinterpret_cast<sockaddr*>(&local), sizeof local) < 0) {
    LogError(LOG_OBJ, "[{}] [{}] bind() failed: {}", tag_, socket.get(), ErrnoToString(errno));
    return false;
  }
  BioPtr bio;
  if (!SetSocket(std::move(socket), &bio)) return false;
  listener_.reset(SSL_new_listener(context_.get(), 0), SSL_free);
  if (!listener_) {
    LogError(LOG_OBJ, "[{}] SSL_new_listener() failed: {}", tag_, OpenSslError());
    return false;
  }
  BIO* const owned = bio.release();
  SSL_set_bio(listener_.get(), owned, owned);
  return (peer == 0 || KeepTo(peer)) && SSL_set_blocking_mode(listener_.get(), 0) == 1 &&
         SSL_listen(listener_.get()) == 1;
}

/// Makes the kernel drop what other local programs send. Only now: OpenSSL reads no sender's
/// address from a socket that was connected when it got it, and a listener needs that.
bool Server::KeepTo(uint16_t peer) {
  sockaddr_in remote{};
  remote.sin_family = AF_INET;
  remote.sin_port = htons(peer);
  remote.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (connect(socket_, reinterpret_cast<sockaddr*>(&remote), sizeof remote) < 0) {
    LogError(LOG_OBJ, "[{}] Failed connecting port {}: {}", tag_, peer, ErrnoToString(errno));
    return false;
  }
  char early;  // came before, so from somebody else
  while (recv(socket_, &early, 1, MSG_DONTWAIT) >= 0) {
  }
  return true;
}

void Server::AcceptLoop() {
  LogDebug(LOG_OBJ, "[{}] Accepting connection", tag_);
  for (;;) {
    if (stop_) return;
    {
      std::lock_guard lock(mutex_);
      SSL_handle_events(listener_.get());
      connection_.reset(SSL_accept_connection(listener_.get(), SSL_ACCEPT_CONNECTION_NO_BLOCK),
                        SSL_free);
      if (connection_) break;
    }
    if (!WaitForSocket(listener_.get(), kAcceptWait)) return;
  }
  LogInfo(LOG_OBJ, "[{}] Accepted connection {}", tag_, fmt::ptr(connection_.get()));
  {
    std::lock_guard lock(mutex_);
    SSL_set_default_stream_mode(connection_.get(), SSL_DEFAULT_STREAM_MODE_NONE);
    SSL_set_blocking_mode(connection_.get(), 0);
    if (!SSL_is_init_finished(connection_.get())) {
      // Too late when OpenSSL has answered the peer already: then its default of 30 s holds.
      RequestIdleTimeout(connection_.get());
      SSL_accept(connection_.get());  // the loop completes what it starts
    }
  }
  events_.connected();
  ConnectionLoop();
}

}  // namespace Quic
