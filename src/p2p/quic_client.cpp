#include "p2p/quic_client.h"

#include <arpa/inet.h>
#include <openssl/err.h>
#include <sys/socket.h>

#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "crypto/lib_crypto.h"

namespace Quic {

namespace {
constexpr std::chrono::seconds kHandshakeLimit{3};
constexpr std::chrono::milliseconds kHandshakeWait{100};
}  // namespace

Client::Client(Events events, std::chrono::milliseconds idle_timeout,
               std::chrono::milliseconds send_limit)
    : Base("QuicClient", std::move(events), idle_timeout, send_limit) {}

bool Client::Connect(const std::string& host, uint16_t port, bool skip_verify) {
  if (host.empty() || port == 0) {
    LogError(LOG_OBJ, "[{}] Invalid host: \"{}:{}\"", tag_, host, port);
    return false;
  }
  UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in remote{};
  remote.sin_family = AF_INET;
  remote.sin_port = htons(port);
  remote.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (!socket || connect(socket.get(), reinterpret_cast<sockaddr*>(&remote), sizeof remote) < 0) {
    LogError(LOG_OBJ, "[{}] Failed connecting port {}: {}", tag_, port, ErrnoToString(errno));
    return false;
  }
  BioPtr bio;
  if (!SetSocket(std::move(socket), &bio) || !InitSsl(host, skip_verify)) return false;

  const Owned<BIO_ADDR, BIO_ADDR_free> address(BIO_ADDR_new());
  if (!address ||
      !BIO_ADDR_rawmake(address.get(), AF_INET, &remote.sin_addr, sizeof remote.sin_addr,
                        remote.sin_port) ||
      !SSL_set1_initial_peer_addr(connection_.get(), address.get())) {
    LogError(LOG_OBJ, "[{}] SSL_set1_initial_peer_addr() failed", tag_);
    return false;
  }
  BIO* const owned = bio.release();
  SSL_set_bio(connection_.get(), owned, owned);
  return true;
}

bool Client::InitSsl(const std::string& host, bool skip_verify) {
  const bool fips = Registry::Instance().ReadBool("EnableFips");
  context_ = LIB_CRYPTO::CreateSslCtx(OSSL_QUIC_client_method(), 0, fips);
  if (!context_) return false;
  SSL_CTX_set_verify(context_.get(), skip_verify ? SSL_VERIFY_NONE : SSL_VERIFY_PEER, nullptr);
  if (!skip_verify) SSL_CTX_set_default_verify_paths(context_.get());

  std::lock_guard lock(mutex_);
  connection_.reset(SSL_new(context_.get()), SSL_free);
  // The ALPN setter is the odd one out: 0 is success.
  if (!connection_ ||
      !SSL_set_default_stream_mode(connection_.get(), SSL_DEFAULT_STREAM_MODE_NONE) ||
      SSL_set_alpn_protos(connection_.get(), kAlpn, sizeof kAlpn) != 0 ||
      !SSL_set1_host(connection_.get(), host.c_str()) ||
      !SSL_set_blocking_mode(connection_.get(), 0)) {
    LogError(LOG_OBJ, "[{}] Failed preparing the connection", tag_);
    return false;
  }
  RequestIdleTimeout(connection_.get());
  return true;
}

bool Client::SslConnect() {
  if (!connection_ || !Handshake()) return false;
  LogInfo(LOG_OBJ, "[{}] SSL connected", tag_);
  events_.connected();
  thread_ = std::thread([this] { ConnectionLoop(); });
  return true;
}

bool Client::Handshake() {
  const auto end = std::chrono::steady_clock::now() + kHandshakeLimit;
  while (!stop_ && std::chrono::steady_clock::now() < end) {
    {
      std::lock_guard lock(mutex_);
      ERR_clear_error();
      const int result = SSL_connect(connection_.get());
      if (result == 1) return true;
      if (IsFatal(connection_.get(), result)) {
        if (const long verify = SSL_get_verify_result(connection_.get()); verify != X509_V_OK)
          LogError(LOG_OBJ, "[{}] Verify error: {}", tag_, X509_verify_cert_error_string(verify));
        return false;
      }
    }
    if (!WaitForSocket(connection_.get(), kHandshakeWait)) return false;
  }
  LogError(LOG_OBJ, "[{}] No answer to the handshake", tag_);
  return false;
}

}  // namespace Quic
