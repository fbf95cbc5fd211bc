#pragma once

#include <atomic>
#include <boost/system/error_code.hpp>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/boost_asio.h"
#include "base/unique_fd.h"
#include "crypto/openssl_ptr.h"
#include "relay/byte_stream.h"

/// Client side of a WebSocket over an established TLS session.
///
/// All work on the socket happens on the one thread of the pool "WSS"; the operations wait for
/// it, so none may be called there. While a read waits, the relay is pinged after 30 s of
/// silence, and 60 s of silence end the stream.
class WebSocketStream : public ByteStream {
 public:
  WebSocketStream(UniqueFd socket, SslPtr session);
  ~WebSocketStream() override;

  bool Handshake(const std::string& host, const std::string& target,
                 const std::vector<std::string>& protocols, Limit limit);
  /// Sends a ping and waits for the first thing that comes back. The stream is of no use
  /// afterwards.
  bool Ping(Limit limit);

  bool IsOpen() const override { return open_; }
  ssize_t Read(void* buffer, size_t size, Limit limit) override;
  bool Write(const void* data, size_t size, Limit limit) override;
  void Close() override;
  int id() const override { return fd_; }

 private:
  struct Socket;
  /// Runs an asynchronous operation on the pool's thread and waits for its end. When the time
  /// runs out the stream is closed, which ends the operation.
  template <typename Start>
  boost::system::error_code Await(Limit limit, Start start);

  const int fd_;
  std::atomic<bool> open_ = false;
  std::atomic<bool> closed_ = false;
  std::mutex write_mutex_;  // one message at a time
  std::shared_ptr<BoostAsio> pool_;
  std::shared_ptr<Socket> socket_;  // held by the pending operations too
};
