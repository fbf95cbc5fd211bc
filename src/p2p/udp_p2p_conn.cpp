#include "p2p/udp_p2p_conn.h"

#include <boost/asio/post.hpp>

#include "base/identity.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/timer.h"

namespace {

constexpr char kTag[] = "UdpP2PConn";
// The relay may still want to tell something after the viewer has come.
constexpr std::chrono::seconds kCmdReleaseDelay{3};

std::span<const std::byte> Bytes(const std::string& text) {
  return std::as_bytes(std::span(text.c_str(), text.size() + 1));
}

}  // namespace

/// One stream of the data connection. Reads come from the queues that all streams fill.
class UdpP2PConn::DataLink : public TlvLink {
 public:
  DataLink(std::shared_ptr<UdpP2PConn> tunnel, Quic::Handle stream)
      : tunnel_(std::move(tunnel)), stream_(std::move(stream)) {}

  bool IsConnected() const override { return tunnel_->HasDataStream(); }
  void Close() override { tunnel_->Close(); }
  ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) override {
    return tunnel_->SendTlvData(tag, stream_.get(), data, size);
  }
  ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) override {
    return tunnel_->read_tlv(tag, buffer, size, false, timeout);
  }
  ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size) override {
    return tunnel_->read_tlv(tag, buffer, size, true, 0);
  }
  ssize_t tlv_size(TLV_TAG tag) override {
    return IsConnected() ? static_cast<ssize_t>(tunnel_->buffers_.Size(tag)) : -1;
  }
  void Admit(size_t room) override { tunnel_->buffers_.Admit(room); }

 private:
  const std::shared_ptr<UdpP2PConn> tunnel_;
  const Quic::Handle stream_;
};

UdpP2PConn::UdpP2PConn(std::shared_ptr<BoostAsio> asio, Events events,
                       std::chrono::milliseconds idle_timeout)
    : asio_(std::move(asio)),
      reports_(asio_->context()),
      events_(std::move(events)),
      paths_([this] { ReportLost(); }),
      cmd_client_({.connected = [this] { quic_cmd_client_connected(); },
                   .disconnected = [this] { quic_cmd_client_disconnected(); },
                   .stream_started = [](Quic::Handle) {},
                   .data =
                       [this](ssl_st*, std::span<const std::byte> message) {
                         OnCmd({reinterpret_cast<const char*>(message.data()), message.size()});
                       }},
                  idle_timeout),
      data_server_(
          {.connected = [] {},
           .disconnected = [this] { quic_data_disconnected(); },
           .stream_started = [this](Quic::Handle stream) { quic_data_stream_started(stream); },
           .data = [this](ssl_st*, auto message) { OnDataRecv(message); },
           .has_room = [this](size_t held) { return buffers_.HasRoom(held); }},
          idle_timeout) {}

UdpP2PConn::~UdpP2PConn() { Close(); }

bool UdpP2PConn::Start(const std::string& key, const std::string& host, uint16_t port) {
  if (key.empty() || host.empty() || port == 0) {
    LogError(LOG_OBJ, "[{}] No {}", kTag, key.empty() ? "key" : "host info");
    return false;
  }
  key_ = key;
  if (!paths_.Open(host, port)) return false;
  if (cmd_client_.Connect(host, paths_.local_port())) {
    paths_.SetCmdClient(cmd_client_.local_port());
    if (cmd_client_.SslConnect()) {
      StartDataServer();
      return true;
    }
  }
  LogError(LOG_OBJ, "[{}] QUIC-CMD client failed to connect", kTag);
  Close();
  return false;
}

void UdpP2PConn::StartDataServer() {
  if (!data_server_.Start(paths_.local_port())) {
    LogError(LOG_OBJ, "[{}] Failed to init QUIC-DATA server", kTag);
    Close();
    return;
  }
  LogInfo(LOG_OBJ, "[{}] QUIC-DATA server started on port {}", kTag, data_server_.local_port());
  paths_.SetDataServer(data_server_.local_port());
}

void UdpP2PConn::Close() {
  {
    std::lock_guard lock(mutex_);
    if (closed_) return;
    closed_ = true;
  }
  buffers_.Cancel();
  data_server_.RequestStop();
  cmd_client_.RequestStop();
  paths_.Close();
}

ConnectionType UdpP2PConn::connection_type() const {
  if (IsCloudServerID245()) return ConnectionType::Relay;  // its back end knows no other
  return paths_.ready(PeerPaths::Path::Direct) ? ConnectionType::QuicDirect
                                               : ConnectionType::QuicRelayed;
}

// The relay's side.

void UdpP2PConn::quic_cmd_client_connected() {
  {
    auto stream = cmd_client_.OpenStream();
    std::lock_guard lock(mutex_);
    cmd_stream_ = std::move(stream);
  }
  LogInfo(LOG_OBJ, "[{}] Send cmd 'REG'", kTag);
  SendCommand(QuicCmd::BuildReg(key_));
}

void UdpP2PConn::quic_cmd_client_disconnected() {
  LogInfo(LOG_OBJ, "[{}] Released QUIC-CMD client", kTag);
  paths_.SetCmdClient(0);
  std::lock_guard lock(mutex_);
  cmd_stream_.reset();
}

bool UdpP2PConn::SendCommand(const std::string& text) {
  Quic::Handle stream;
  {
    std::lock_guard lock(mutex_);
    stream = cmd_stream_;
  }
  return stream && cmd_client_.SendStream(stream.get(), {Bytes(text)});
}

void UdpP2PConn::OnCmd(std::string_view text) {
  auto message = QuicCmd::Parse(text);
  if (!message) {
    cmd_client_.RequestStop();
    return;
  }
  if (message->command == QuicCmd::REG_R) {
    LogInfo(LOG_OBJ, "[{}] Recv cmd 'REG_R', result = {}", kTag, message->result);
    return;
  }
  LogInfo(LOG_OBJ, "[{}] Recv cmd 'BIND'", kTag);
  PeerAddresses own;
  const bool accepted = Bind(std::move(message->peer), &own);
  const std::string answer = QuicCmd::BuildBindResult(accepted ? &own : nullptr);
  LogInfo(LOG_OBJ, "[{}] Send cmd 'BIND_R'", kTag);
  if (!SendCommand(answer)) cmd_client_.RequestStop();
}

/// Accepts one viewer at a time. `own` receives what the viewer is told.
bool UdpP2PConn::Bind(PeerAddresses peer, PeerAddresses* own) {
  {
    // Marked before the paths open: the viewer may be quick.
    std::lock_guard lock(mutex_);
    if (bound_ || data_stream_ || closed_) {
      LogError(LOG_OBJ, "[{}] Another peer connected or connecting", kTag);
      return false;
    }
    bound_ = true;
  }
  Registry& registry = Registry::Instance();
  peer.turn = peer.turn && registry.ReadBool("QUIC_TURN", false);
  peer.stun = peer.stun && registry.ReadBool("QUIC_STUN", true);
  peer.direct = peer.direct && registry.ReadBool("QUIC_DIRECT", true);
  LogInfo(LOG_OBJ, "[{}] TURN: {}, STUN: {}, DIRECT: {}", kTag, peer.turn, peer.stun, peer.direct);

  own->turn = peer.turn;
  own->stun = peer.stun;
  own->direct = peer.direct;
  for (const NetDev& device : get_net_devs()) {
    boost::system::error_code error;
    const auto address = boost::asio::ip::make_address_v4(device.ipv4, error);
    if (!error) own->direct_addresses.emplace_back(address, paths_.local_port());
  }
  paths_.Bind(std::move(peer));
  return true;
}

void UdpP2PConn::SendUnbind() {
  LogInfo(LOG_OBJ, "[{}] Send cmd 'UNBIND'", kTag);
  SendCommand(QuicCmd::BuildUnbind());
}

// The viewer's side.

void UdpP2PConn::quic_data_stream_started(Quic::Handle stream) {
  {
    std::lock_guard lock(mutex_);
    if (data_stream_ || closed_) return;
    data_stream_ = std::move(stream);
    if (!std::exchange(bound_, false)) return;
  }
  LogInfo(LOG_OBJ, "[{}] Data stream ready", kTag);
  boost::asio::post(reports_, [weak = weak_from_this()] {
    if (auto self = weak.lock()) self->events_.data_ready();
  });
  RunLater(*asio_, kCmdReleaseDelay, [weak = weak_from_this()] {
    if (auto self = weak.lock()) self->cmd_client_.RequestStop();
  });
}

void UdpP2PConn::quic_data_disconnected() {
  LogInfo(LOG_OBJ, "[{}] Released QUIC-DATA server", kTag);
  {
    std::lock_guard lock(mutex_);
    data_stream_.reset();
    bound_ = false;
  }
  buffers_.Cancel();
  paths_.Release();
  ReportLost();
  SendUnbind();
}

/// Once, and not for an end that the owner asked for: the channel may go on over the relay.
void UdpP2PConn::ReportLost() {
  {
    std::lock_guard lock(mutex_);
    if (closed_ || std::exchange(lost_, true)) return;
  }
  boost::asio::post(reports_, [weak = weak_from_this()] {
    if (auto self = weak.lock()) self->events_.data_lost();
  });
}

void UdpP2PConn::OnDataRecv(std::span<const std::byte> message) {
  cutter_.Cut(message, [this](TLV_TAG tag, const std::byte* payload, size_t size) {
    buffers_.Write(tag, payload, size);
    return false;
  });
}

bool UdpP2PConn::HasDataStream() const {
  std::lock_guard lock(mutex_);
  return data_stream_ && !closed_;
}

std::shared_ptr<TlvLink> UdpP2PConn::OpenDataLink() {
  if (!HasDataStream()) return nullptr;
  Quic::Handle stream = data_server_.OpenStream();
  if (!stream) {
    LogError(LOG_OBJ, "[{}] Failed opening QUIC data stream, use internal", kTag);
    std::lock_guard lock(mutex_);
    stream = data_stream_;
  }
  if (!stream) return nullptr;
  return std::make_shared<DataLink>(shared_from_this(), std::move(stream));
}

ssize_t UdpP2PConn::SendTlvData(TLV_TAG tag, ssl_st* stream, const void* data, size_t size) {
  if (!data || size == 0 || size > kTlvMaxPayload || size + kTlvHeaderSize > paths_.max_frame()) {
    LogError(LOG_OBJ, "[{}] SendTlvData(): Data size {} exceeds limit", kTag, size);
    return -1;
  }
  if (!HasDataStream()) return -1;
  const uint8_t header[kTlvHeaderSize] = {tag, 0, static_cast<uint8_t>(size),
                                          static_cast<uint8_t>(size >> 8)};
  const std::span payload(static_cast<const std::byte*>(data), size);
  if (!data_server_.SendStream(stream, {std::as_bytes(std::span(header)), payload})) return -1;
  return static_cast<ssize_t>(size);
}

ssize_t UdpP2PConn::read_tlv(TLV_TAG tag, void* buffer, size_t size, bool peek, int timeout) {
  if (!buffer || size == 0 || !HasDataStream()) return -1;
  return static_cast<ssize_t>(buffers_.Read(tag, buffer, size, true, peek, timeout));
}
