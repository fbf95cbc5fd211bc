#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "p2p/quic_client.h"
#include "p2p/testing/udp_port.h"

/// Stand-in of a viewer that comes through the tunnel. It answers the host's hole punches,
/// connects to where they came from and exchanges frames on one stream.
class QuicViewer {
 public:
  /// One message of the host, which is one frame with its header. Called on the viewer's
  /// connection thread.
  using OnFrame = std::function<void(std::span<const std::byte> frame)>;

  explicit QuicViewer(OnFrame on_frame, uint16_t port = 0,
                      std::chrono::milliseconds idle_timeout = std::chrono::seconds(60));
  ~QuicViewer();

  uint16_t port() const { return socket_.port(); }
  /// False: neither punches nor data go through, as when the viewer's network fails.
  void SetReachable(bool reachable) { reachable_ = reachable; }
  /// Loses every n-th datagram of either direction from now on.
  void LoseEvery(int n) { lose_every_ = n; }
  /// Connects to the first host that punches, or through the relay when `turn` is given.
  bool Connect(const sockaddr_in* turn = nullptr,
               std::chrono::milliseconds limit = std::chrono::seconds(10));
  /// Sends whole frames, as one message.
  bool Send(std::span<const std::byte> frame);
  void Disconnect() { client_.RequestStop(); }
  /// False when the host did not end the connection in time.
  bool WaitDisconnected(std::chrono::milliseconds limit = std::chrono::seconds(10));

 private:
  void OnDatagram(const sockaddr_in& from, UdpPort::Bytes datagram);

  std::mutex mutex_;  // guards host_ and disconnected_
  std::condition_variable changed_;
  sockaddr_in host_{};
  bool disconnected_ = false;
  std::atomic<bool> reachable_ = true;
  std::atomic<int> lose_every_ = 0;
  int datagrams_ = 0;  // socket's thread only
  UdpPort socket_;
  Quic::Client client_;
  Quic::Handle stream_;
};
