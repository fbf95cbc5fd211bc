#pragma once

#include <cstdint>
#include <string>

#include "p2p/quic_base.h"

namespace Quic {

/// The connecting end. Its datagrams go to a port of this machine, where the tunnel's socket
/// takes them further.
class Client : public Base {
 public:
  explicit Client(Events events, std::chrono::milliseconds idle_timeout,
                  std::chrono::milliseconds send_limit = TlvLink::kSendLimit);
  ~Client() { StopThread(); }

  /// Prepares the socket, without a handshake. The server's certificate must be trusted by the
  /// system and name `host`, a host name or an address, unless `skip_verify`.
  bool Connect(const std::string& host, uint16_t port, bool skip_verify = false);
  /// The handshake, 3 s at most. Reports `connected` on the calling thread before it returns
  /// true.
  bool SslConnect();

 private:
  bool InitSsl(const std::string& host, bool skip_verify);
  bool Handshake();
};

}  // namespace Quic
