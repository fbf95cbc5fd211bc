#pragma once

#include <openssl/ssl.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "base/unique_fd.h"
#include "crypto/openssl_ptr.h"
#include "p2p/stream_buffer.h"
#include "transport/tlv_link.h"

namespace Quic {

/// A QUIC connection or one of its streams. Streams live as long as their endpoint.
using Handle = std::shared_ptr<ssl_st>;

/// ALPN list with the one protocol that both sides speak.
constexpr unsigned char kAlpn[] = {4, 'S', 'T', 'U', 'N'};

/// What an endpoint reports, on its connection thread and with no lock held. A handler must
/// not destroy the endpoint.
struct Events {
  std::function<void()> connected;
  std::function<void()> disconnected;          // once, and only after `connected`
  std::function<void(Handle)> stream_started;  // the peer opened a stream and wrote to it
  std::function<void(ssl_st* stream, std::span<const std::byte> message)> data;
  /// False holds the peer back: nothing is read for the moment. `held`: bytes of messages that are
  /// not whole yet. May be empty.
  std::function<bool(size_t held)> has_room = nullptr;
};

/// One QUIC connection over a UDP socket of its own, as an exchange of messages on streams
/// (see StreamBuffer for their form).
///
/// One thread drives OpenSSL, accepts the peer's streams and reads them all. Any thread may
/// open streams, send and stop. A failure anywhere, also the end of a single stream, ends the
/// whole connection.
class Base {
 public:
  Base(const Base&) = delete;
  Base& operator=(const Base&) = delete;

  /// A new stream in both directions; null without a connection. The peer learns of it with
  /// the first message.
  Handle OpenStream();
  /// Sends the parts as one message. Blocks while the peer takes no more, which ends the connection
  /// when it lasts too long. False once that is lost or stopped.
  bool SendStream(ssl_st* stream, std::initializer_list<std::span<const std::byte>> parts);
  /// Ends the connection soon, without waiting for it.
  void RequestStop();

  uint16_t local_port() const { return local_port_; }

 protected:
  Base(const char* tag, Events events, std::chrono::milliseconds idle_timeout,
       std::chrono::milliseconds send_limit = TlvLink::kSendLimit);
  /// Derived destructors must have called StopThread.
  ~Base() = default;

  void StopThread();
  /// The body of the connection thread, from the finished handshake on.
  void ConnectionLoop();
  /// Takes ownership of the socket, fills in the local address and makes it ready for OpenSSL.
  bool SetSocket(UniqueFd socket, BioPtr* bio);
  void RequestIdleTimeout(SSL* connection);
  /// Waits until OpenSSL has something to do for `ssl`, at most `limit`. False when the socket
  /// failed.
  bool WaitForSocket(SSL* ssl, std::chrono::milliseconds limit);
  /// Looks at the last failed call on `ssl`: false when it only has to be repeated.
  bool IsFatal(SSL* ssl, int result);

  const char* const tag_;
  const Events events_;
  const std::chrono::milliseconds idle_timeout_;
  const std::chrono::milliseconds send_limit_;
  std::atomic<bool> stop_ = false;
  SslCtxPtr context_;
  std::thread thread_;

  /// Guards connection_ and streams_, and is held for every single call into OpenSSL: its
  /// objects keep the error of the last call, whichever thread made it.
  std::mutex mutex_;
  Handle connection_;
  int socket_ = -1;  // closed by OpenSSL with the connection

 private:
  struct Stream {
    Handle handle;
    StreamBuffer buffer;  // connection thread only
  };

  bool HandleEvents();
  bool ReadStreams();
  bool ReadStream(Stream& stream);
  void Shutdown();
  void Wake();
  void WakeForNewDeadline();

  uint16_t local_port_ = 0;

  std::deque<Stream> streams_;        // only grows
  std::vector<Handle> started_;       // connection thread only
  size_t buffered_ = 0;               // bytes in all stream buffers; connection thread only
  std::condition_variable progress_;  // with mutex_: packets of the peer were handled

  UniqueFd wake_;                                     // interrupts WaitForSocket
  std::chrono::steady_clock::time_point wait_end_{};  // with mutex_: when that returns by itself

  std::mutex send_mutex_;  // guards send_buffer_; makes messages whole. Taken before mutex_
  std::vector<std::byte> send_buffer_;
};

}  // namespace Quic
