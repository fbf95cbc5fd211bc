#include "p2p/testing/udp_port.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <stdexcept>
#include <vector>

UdpPort::UdpPort(uint16_t port) : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in local = Address("0.0.0.0", port);
  socklen_t size = sizeof local;
  if (bind(socket_.get(), reinterpret_cast<sockaddr*>(&local), size) < 0 ||
      getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&local), &size) < 0)
    throw std::runtime_error("cannot bind the UDP port");
  port_ = ntohs(local.sin_port);
}

void UdpPort::Start(Handler handler) {
  thread_ = std::thread([this, handler = std::move(handler)] {
    std::vector<std::byte> buffer(65536);
    while (!stop_) {
      pollfd fd = {socket_.get(), POLLIN, 0};
      if (poll(&fd, 1, 50) <= 0) continue;
      sockaddr_in from{};
      socklen_t size = sizeof from;
      const ssize_t count = recvfrom(socket_.get(), buffer.data(), buffer.size(), 0,
                                     reinterpret_cast<sockaddr*>(&from), &size);
      if (count >= 0) handler(from, {buffer.data(), static_cast<size_t>(count)});
    }
  });
}

void UdpPort::Stop() {
  stop_ = true;
  if (thread_.joinable()) thread_.join();
}

void UdpPort::Send(const sockaddr_in& to, std::initializer_list<Bytes> parts) {
  std::vector<iovec> pieces;
  for (Bytes part : parts) pieces.push_back({const_cast<std::byte*>(part.data()), part.size()});
  msghdr message{};
  message.msg_name = const_cast<sockaddr_in*>(&to);
  message.msg_namelen = sizeof to;
  message.msg_iov = pieces.data();
  message.msg_iovlen = pieces.size();
  sendmsg(socket_.get(), &message, 0);
}

sockaddr_in Address(const char* ip, uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  inet_pton(AF_INET, ip, &address.sin_addr);
  return address;
}

bool operator==(const sockaddr_in& a, const sockaddr_in& b) {
  return a.sin_port == b.sin_port && a.sin_addr.s_addr == b.sin_addr.s_addr;
}
