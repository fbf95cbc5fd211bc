#include "p2p/testing/quic_viewer.h"

#include <array>

QuicViewer::QuicViewer(OnFrame on_frame, uint16_t port, std::chrono::milliseconds idle_timeout)
    : socket_(port),
      client_({.connected = [] {},
               .disconnected =
                   [this] {
                     std::lock_guard lock(mutex_);
                     disconnected_ = true;
                     changed_.notify_all();
                   },
               .stream_started = [](Quic::Handle) {},
               .data = [on_frame = std::move(on_frame)](ssl_st*, auto frame) { on_frame(frame); }},
              idle_timeout) {
  if (!client_.Connect("host", socket_.port(), true))
    throw std::runtime_error("cannot prepare the QUIC client");
  socket_.Start([this](const sockaddr_in& from, auto datagram) { OnDatagram(from, datagram); });
}

QuicViewer::~QuicViewer() {
  client_.RequestStop();
  WaitDisconnected(std::chrono::milliseconds(stream_ ? 1000 : 0));  // lets the good-bye out
  socket_.Stop();
}

void QuicViewer::OnDatagram(const sockaddr_in& from, UdpPort::Bytes datagram) {
  if (!reachable_ || (lose_every_ > 0 && ++datagrams_ % lose_every_ == 0)) return;
  const sockaddr_in client = Address("127.0.0.1", client_.local_port());
  std::lock_guard lock(mutex_);
  if (from == client) {
    socket_.Send(host_, {std::array<std::byte, 8>{std::byte{2}}, datagram});
  } else if (datagram.size() >= 8 && datagram[0] == std::byte{2}) {
    socket_.Send(client, {datagram.subspan(8)});
  } else if (datagram.size() == 8 && datagram[0] == std::byte{3} && datagram[1] == std::byte{0}) {
    socket_.Send(from, {std::array<std::byte, 8>{std::byte{3}, std::byte{1}}});
    if (host_.sin_port == 0) host_ = from;
    changed_.notify_all();
  }
}

bool QuicViewer::Connect(const sockaddr_in* turn, std::chrono::milliseconds limit) {
  {
    std::unique_lock lock(mutex_);
    if (turn) host_ = *turn;
    if (!changed_.wait_for(lock, limit, [this] { return host_.sin_port != 0; })) return false;
  }
  if (!client_.SslConnect()) return false;
  stream_ = client_.OpenStream();
  return stream_ != nullptr;
}

bool QuicViewer::Send(std::span<const std::byte> frame) {
  return client_.SendStream(stream_.get(), {frame});
}

bool QuicViewer::WaitDisconnected(std::chrono::milliseconds limit) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, limit, [this] { return disconnected_; });
}
