#pragma once

#include <array>
#include <atomic>
#include <boost/signals2/signal.hpp>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "backend/relay_info.h"
#include "relay/byte_stream.h"
#include "relay/relay_zone.h"
#include "transport/frame_cutter.h"
#include "transport/tlv_buffers.h"
#include "transport/tlv_link.h"

/// Ten bytes with which the relay and this host set a link up: a text and its zero byte.
using RelayToken = std::array<char, 10>;
inline constexpr RelayToken kClientReady = {"QMC:Ready"};
inline constexpr RelayToken kClientReadyForTunnel = {"CST:Ready"};
inline constexpr RelayToken kHostReady = {"QMS:Ready"};
inline constexpr RelayToken kClientAcknowledged = {"QMC:Ackdy"};
inline constexpr RelayToken kHostTunnelReady = {"SSD:Ready"};
inline constexpr RelayToken kClientTunnelReady = {"CSD:Ready"};
inline constexpr RelayToken kHeartBeat = {"HeartBeat"};

/// How long a link waits for its peer.
struct RelayLimits {
  std::chrono::milliseconds tcp_connect{7000};              // for each address
  std::chrono::milliseconds exchange{TlvLink::kSendLimit};  // each handshake, read and write
  std::chrono::milliseconds tunnel{3000};                   // for the whole inner tunnel
};

/// One connection to a relay, over TLS or, when the relay information names a URL, a WebSocket.
///
/// Its user calls Connect, then Setup (or CreateRelayStream and an exchange of tokens of its
/// own), then Start, on one thread. From then on a thread "SOCK" receives: raw bytes go to
/// SignalRaw, frames to SignalTlv or, without slots, to the queues that recv_tlv reads.
///
/// Any thread may send and close. The receiving thread belongs to nobody and ends after the
/// close, so the last reference may be dropped anywhere, also inside a slot; slots must not rely
/// on their receiver being there.
class RelayConnection : public TlvLink, public std::enable_shared_from_this<RelayConnection> {
 public:
  explicit RelayConnection(const RelayInfo& info, const RelayLimits& limits = {});
  ~RelayConnection() override;

  /// Once, on the thread that ends the connection.
  boost::signals2::signal<void()> SignalDisconnected;
  /// A slot that returns true ends the receiving.
  boost::signals2::signal<bool(const void*, size_t)> SignalRaw;
  boost::signals2::signal<bool(TLV_TAG, const void*, size_t)> SignalTlv;
  /// During Setup, once the relay knows this host; on TLS a slot may refuse to go on.
  boost::signals2::signal<bool()> SignalSetupDone;
  boost::signals2::signal<void(const std::string&, uint16_t)> SignalQuicServer;

  bool Connect();
  /// The whole set-up of a viewer's channel, until frames can travel.
  bool Setup();
  /// Makes this host known to the relay. `zones`, when given, receives the relay's zones.
  bool CreateRelayStream(RelayZones* zones);
  /// Answers the viewer's tokens until it has acknowledged.
  bool Handshake();
  /// Builds the end-to-end TLS session in which this host is the viewer's server.
  bool SSL_tunnel();
  void Start(bool tlv_mode);
  /// Raw bytes, before frames travel.
  ssize_t Send(const void* data, size_t size);
  /// Connects to a WebSocket, pings it and closes: true when it answered within the limit.
  bool Ping(std::chrono::milliseconds limit);

  bool IsConnected() const override;
  void Close() override;
  ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) override;
  /// Writes many frames at once.
  ssize_t SendInFrames(TLV_TAG tag, const void* data, size_t size, size_t frame) override;
  ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) override;
  ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size) override;
  ssize_t tlv_size(TLV_TAG tag) override;
  void Admit(size_t room) override { tlv_buffers_.Admit(room); }

  const char* transport_name() const { return web_socket() ? "WSS" : "TLS"; }
  bool web_socket() const { return !relay_info_.enforce_qms_relay_url_.empty(); }
  /// Whether the viewer wants the inner tunnel.
  bool tunnel() const { return tunnel_; }
  void set_tunnel(bool wanted) { tunnel_ = wanted; }

 private:
  bool ConnectTls(const std::string& host, uint16_t port);
  bool ConnectWebSocket();
  bool SetupProxy(int fd, const struct ProxyInfo& proxy, const std::string& host, uint16_t port);
  /// False when the connection was closed meanwhile.
  bool SetStream(std::shared_ptr<ByteStream> stream);
  std::shared_ptr<ByteStream> stream() const;
  int id() const;

  std::string SetupRequest() const;
  bool ReadSetupAnswer(std::string& body);
  void ApplySetupAnswer(const std::string& body, RelayZones* zones);
  bool BuildTunnel();

  static void ReceiveLoop(std::weak_ptr<RelayConnection> connection,
                          std::shared_ptr<ByteStream> stream);
  bool on_recv(std::span<const std::byte> bytes);
  ssize_t read_tlv(TLV_TAG tag, void* buffer, size_t size, bool peek, int timeout);

  RelayInfo relay_info_;
  const RelayLimits limits_;
  std::atomic<bool> tunnel_ = false;
  std::atomic<bool> tlv_mode_ = false;
  std::atomic<bool> started_ = false;
  std::atomic<bool> closed_ = false;

  mutable std::mutex stream_mutex_;  // guards stream_
  std::shared_ptr<ByteStream> stream_;

  void AddFrame(TLV_TAG tag, const std::byte* data, size_t size);
  bool WriteFrames(ByteStream& stream);

  std::mutex frame_mutex_;         // guards frames_, held while they are written
  std::vector<std::byte> frames_;  // headers and payloads that are being sent
  FrameCutter cutter_{true};       // the receiving thread's
  TlvBuffers tlv_buffers_;
};
