#pragma once

#include <array>
#include <atomic>
#include <boost/asio/ip/udp.hpp>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/boost_asio.h"
#include "base/timer.h"
#include "p2p/datagram_batch.h"
#include "p2p/udp_packet.h"

/// How the relay says that the peer can be reached.
struct PeerAddresses {
  using Endpoint = boost::asio::ip::udp::endpoint;
  bool turn = false;  // through the relay
  bool stun = false;  // at its public address
  bool direct = false;
  Endpoint stun_address;
  std::vector<Endpoint> direct_addresses;  // its own addresses
};

/// The tunnel's one UDP socket: a switch between this host's two QUIC endpoints, which send
/// plain QUIC packets to it over loopback, and the relay and the peer, whose datagrams have a
/// header (see UdpPacket).
///
///   QUIC-CMD client   <-> relay
///   QUIC-DATA server  <-> peer: at its own address, else at its public one, else by the relay
///
/// To both endpoints the outside looks like this socket, so they don't notice when the path
/// changes. A path to the peer opens when the peer answers a hole punch sent there.
///
/// The socket, the timers and all addresses belong to the one thread of the own pool; the
/// public operations may be called from any thread and return at once, save Open.
class PeerPaths {
 public:
  using Endpoint = PeerAddresses::Endpoint;
  enum class Path { Turn, Stun, Direct };
  static constexpr size_t kPathCount = 3;

  /// `no_path` is called on the own thread when punching ran out of time with no path ready.
  explicit PeerPaths(std::function<void()> no_path);
  /// Passes on what the socket has already received, then closes it.
  ~PeerPaths();

  /// Binds the socket and starts to pass datagrams on. Resolves the relay's name: may block.
  bool Open(const std::string& relay_host, uint16_t relay_port);
  uint16_t local_port() const { return local_port_; }
  /// The greatest frame that the socket's buffers are made for.
  size_t max_frame() const { return max_frame_; }

  /// Loopback ports of the QUIC endpoints; 0 while there is none.
  void SetCmdClient(uint16_t port);
  void SetDataServer(uint16_t port);

  /// Opens the paths that `peer` allows.
  void Bind(PeerAddresses peer);
  /// Forgets the peer.
  void Release();
  /// Closes the socket after a moment in which the QUIC endpoints can say good-bye.
  void Close();

  bool ready(Path path) const { return ready_[static_cast<size_t>(path)]; }

 private:
  using Datagram = std::span<const std::byte>;

  void Receive();
  void udp_recv_cb(const boost::system::error_code& error);
  /// Passes on what has arrived, at most a batch; false when there was nothing.
  bool ForwardBatch();
  void Forward(Datagram datagram);
  void FromRelay(Datagram datagram);
  void FromDataServer(Datagram datagram);
  void FromPeer(Datagram datagram);
  void OnHolePunch(const UdpPacket& packet, bool is_candidate);
  void HolePunchTimer();
  void StopPunching();
  void CloseSocket();
  /// Sends at the end of the batch; the payload must be a part of it.
  void Send(Datagram payload, const Endpoint& to);
  void Send(UdpPacket::Type type, Datagram payload, const Endpoint& to);
  void SendNow(const UdpPacket& packet, const Endpoint& to, const char* what);
  void LogFailure(int error);
  void SetReady(Path path);
  bool AnyReady() const;

  const std::function<void()> no_path_;
  BoostAsio pool_;
  boost::asio::ip::udp::socket socket_;
  Timer punch_timer_;
  Timer close_timer_;
  std::chrono::steady_clock::time_point punch_end_{};
  DatagramBatch batch_;
  Endpoint sender_;
  Endpoint relay_;
  Endpoint cmd_client_;
  Endpoint data_server_;
  PeerAddresses peer_;
  Endpoint direct_peer_;  // the address that answered first

  std::atomic<uint16_t> local_port_ = 0;
  std::atomic<size_t> max_frame_ = 0;
  std::array<std::atomic<bool>, kPathCount> ready_{};
};
