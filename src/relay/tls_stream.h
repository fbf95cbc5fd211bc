#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "base/unique_fd.h"
#include "crypto/openssl_ptr.h"
#include "relay/byte_stream.h"

/// TLS over a TCP socket.
///
/// OpenSSL allows one call at a time on a session, so each call is made under a lock and the
/// waiting for the socket happens outside. Close only shuts the socket down: its number is not
/// given back while another thread may still be using it.
class TlsStream : public ByteStream {
 public:
  /// Takes a connected socket that does not block.
  explicit TlsStream(UniqueFd socket);

  /// The handshake with the relay, whose certificate the session verifies.
  bool Connect(SslPtr session, Limit limit);

  /// An end-to-end session with the viewer, who is its client: the handshake travels inside the
  /// present session. Nobody else may use the stream until SwitchToInner.
  bool AcceptInner(SslPtr session, Limit limit);
  /// From now on the inner session's records go directly over the socket.
  void SwitchToInner();
  /// The inner session's protocol, 0x303 for TLS 1.2.
  int inner_version() const;

  /// Gives the socket and its session away, for a WebSocket on top. Empty when it was closed.
  std::pair<UniqueFd, SslPtr> Release();

  bool IsOpen() const override { return !closed_; }
  ssize_t Read(void* buffer, size_t size, Limit limit) override;
  bool Write(const void* data, size_t size, Limit limit) override;
  void Close() override;
  int id() const override { return socket_.get(); }

 private:
  /// Repeats an OpenSSL call until it succeeds: its result; 0 when the time ran out, else -1.
  template <typename Call>
  int Run(SSL* session, const char* name, Limit limit, Call call);

  UniqueFd socket_;
  std::atomic<bool> closed_ = false;
  std::mutex write_mutex_;  // held for a whole Write, so that frames never mix
  std::mutex ssl_mutex_;    // held for each single call on a session
  std::mutex turn_mutex_;   // held while waiting for ssl_mutex_: a busy reader lets writers in
  SslPtr outer_;            // outlives the inner session, which may still be bound to it
  SslPtr inner_;
  SSL* active_ = nullptr;  // guarded by ssl_mutex_
};
