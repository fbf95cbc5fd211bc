#pragma once

#include <netinet/in.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <span>
#include <thread>

#include "base/unique_fd.h"

/// A UDP socket with a thread that hands over what arrives. For the stand-ins of the relay
/// and the viewer, which speak the tunnel's datagrams with code of their own.
class UdpPort {
 public:
  using Bytes = std::span<const std::byte>;
  using Handler = std::function<void(const sockaddr_in& from, Bytes datagram)>;

  explicit UdpPort(uint16_t port = 0);
  ~UdpPort() { Stop(); }

  void Start(Handler handler);
  void Stop();
  void Send(const sockaddr_in& to, std::initializer_list<Bytes> parts);
  uint16_t port() const { return port_; }

 private:
  UniqueFd socket_;
  uint16_t port_ = 0;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

sockaddr_in Address(const char* ip, uint16_t port);
bool operator==(const sockaddr_in& a, const sockaddr_in& b);
