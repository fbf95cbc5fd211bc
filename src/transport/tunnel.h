#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "transport/socket_stream_virtual.h"
#include "transport/tlv_link.h"

/// A peer-to-peer connection beside a viewer's relay connection, as the cloud channel sees it.
///
/// The relay's QUIC server brings the two peers together; the viewer then opens a data stream
/// to this host, or stays on the relay.
class Tunnel {
 public:
  /// What the tunnel reports, on threads of its own and possibly before the starter returned.
  /// A tunnel may outlive the channel: the callbacks must not rely on it being there.
  struct Events {
    std::function<void()> data_ready;  // the viewer's data stream is up
    std::function<void()> data_lost;   // the data connection ended, or never came up
  };

  virtual ~Tunnel() = default;

  /// A stream of this host's own on the data connection, or the one that the viewer opened when
  /// that fails. Null when there is neither.
  virtual std::shared_ptr<TlvLink> OpenDataLink() = 0;
  /// How the viewer's data travels now.
  virtual ConnectionType connection_type() const = 0;
  /// Ends all network activity. Any thread, any number of times, also inside the events.
  virtual void Close() = 0;
};

/// Starts a tunnel that registers `key` with the relay's QUIC server `host`:`port`, whose
/// certificate is verified. Blocks for the handshake (up to 3 s). Null when it fails.
using TunnelStarter = std::function<std::shared_ptr<Tunnel>(
    const std::string& key, const std::string& host, uint16_t port, Tunnel::Events events)>;
