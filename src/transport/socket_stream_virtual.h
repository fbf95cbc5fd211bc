#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

#include "transport/tlv.h"
#include "transport/tlv_link.h"

/// How a viewer's streams travel, as reported to the back end.
enum class ConnectionType : int { Relay = 6, QuicRelayed = 11, QuicDirect = 12 };

/// One channel of a viewer: a handle bound to one tag over a shared transport.
///
/// A cloud channel makes the first handle over its relay connection; each component holds a
/// copy with its own tag. Once the peer-to-peer tunnel is up the first handle is switched to
/// it, and copies made afterwards inherit that; earlier ones keep the relay. Only a handle
/// that owns the transport closes it. Shared between threads; the transports serialise.
class socket_stream_virtual {
 public:
  socket_stream_virtual(TLV_TAG tag, std::shared_ptr<TlvLink> relay, bool owns);
  /// A copy with another tag. A null source gives a handle without a transport.
  socket_stream_virtual(TLV_TAG tag, const std::shared_ptr<socket_stream_virtual>& source,
                        bool owns);
  virtual ~socket_stream_virtual() = default;

  bool connected() const;
  /// Closes the transports when this handle owns them.
  void close();
  TLV_TAG tag() const { return tag_; }

  ssize_t send(const void* data, size_t size);
  /// See TlvLink::SendInFrames.
  ssize_t send_in_frames(const void* data, size_t size, size_t frame);
  ssize_t send_tlv(TLV_TAG tag, const void* data, size_t size);
  /// Waits as TlvLink::recv_tlv does; -1 when not connected.
  ssize_t recv(void* buffer, size_t size, int timeout);
  ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout);
  ssize_t peek(void* buffer, size_t size);
  ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size);
  ssize_t tlv_size(TLV_TAG tag);

  /// See TlvLink::Admit.
  void Admit(size_t room = TlvLink::kUsualRoom);
  bool admitted() const { return admitted_; }

  /// Moves this handle to a data stream of the tunnel. The relay stays attached.
  void SwitchToTunnel(std::shared_ptr<TlvLink> tunnel, ConnectionType type);
  bool on_tunnel() const;
  ConnectionType connection_type() const;
  std::shared_ptr<TlvLink> relay_connection() const;
  std::shared_ptr<TlvLink> tunnel() const;

 private:
  std::shared_ptr<TlvLink> Current() const;

  const TLV_TAG tag_;
  const bool owns_;
  const std::shared_ptr<TlvLink> relay_;
  std::atomic<bool> admitted_ = false;
  mutable std::mutex mutex_;  // guards tunnel_ and type_
  std::shared_ptr<TlvLink> tunnel_;
  ConnectionType type_ = ConnectionType::Relay;
};
