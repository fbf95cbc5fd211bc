#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/test_dir.h"
#include "base/unique_fd.h"
#include "crypto/openssl_ptr.h"

/// The relay's end of one link, played by the test. Waits at most 10 s for the host.
class RelayPeer {
 public:
  RelayPeer() = default;
  RelayPeer(UniqueFd socket, SslPtr session);

  explicit operator bool() const { return session_ != nullptr; }
  /// One TLS record for up to 16 KiB.
  bool Send(std::string_view bytes);
  /// Exactly `size` bytes, fewer when the host closed.
  std::string Receive(size_t size);
  /// Up to and including the empty line of an HTTP header.
  std::string ReceiveHeader();
  /// True when the host ends the link; bytes before that are dropped.
  bool WaitForClose();
  void Close();

  /// The viewer's part of the inner tunnel, answering the host's confirmation with `answer`.
  bool BuildTunnel(const std::string& answer);

  /// For a WebSocket on top.
  int fd() const { return socket_.get(); }
  UniqueFd& socket() { return socket_; }
  SslPtr& session() { return session_; }

 private:
  UniqueFd socket_;
  SslPtr session_;
  SslPtr inner_;
  SSL* active_ = nullptr;
};

std::string HttpAnswer(const std::string& body = "");
std::string Token(const char* text);
std::string Frame(uint8_t tag, const std::string& payload);

/// An empty configuration, in a directory of this process: tests run at the same time.
class TestConfiguration {
 public:
  TestConfiguration();
  const std::string& directory() const { return directory_.path(); }

 private:
  const TestDir directory_;
};

/// Waits until the process has no more than `count` threads; links end theirs by themselves.
bool WaitForThreads(long count);
/// The present number.
long CountThreads();

/// A TLS server on loopback. Its end waits for the threads begun since it was made.
class TestRelay {
 public:
  /// Its certificate is issued for `name`; hosts in this process trust it unless told otherwise.
  /// Make the first one before anything uses TLS.
  explicit TestRelay(const std::string& name = "localhost", bool trusted = true);
  ~TestRelay() { WaitForThreads(threads_); }

  uint16_t port() const { return port_; }
  /// The next link, after its TLS handshake; empty when that fails or none comes within 10 s.
  RelayPeer Accept();
  /// The TLS handshake on a connection that AcceptTcp gave.
  RelayPeer Accept(UniqueFd fd);
  /// The next TCP connection, without TLS.
  UniqueFd AcceptTcp();

 private:
  const long threads_;
  SslCtxPtr context_;
  UniqueFd listener_;
  uint16_t port_ = 0;
};
