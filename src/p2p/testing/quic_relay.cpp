#include "p2p/testing/quic_relay.h"

#include <array>

namespace {

std::array<std::byte, 8> Header(int type) { return {static_cast<std::byte>(type)}; }

UdpPort::Bytes WithNul(const std::string& text) {
  return std::as_bytes(std::span(text.c_str(), text.size() + 1));
}

/// Whether a QUIC packet begins a connection. None comes once the host has sent a command.
bool IsInitial(UdpPort::Bytes packet) {
  return !packet.empty() && (packet[0] & std::byte{0xF0}) == std::byte{0xC0};
}

}  // namespace

QuicRelay::QuicRelay(std::string directory, uint16_t port)
    : directory_(std::move(directory)), socket_(port) {
  socket_.Start([this](const sockaddr_in& from, auto datagram) { OnDatagram(from, datagram); });
}

QuicRelay::~QuicRelay() { socket_.Stop(); }

void QuicRelay::OnDatagram(const sockaddr_in& from, UdpPort::Bytes datagram) {
  for (Host& host : hosts_) {
    if (from == Address("127.0.0.1", host.server->local_port())) {
      socket_.Send(host.address, {Header(1), datagram});
      return;
    }
  }
  if (datagram.size() < 8) return;
  const int type = static_cast<int>(datagram[0]);
  if (type == 1) {
    Host& host = Accept(from, IsInitial(datagram.subspan(8)));
    socket_.Send(Address("127.0.0.1", host.server->local_port()), {datagram.subspan(8)});
  } else if (type == 2 && !hosts_.empty()) {
    const bool from_host = from == hosts_.back().address;
    if (!from_host) viewer_ = from;
    socket_.Send(from_host ? viewer_ : hosts_.back().address, {datagram});
  }
}

QuicRelay::Host& QuicRelay::Accept(const sockaddr_in& from, bool initial) {
  std::lock_guard lock(mutex_);
  for (Host& host : hosts_) {
    if (host.address != from) continue;
    if (!initial || !host.stream) return host;
    host.address = {};  // its port is another host's now
  }
  Host& host = hosts_.emplace_back();
  host.address = from;
  Quic::Events events{.connected = [] {},
                      .disconnected = [] {},
                      .stream_started = [](Quic::Handle) {},
                      .data =
                          [this, &host](ssl_st* stream, std::span<const std::byte> message) {
                            OnCommand(host, stream, reinterpret_cast<const char*>(message.data()));
                          }};
  host.server =
      std::make_unique<Quic::Server>(std::move(events), std::chrono::seconds(60), directory_);
  if (!host.server->Start()) throw std::runtime_error("cannot start the QUIC server");
  return host;
}

void QuicRelay::OnCommand(Host& host, ssl_st* stream, std::string text) {
  if (text.starts_with("{\"cmd\":1,"))
    host.server->SendStream(stream, {WithNul("{\"cmd\":2,\"result\":1}")});
  std::lock_guard lock(mutex_);
  host.stream = stream;
  commands_.push_back(std::move(text));
  arrived_.notify_all();
}

std::string QuicRelay::Receive(std::chrono::milliseconds limit) {
  std::unique_lock lock(mutex_);
  if (!arrived_.wait_for(lock, limit, [this] { return !commands_.empty(); })) return "";
  std::string text = std::move(commands_.front());
  commands_.pop_front();
  return text;
}

void QuicRelay::Send(const std::string& json) {
  Host* host;
  {
    std::lock_guard lock(mutex_);
    host = &hosts_.back();
  }
  host->server->SendStream(host->stream, {WithNul(json)});
}
