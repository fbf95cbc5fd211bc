#pragma once

#include <string>

#include "base/paths.h"
#include "p2p/quic_base.h"

namespace Quic {

/// The accepting end: one connection for each object, from this machine only. The tunnel's
/// socket hands it the packets of the peer.
///
/// Certificate and key are made on first use and shared by all servers of the installation.
/// The peer does not verify them; it proves itself, and checks this host, inside the stream.
class Server : public Base {
 public:
  Server(Events events, std::chrono::milliseconds idle_timeout,
         const std::string& directory = GetRuntimePath());
  ~Server() { StopThread(); }

  /// Listens on a free port and waits for the peer on a thread of its own. Only the program
  /// behind the local port `peer` can come: whoever comes first takes the one connection.
  /// 0: any program of this machine.
  bool Start(uint16_t peer = 0);

 private:
  bool EnsureCertificate();
  bool InitSslCtx();
  bool Listen(uint16_t peer);
  bool KeepTo(uint16_t peer);
  void AcceptLoop();
  static int SelectAlpn(SSL* ssl, const unsigned char** out, unsigned char* out_size,
                        const unsigned char* offered, unsigned offered_size, void* self);

  const std::string certificate_path_;
  const std::string key_path_;
  Handle listener_;
};

}  // namespace Quic
