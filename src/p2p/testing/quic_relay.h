#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "p2p/quic_server.h"
#include "p2p/testing/udp_port.h"

/// Stand-in of the relay's QUIC server. Hosts register by themselves; the test says which
/// viewer is bound to them. Also relays the data of one viewer to the newest host (TURN).
class QuicRelay {
 public:
  /// `directory` holds "quic.cert" and "quic.key", which the hosts must trust.
  explicit QuicRelay(std::string directory, uint16_t port = 0);
  ~QuicRelay();

  uint16_t port() const { return socket_.port(); }
  /// The next command of any host: its REG, which was answered already, BIND_R or UNBIND.
  /// Empty when none came in time.
  std::string Receive(std::chrono::milliseconds limit = std::chrono::seconds(10));
  /// Sends one JSON text to the newest host.
  void Send(const std::string& json);

 private:
  struct Host {
    sockaddr_in address;
    std::unique_ptr<Quic::Server> server;
    ssl_st* stream = nullptr;
  };

  void OnDatagram(const sockaddr_in& from, UdpPort::Bytes datagram);
  Host& Accept(const sockaddr_in& from, bool initial);
  void OnCommand(Host& host, ssl_st* stream, std::string text);

  const std::string directory_;
  std::mutex mutex_;  // guards commands_ and the hosts' streams
  std::condition_variable arrived_;
  std::deque<std::string> commands_;
  std::deque<Host> hosts_;  // grows on the socket's thread only
  sockaddr_in viewer_{};    // socket's thread only
  UdpPort socket_;
};
