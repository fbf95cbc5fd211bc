#pragma once

#include <sys/socket.h>
#include <sys/uio.h>

#include <array>
#include <boost/asio/ip/udp.hpp>
#include <cstddef>
#include <memory>
#include <span>
#include <vector>

/// Moves datagrams through a UDP socket with one system call for many. One thread uses it.
class DatagramBatch {
 public:
  using Endpoint = boost::asio::ip::udp::endpoint;
  static constexpr size_t kSize = 64;  // the kernel takes no more at once

  DatagramBatch();

  /// Takes up to kSize datagrams that the socket has, without waiting. They stay until the next
  /// call. -1, with errno, on failure.
  int Receive(int socket);
  std::span<const std::byte> datagram(size_t index) const;
  const Endpoint& sender(size_t index) const { return senders_[index]; }

  /// Queues a datagram, whose bytes must stay until Flush. Those that go to one place and have
  /// one size travel together. 0, or the errno of an earlier one.
  int Send(int socket, std::span<const std::byte> header, std::span<const std::byte> payload,
           const Endpoint& to);
  int Flush(int socket);

 private:
  int SendMessage(int socket, std::span<iovec> parts, size_t segment);

  const std::unique_ptr<std::byte[]> memory_;
  std::array<iovec, kSize> places_;
  std::array<Endpoint, kSize> senders_;
  std::array<mmsghdr, kSize> messages_{};

  Endpoint to_;
  std::vector<iovec> parts_;    // of all queued datagrams
  std::vector<size_t> begins_;  // of each datagram in parts_
  size_t segment_ = 0;          // size of all but the last, which may be smaller
  size_t last_ = 0;
  bool together_ = true;  // until the system refuses it
};
