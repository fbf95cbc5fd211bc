#include "p2p/datagram_batch.h"

#include <netinet/udp.h>
#include <poll.h>

#include <cerrno>
#include <cstring>

namespace {
constexpr size_t kMaxDatagram = 65536;
constexpr size_t kMaxTogether = 65000;  // bytes of one call
}  // namespace

// The memory stays unused, and costs nothing, beyond the real size of the datagrams.
DatagramBatch::DatagramBatch()
    : memory_(std::make_unique_for_overwrite<std::byte[]>(kSize * kMaxDatagram)) {
  for (size_t i = 0; i < kSize; ++i) {
    places_[i] = {&memory_[i * kMaxDatagram], kMaxDatagram};
    messages_[i].msg_hdr.msg_iov = &places_[i];
    messages_[i].msg_hdr.msg_iovlen = 1;
    messages_[i].msg_hdr.msg_name = senders_[i].data();
  }
}

int DatagramBatch::Receive(int socket) {
  for (size_t i = 0; i < kSize; ++i)
    messages_[i].msg_hdr.msg_namelen = static_cast<socklen_t>(senders_[i].capacity());
  const int count = recvmmsg(socket, messages_.data(), kSize, MSG_DONTWAIT, nullptr);
  if (count < 0 && (errno == EAGAIN || errno == EINTR)) return 0;
  for (int i = 0; i < count; ++i)
    senders_[static_cast<size_t>(i)].resize(messages_[static_cast<size_t>(i)].msg_hdr.msg_namelen);
  return count;
}

std::span<const std::byte> DatagramBatch::datagram(size_t index) const {
  return {&memory_[index * kMaxDatagram], messages_[index].msg_len};
}

int DatagramBatch::Send(int socket, std::span<const std::byte> header,
                        std::span<const std::byte> payload, const Endpoint& to) {
  const size_t size = header.size() + payload.size();
  int error = 0;
  const bool fits = !begins_.empty() && to == to_ && size <= segment_ && last_ == segment_ &&
                    begins_.size() < kSize && (begins_.size() + 1) * segment_ <= kMaxTogether;
  if (!fits) {
    error = Flush(socket);
    to_ = to;
    segment_ = size;
  }
  last_ = size;
  begins_.push_back(parts_.size());
  for (const auto part : {header, payload})
    parts_.push_back({const_cast<std::byte*>(part.data()), part.size()});
  return error;
}

int DatagramBatch::Flush(int socket) {
  int error = 0;
  if (together_ && begins_.size() > 1) error = SendMessage(socket, parts_, segment_);
  // One alone; or the path takes no segments of that size, or the system cannot cut them.
  if (error != 0 || !together_ || begins_.size() == 1) {
    begins_.push_back(parts_.size());
    for (size_t i = 0; i + 1 < begins_.size(); ++i) {
      const std::span parts(&parts_[begins_[i]], begins_[i + 1] - begins_[i]);
      const int alone = SendMessage(socket, parts, 0);
      if (error != 0 && alone == 0) together_ = false;
      error = alone;
    }
  }
  parts_.clear();
  begins_.clear();
  return error;
}

/// `segment`: cuts the bytes into datagrams of that size; 0: they are one.
int DatagramBatch::SendMessage(int socket, std::span<iovec> parts, size_t segment) {
  msghdr message{};
  message.msg_name = to_.data();
  message.msg_namelen = static_cast<socklen_t>(to_.size());
  message.msg_iov = parts.data();
  message.msg_iovlen = parts.size();
  alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(uint16_t))> control{};
  if (segment > 0) {
    message.msg_control = control.data();
    message.msg_controllen = control.size();
    cmsghdr* option = CMSG_FIRSTHDR(&message);
    option->cmsg_level = SOL_UDP;
    option->cmsg_type = UDP_SEGMENT;
    option->cmsg_len = CMSG_LEN(sizeof(uint16_t));
    const auto size = static_cast<uint16_t>(segment);
    std::memcpy(CMSG_DATA(option), &size, sizeof size);
  }
  while (sendmsg(socket, &message, 0) < 0) {
    if (errno == EINTR) continue;
    if (errno != EAGAIN) return errno;
    pollfd writable{.fd = socket, .events = POLLOUT, .revents = 0};
    poll(&writable, 1, -1);
  }
  return 0;
}
