#include "p2p/peer_paths.h"

#include <fcntl.h>

#include <algorithm>
#include <boost/asio/post.hpp>

#include "base/logger.h"
#include "base/text.h"

namespace {

namespace asio = boost::asio;
using asio::ip::udp;

constexpr auto kPunchPeriod = std::chrono::milliseconds(500);
constexpr auto kPunchLimit = std::chrono::seconds(10);
constexpr auto kCloseDelay = std::chrono::milliseconds(500);
constexpr char kTag[] = "UdpP2PConn";

udp::endpoint Loopback(uint16_t port) { return {asio::ip::address_v4::loopback(), port}; }

/// Addresses that mean another machine when read on another machine.
bool IsLocalOnly(const asio::ip::address& address) {
  if (address.is_loopback() || address.is_unspecified()) return true;
  return address.is_v6() && (address.to_v6().is_link_local() || address.to_v6().is_site_local());
}

std::string Text(const udp::endpoint& endpoint) {
  return fmt::format("{}:{}", endpoint.address().to_string(), endpoint.port());
}

}  // namespace

PeerPaths::PeerPaths(std::function<void()> no_path)
    : no_path_(std::move(no_path)),
      pool_("BOOST_ASIO", 1),
      socket_(pool_.context()),
      punch_timer_(pool_),
      close_timer_(pool_) {}

PeerPaths::~PeerPaths() {
  asio::post(pool_.context(), [this] { CloseSocket(); });
  pool_.ForceStop(5);
  pool_.Join();
}

bool PeerPaths::Open(const std::string& relay_host, uint16_t relay_port) {
  boost::system::error_code error;
  const auto failed = [&](const char* what) {
    if (error) LogError(LOG_OBJ, "[{}] {}: {}", kTag, what, error.message());
    return error.failed();
  };

  udp::resolver resolver(pool_.context());
  const auto found = resolver.resolve(udp::v4(), relay_host, std::to_string(relay_port),
                                      udp::resolver::numeric_service, error);
  if (failed("Failed to resolve the relay's QUIC server")) return false;
  relay_ = found.begin()->endpoint();

  socket_.open(udp::v4(), error);
  if (failed("Failed to open IPv4 UDP socket")) return false;
  fcntl(socket_.native_handle(), F_SETFD, FD_CLOEXEC);
  socket_.bind({udp::v4(), 0}, error);
  if (failed("Failed to bind")) return false;

  udp::socket::receive_buffer_size receive_size;
  socket_.get_option(receive_size, error);
  if (failed("Failed to get recv buffer size")) return false;
  max_frame_ = static_cast<size_t>(receive_size.value());
  local_port_ = socket_.local_endpoint(error).port();
  LogInfo(LOG_OBJ, "[{}] UDP local port = {}, remote endpoint = {} / {}", kTag, local_port(),
          relay_host, Text(relay_));
  asio::post(pool_.context(), [this] { Receive(); });
  return true;
}

void PeerPaths::SetCmdClient(uint16_t port) {
  asio::post(pool_.context(), [this, port] { cmd_client_ = Loopback(port); });
}

void PeerPaths::SetDataServer(uint16_t port) {
  asio::post(pool_.context(), [this, port] { data_server_ = Loopback(port); });
}

void PeerPaths::Bind(PeerAddresses peer) {
  asio::post(pool_.context(), [this, peer = std::move(peer)]() mutable {
    if (!socket_.is_open()) return;
    peer_ = std::move(peer);
    if (peer_.turn) SetReady(Path::Turn);
    if (!peer_.stun && !peer_.direct) return;
    punch_end_ = std::chrono::steady_clock::now() + kPunchLimit;
    HolePunchTimer();
  });
}

void PeerPaths::Release() {
  asio::post(pool_.context(), [this] {
    StopPunching();
    peer_ = {};
    direct_peer_ = {};
    data_server_ = {};
    for (auto& ready : ready_) ready = false;
  });
}

void PeerPaths::Close() {
  asio::post(pool_.context(), [this] {
    StopPunching();
    close_timer_.Arm(kCloseDelay, [this] { CloseSocket(); });
  });
}

void PeerPaths::CloseSocket() {
  StopPunching();
  close_timer_.Cancel();
  boost::system::error_code error;
  if (!socket_.is_open()) return;
  while (ForwardBatch()) {
  }
  socket_.close(error);
}

void PeerPaths::Receive() {
  if (!socket_.is_open()) return;
  socket_.async_wait(udp::socket::wait_read, [this](auto error) { udp_recv_cb(error); });
}

void PeerPaths::udp_recv_cb(const boost::system::error_code& error) {
  if (error) {
    LogInfo(LOG_OBJ, "[{}] udp_recv_cb() ended: {}", kTag, error.message());
    return;
  }
  ForwardBatch();
  Receive();
}

bool PeerPaths::ForwardBatch() {
  const int count = batch_.Receive(socket_.native_handle());
  if (count < 0) LogError(LOG_OBJ, "[{}] Failed to receive: {}", kTag, ErrnoToString(errno));
  for (int i = 0; i < count; ++i) {
    sender_ = batch_.sender(static_cast<size_t>(i));
    Forward(batch_.datagram(static_cast<size_t>(i)));
  }
  LogFailure(batch_.Flush(socket_.native_handle()));
  return count > 0;
}

/// Who sent it says what it is.
void PeerPaths::Forward(Datagram datagram) {
  if (sender_ == cmd_client_)
    Send(UdpPacket::Cmd, datagram, relay_);
  else if (sender_ == relay_)
    FromRelay(datagram);
  else if (sender_ == data_server_)
    FromDataServer(datagram);
  else
    FromPeer(datagram);
}

void PeerPaths::FromRelay(Datagram datagram) {
  UdpPacket packet;
  if (!packet.Parse(datagram)) {
    LogError(LOG_OBJ, "[{}] Invalid data from relay, len {}", kTag, datagram.size());
    return;
  }
  if (packet.type() == UdpPacket::Cmd)
    Send(packet.payload(), cmd_client_);
  else if (packet.type() == UdpPacket::Data)
    Send(packet.payload(), data_server_);
  else
    LogError(LOG_OBJ, "[{}] Recv unknown packet type {} from udp server", kTag, packet.type());
}

void PeerPaths::FromDataServer(Datagram datagram) {
  if (ready(Path::Direct))
    Send(UdpPacket::Data, datagram, direct_peer_);
  else if (ready(Path::Stun))
    Send(UdpPacket::Data, datagram, peer_.stun_address);
  else if (ready(Path::Turn))
    Send(UdpPacket::Data, datagram, relay_);
  else
    LogError(LOG_OBJ, "[{}] No available peer UDP tunnel, still hole punching?", kTag);
}

void PeerPaths::FromPeer(Datagram datagram) {
  UdpPacket packet;
  if (!packet.Parse(datagram)) {
    LogError(LOG_OBJ, "[{}] Invalid data from peer {}, {} bytes", kTag, Text(sender_),
             datagram.size());
    return;
  }
  const auto& candidates = peer_.direct_addresses;
  const bool is_candidate =
      std::find(candidates.begin(), candidates.end(), sender_) != candidates.end();
  if (!is_candidate && sender_ != peer_.stun_address) {
    LogError(LOG_OBJ, "[{}] Drop {} bytes from unknown peer {}", kTag, datagram.size(),
             Text(sender_));
    return;
  }
  if (packet.type() == UdpPacket::HolePunch)
    OnHolePunch(packet, is_candidate);
  else if (packet.type() == UdpPacket::Data)
    Send(packet.payload(), data_server_);
  else
    LogError(LOG_OBJ, "[{}] Recv unknown packet type {}", kTag, packet.type());
}

void PeerPaths::OnHolePunch(const UdpPacket& packet, bool is_candidate) {
  LogInfo(LOG_OBJ, "[{}] Recv hole punch from {}, subtype {}", kTag, Text(sender_),
          packet.subtype());
  if (packet.subtype() == UdpPacket::Request) {
    SendNow(UdpPacket(UdpPacket::Response), sender_, "'hole punch' to peer");
  } else if (packet.subtype() == UdpPacket::Response) {
    StopPunching();
    // The address is set before the path counts as ready. It stays with the first to answer.
    if (is_candidate && !ready(Path::Direct)) direct_peer_ = sender_;
    SetReady(is_candidate ? Path::Direct : Path::Stun);
  }
}

void PeerPaths::HolePunchTimer() {
  if (std::chrono::steady_clock::now() > punch_end_) {
    LogError(LOG_OBJ, "[{}] Stop hole punching, timeout", kTag);
    if (!AnyReady()) no_path_();
    return;
  }
  const UdpPacket request(UdpPacket::Request);
  if (peer_.direct)
    for (const Endpoint& candidate : peer_.direct_addresses)
      if (!IsLocalOnly(candidate.address()))
        SendNow(request, candidate, "[DIRECT] hole punch to peer");
  if (peer_.stun) SendNow(request, peer_.stun_address, "[STUN] hole punch to peer");

  punch_timer_.Arm(kPunchPeriod, [this] { HolePunchTimer(); });
}

void PeerPaths::StopPunching() { punch_timer_.Cancel(); }

void PeerPaths::Send(Datagram payload, const Endpoint& to) {
  LogFailure(batch_.Send(socket_.native_handle(), {}, payload, to));
}

void PeerPaths::Send(UdpPacket::Type type, Datagram payload, const Endpoint& to) {
  LogFailure(batch_.Send(socket_.native_handle(), UdpPacket::Header(type), payload, to));
}

void PeerPaths::LogFailure(int error) {
  if (error) LogError(LOG_OBJ, "[{}] Failed to send: {}", kTag, ErrnoToString(error));
}

void PeerPaths::SendNow(const UdpPacket& packet, const Endpoint& to, const char* what) {
  boost::system::error_code error;
  socket_.send_to(packet.Buffers(), to, 0, error);
  if (error)
    LogError(LOG_OBJ, "[{}] Failed to send {} {}, {}", kTag, what, Text(to), error.message());
}

void PeerPaths::SetReady(Path path) {
  if (ready_[static_cast<size_t>(path)].exchange(true)) return;
  constexpr const char* kNames[kPathCount] = {"TURN", "STUN", "DIRECT"};
  LogInfo(LOG_OBJ, "[{}] [{}] Ready", kTag, kNames[static_cast<size_t>(path)]);
}

bool PeerPaths::AnyReady() const {
  return std::any_of(ready_.begin(), ready_.end(), [](const auto& ready) { return ready.load(); });
}
