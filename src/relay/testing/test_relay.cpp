#include "relay/testing/test_relay.h"

#include <arpa/inet.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <thread>

#include "base/registry.h"

namespace {

constexpr int kWaitSeconds = 10;

void Require(bool ok, const char* what) {
  if (!ok) throw std::runtime_error(what);
}

void UseNewCertificate(SSL_CTX* context, const std::string& name, bool trusted) {
  static long serial = 0;
  EvpPkeyPtr key(EVP_EC_gen("P-256"));
  X509Ptr certificate(X509_new());
  X509* const x509 = certificate.get();
  X509_set_version(x509, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(x509), ++serial);
  X509_gmtime_adj(X509_getm_notBefore(x509), -3600);
  X509_gmtime_adj(X509_getm_notAfter(x509), 3600);
  X509_NAME* const subject = X509_get_subject_name(x509);
  const std::string common_name = "test relay " + std::to_string(serial);
  X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(common_name.c_str()), -1, -1,
                             0);
  X509_set_issuer_name(x509, subject);
  X509_set_pubkey(x509, key.get());
  X509_EXTENSION* const names =
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("DNS:" + name).c_str());
  X509_add_ext(x509, names, -1);
  X509_EXTENSION_free(names);
  Require(X509_sign(x509, key.get(), EVP_sha256()) > 0, "cannot sign");
  Require(SSL_CTX_use_certificate(context, x509) == 1 &&
              SSL_CTX_use_PrivateKey(context, key.get()) == 1,
          "cannot use the certificate");
  if (!trusted) return;

  // The trust store of this process: all certificates of its relays.
  static const std::string store = [] {
    char path[] = "/tmp/relay_test_ca.XXXXXX";
    Require(UniqueFd(mkstemp(path)).get() >= 0, "cannot make the trust store");
    setenv("SSL_CERT_FILE", path, 1);
    setenv("CURL_CA_BUNDLE", path, 1);
    static const std::string kept = path;
    atexit([] { remove(kept.c_str()); });
    return kept;
  }();
  FILE* const file = fopen(store.c_str(), "a");
  PEM_write_X509(file, x509);
  fclose(file);
}

}  // namespace

std::string HttpAnswer(const std::string& body) {
  return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string Token(const char* text) { return std::string(text, 10); }

std::string Frame(uint8_t tag, const std::string& payload) {
  const char header[] = {static_cast<char>(tag), 0, static_cast<char>(payload.size() & 0xff),
                         static_cast<char>(payload.size() >> 8)};
  return std::string(header, sizeof header) + payload;
}

TestConfiguration::TestConfiguration() {
  Registry::Instance().SetPath(directory() + "/global.conf");
}

long CountThreads() {
  using std::filesystem::directory_iterator;
  return std::distance(directory_iterator("/proc/self/task"), directory_iterator());
}

bool WaitForThreads(long count) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(kWaitSeconds);
  while (CountThreads() > count) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

TestRelay::TestRelay(const std::string& name, bool trusted)
    : threads_([] {
        std::thread([] {}).join();  // a sanitizer may start a thread of its own with the first one
        return CountThreads();
      }()),
      context_(SSL_CTX_new(TLS_server_method())),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  signal(SIGPIPE, SIG_IGN);
  UseNewCertificate(context_.get(), name, trusted);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* const generic = reinterpret_cast<sockaddr*>(&address);
  Require(bind(listener_.get(), generic, size) == 0 && listen(listener_.get(), 16) == 0 &&
              getsockname(listener_.get(), generic, &size) == 0,
          "cannot listen");
  port_ = ntohs(address.sin_port);
}

UniqueFd TestRelay::AcceptTcp() {
  pollfd poll_fd = {listener_.get(), POLLIN, 0};
  if (poll(&poll_fd, 1, kWaitSeconds * 1000) <= 0) return UniqueFd();
  UniqueFd fd(accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
  const timeval wait = {kWaitSeconds, 0};
  setsockopt(fd.get(), SOL_SOCKET, SO_RCVTIMEO, &wait, sizeof wait);
  return fd;
}

RelayPeer TestRelay::Accept() { return Accept(AcceptTcp()); }

RelayPeer TestRelay::Accept(UniqueFd fd) {
  if (!fd) return RelayPeer();
  SslPtr session(SSL_new(context_.get()));
  SSL_set_fd(session.get(), fd.get());
  if (SSL_accept(session.get()) <= 0) return RelayPeer();
  return RelayPeer(std::move(fd), std::move(session));
}

RelayPeer::RelayPeer(UniqueFd socket, SslPtr session)
    : socket_(std::move(socket)), session_(std::move(session)), active_(session_.get()) {}

bool RelayPeer::Send(std::string_view bytes) {
  return SSL_write(active_, bytes.data(), static_cast<int>(bytes.size())) > 0;
}

std::string RelayPeer::Receive(size_t size) {
  std::string bytes(size, '\0');
  size_t received = 0;
  while (received < size) {
    const int count = SSL_read(active_, bytes.data() + received, static_cast<int>(size - received));
    if (count <= 0) break;
    received += count;
  }
  bytes.resize(received);
  return bytes;
}

std::string RelayPeer::ReceiveHeader() {
  std::string header;
  while (!header.ends_with("\r\n\r\n")) {
    const std::string byte = Receive(1);
    if (byte.empty()) break;
    header += byte;
  }
  return header;
}

bool RelayPeer::WaitForClose() {
  if (!socket_) return true;
  char bytes[4096];
  int count = 0;
  while ((count = SSL_read(active_, bytes, sizeof bytes)) > 0) {
  }
  return SSL_get_error(active_, count) != SSL_ERROR_WANT_READ;
}

void RelayPeer::Close() { socket_.reset(); }

bool RelayPeer::BuildTunnel(const std::string& answer) {
  SslCtxPtr context(SSL_CTX_new(TLS_client_method()));
  inner_.reset(SSL_new(context.get()));
  BIO* const through_outer = BIO_new(BIO_f_ssl());
  BIO_set_ssl(through_outer, session_.get(), BIO_NOCLOSE);
  SSL_set_bio(inner_.get(), through_outer, through_outer);
  if (SSL_connect(inner_.get()) <= 0 || Receive(10) != Token("SSD:Ready") || !Send(answer))
    return false;
  SSL_set_fd(inner_.get(), socket_.get());
  active_ = inner_.get();
  return true;
}
