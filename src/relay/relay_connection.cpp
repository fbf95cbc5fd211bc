#include "relay/relay_connection.h"

#include <boost/url/parse.hpp>
#include <boost/url/url_view.hpp>
#include <cstring>
#include <exception>
#include <thread>

#include "backend/proxy_settings.h"
#include "backend/proxy_tunnel.h"
#include "base/base_thread.h"
#include "base/logger.h"
#include "base/registry.h"
#include "relay/relay_tls.h"
#include "relay/tcp_connect.h"
#include "relay/tls_stream.h"
#include "relay/web_socket_stream.h"

namespace {

constexpr char kTag[] = "RelayConnection";
constexpr char kWebSocketPath[] = "/relay/websocket/";
// The largest TLS record, so that one read gives what the relay sent as one piece.
constexpr size_t kReadSize = 16384;
constexpr size_t kWriteSize = 65536;  // of many frames

}  // namespace

RelayConnection::RelayConnection(const RelayInfo& info, const RelayLimits& limits)
    : relay_info_(info), limits_(limits) {
  Registry& registry = Registry::Instance();
  std::string& url = relay_info_.enforce_qms_relay_url_;
  if (!url.empty() && !registry.ReadBool("CloudRelayWebSocket", true)) url.clear();
  tunnel_ = url.empty() && !registry.ReadBool("CloudRelayBridge", false);
}

RelayConnection::~RelayConnection() {
  SignalDisconnected.disconnect_all_slots();
  RelayConnection::Close();
}

std::shared_ptr<ByteStream> RelayConnection::stream() const {
  std::lock_guard lock(stream_mutex_);
  return stream_;
}

bool RelayConnection::SetStream(std::shared_ptr<ByteStream> stream) {
  std::lock_guard lock(stream_mutex_);
  stream_ = std::move(stream);
  // Close sets the flag first and looks for the stream then: one of the two sees the other.
  if (closed_) stream_->Close();
  return !closed_;
}

int RelayConnection::id() const {
  auto stream = this->stream();
  return stream ? stream->id() : -1;
}

bool RelayConnection::Connect() {
  return web_socket() ? ConnectWebSocket() : ConnectTls(relay_info_.fqdn_, relay_info_.port_);
}

bool RelayConnection::ConnectTls(const std::string& host, uint16_t port) {
  if (host.empty() || port == 0) {
    LogError(LOG_OBJ, "[{}] Unable to connect, invalid host", kTag);
    return false;
  }
  const ProxyInfo proxy = GetCloudProxySettings().Selected();
  for (int logger : {LOG_OBJ, LOG_QMF}) {
    if (proxy.IsValid()) {
      LogInfo(logger, "[{}] Connecting proxy {}:{}", kTag, proxy.host, proxy.port);
    } else if (relay_info_.zone_.empty()) {
      LogInfo(logger, "[{}] Connecting {}:{}", kTag, host, port);
    } else {
      LogInfo(logger, "[{}] Connecting {}:{}, zone = {}", kTag, host, port, relay_info_.zone_);
    }
  }
  UniqueFd fd = proxy.IsValid() ? ConnectTcp(proxy.host, proxy.port, limits_.tcp_connect, closed_)
                                : ConnectTcp(host, port, limits_.tcp_connect, closed_);
  if (fd) {
    auto tls = std::make_shared<TlsStream>(std::move(fd));
    // Set first, so that Close also ends the waiting for a proxy.
    if (SetStream(tls) && (!proxy.IsValid() || SetupProxy(tls->id(), proxy, host, port)) &&
        tls->Connect(NewRelayClientSession(host), limits_.exchange))
      return true;
    tls->Close();
  }
  LogError(LOG_OBJ, "[{}] Failed connecting {}:{}", kTag, host, port);
  return false;
}

bool RelayConnection::SetupProxy(int fd, const ProxyInfo& proxy, const std::string& host,
                                 uint16_t port) {
  LogInfo(LOG_OBJ, "[{}] Setting up proxy for relay server {}:{}, auth_scheme = {}", kTag, host,
          port, proxy.auth_scheme);
  int status = 0;
  SetBlocking(fd, true);
  if (proxy.auth_scheme.empty() || proxy.auth_scheme == "basic") {
    status = SetupProxyBasic(fd, proxy, host, port);
  } else if (proxy.auth_scheme == "ntlm") {
    status = SetupProxyNTLM(fd, proxy, host, port);
  } else {
    LogError(LOG_OBJ, "[{}] Proxy authentication scheme {} is not supported", kTag,
             proxy.auth_scheme);
  }
  SetBlocking(fd, false);
  if (status == 200) return true;
  LogError(LOG_OBJ, "[{}] Failed to setup proxy", kTag);
  return false;
}

bool RelayConnection::ConnectWebSocket() {
  const std::string& text = relay_info_.enforce_qms_relay_url_;
  const auto url = boost::urls::parse_uri(text);
  if (!url) {
    LogError(LOG_OBJ, "[{}] Failed parsing {}: {}", kTag, text, url.error().message());
    return false;
  }
  if (url->scheme() != "wss") {
    LogError(LOG_OBJ, "[{}] scheme is not \"wss\"", kTag);
    return false;
  }
  if (!url->has_authority()) {
    LogError(LOG_OBJ, "[{}] No authority", kTag);
    return false;
  }
  const std::string host(url->host_address());
  if (host.empty()) {
    LogError(LOG_OBJ, "[{}] No host address", kTag);
    return false;
  }
  const uint16_t port = url->port_number() ? url->port_number() : 443;
  std::string path(url->encoded_path());
  if (path.empty() || path[0] != '/') path = kWebSocketPath;

  if (!ConnectTls(host, port)) return false;
  auto [fd, session] = std::static_pointer_cast<TlsStream>(stream())->Release();
  if (!fd) return false;
  auto web_socket = std::make_shared<WebSocketStream>(std::move(fd), std::move(session));
  return SetStream(web_socket) &&
         web_socket->Handshake(host, path, relay_info_.package_names_, limits_.exchange);
}

bool RelayConnection::Ping(std::chrono::milliseconds limit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  if (!web_socket() || !Connect()) return false;
  const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(
      deadline - std::chrono::steady_clock::now());
  return left.count() > 0 && std::static_pointer_cast<WebSocketStream>(stream())->Ping(left);
}

bool RelayConnection::IsConnected() const {
  auto stream = this->stream();
  return stream && stream->IsOpen();
}

void RelayConnection::Close() {
  if (closed_.exchange(true)) return;
  if (auto stream = this->stream()) stream->Close();
  tlv_buffers_.Cancel();
  SignalDisconnected();
}

void RelayConnection::Start(bool tlv_mode) {
  tlv_mode_ = tlv_mode;
  auto stream = this->stream();
  if (stream && !started_.exchange(true))
    std::thread(ReceiveLoop, weak_from_this(), std::move(stream)).detach();
}

void RelayConnection::ReceiveLoop(std::weak_ptr<RelayConnection> connection,
                                  std::shared_ptr<ByteStream> stream) {
  SetThreadName("SOCK_0");
  std::vector<std::byte> buffer(kReadSize);
  bool more = true;
  while (more) {
    const ssize_t count = stream->Read(buffer.data(), buffer.size(), ByteStream::kNoLimit);
    auto receiver = connection.lock();
    if (!receiver) return;
    if (count <= 0) return receiver->Close();
    try {
      more = !receiver->on_recv({buffer.data(), static_cast<size_t>(count)});
    } catch (const std::exception& error) {
      LogError(LOG_OBJ, "[{}] [{}] {}", kTag, stream->id(), error.what());
      return receiver->Close();
    }
  }
}

bool RelayConnection::on_recv(std::span<const std::byte> bytes) {
  if (!tlv_mode_) return SignalRaw(bytes.data(), bytes.size()).value_or(false);

  const auto result = cutter_.Cut(bytes, [this](TLV_TAG tag, const std::byte* data, size_t size) {
    if (!SignalTlv.empty()) return SignalTlv(tag, data, size).value_or(false);
    tlv_buffers_.Write(tag, data, size);
    return false;
  });
  if (result == FrameCutter::Result::Stopped) return true;
  if (result == FrameCutter::Result::BadTag) {
    LogError(LOG_OBJ, "[{}] [{}] on_recv() invalid tag {:#x}", kTag, id(), cutter_.bad_tag());
  } else if (tlv_buffers_.WaitForRoom()) {
    return false;
  } else {
    LogError(LOG_OBJ, "[{}] [{}] Received data is not read, disconnect", kTag, id());
  }
  Close();
  return true;
}

ssize_t RelayConnection::Send(const void* data, size_t size) {
  auto stream = this->stream();
  std::string problem;
  if (!stream || !stream->IsOpen()) {
    problem = "not connected";
  } else if (!data || size == 0) {
    problem = "no data";
  } else if (size > kTlvMaxPayload) {
    problem = fmt::format("buffer size {} exceeds {}", size, kTlvMaxPayload);
  }
  if (!problem.empty()) {
    LogError(LOG_OBJ, "[{}] [{}][{}] Send() failed: {}", kTag, id(), transport_name(), problem);
    return -1;
  }
  return stream->Write(data, size, limits_.exchange) ? static_cast<ssize_t>(size) : -1;
}

ssize_t RelayConnection::SendTlvData(TLV_TAG tag, const void* data, size_t size) {
  auto stream = this->stream();
  if (!stream || !stream->IsOpen()) {
    LogError(LOG_OBJ, "[{}] [{}][{}] SendTlvData(): No connection", kTag, id(), TlvTagName(tag));
    return -1;
  }
  if (!data || size == 0) {
    LogError(LOG_OBJ, "[{}] [{}][{}] SendTlvData(): No data", kTag, id(), TlvTagName(tag));
    return -1;
  }
  if (size > kTlvMaxPayload) {
    LogError(LOG_OBJ, "[{}] [{}][{}] SendTlvData(): Buffer size {} exceeds {}", kTag, id(),
             transport_name(), size, kTlvMaxPayload);
    return -1;
  }
  std::lock_guard lock(frame_mutex_);
  AddFrame(tag, static_cast<const std::byte*>(data), size);
  return WriteFrames(*stream) ? static_cast<ssize_t>(size) : -1;
}

ssize_t RelayConnection::SendInFrames(TLV_TAG tag, const void* data, size_t size, size_t frame) {
  // In a WebSocket each frame is a message.
  if (web_socket()) return TlvLink::SendInFrames(tag, data, size, frame);
  auto stream = this->stream();
  if (!stream || !stream->IsOpen() || frame == 0 || frame > kTlvMaxPayload) return -1;
  for (size_t at = 0; at < size;) {
    std::lock_guard lock(frame_mutex_);  // others may send in between
    for (; at < size && frames_.size() < kWriteSize; at += frame)
      AddFrame(tag, static_cast<const std::byte*>(data) + at, std::min(frame, size - at));
    if (!WriteFrames(*stream)) return -1;
  }
  return static_cast<ssize_t>(size);
}

void RelayConnection::AddFrame(TLV_TAG tag, const std::byte* data, size_t size) {
  const std::byte header[kTlvHeaderSize] = {static_cast<std::byte>(tag), std::byte{0},
                                            static_cast<std::byte>(size & 0xff),
                                            static_cast<std::byte>(size >> 8)};
  frames_.insert(frames_.end(), header, header + sizeof header);
  frames_.insert(frames_.end(), data, data + size);
}

bool RelayConnection::WriteFrames(ByteStream& stream) {
  const bool written = stream.Write(frames_.data(), frames_.size(), limits_.exchange);
  frames_.clear();
  return written;
}

ssize_t RelayConnection::read_tlv(TLV_TAG tag, void* buffer, size_t size, bool peek, int timeout) {
  if (!buffer || size == 0) return -1;
  if (!IsConnected()) {
    LogError(LOG_OBJ, "[{}] [{}] read_tlv({}) failed: not connected", kTag, id(), TlvTagName(tag));
    return -1;
  }
  return static_cast<ssize_t>(tlv_buffers_.Read(tag, buffer, size, true, peek, timeout));
}

ssize_t RelayConnection::recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) {
  return read_tlv(tag, buffer, size, false, timeout);
}

ssize_t RelayConnection::peek_tlv(TLV_TAG tag, void* buffer, size_t size) {
  return read_tlv(tag, buffer, size, true, 0);
}

ssize_t RelayConnection::tlv_size(TLV_TAG tag) {
  return IsConnected() ? static_cast<ssize_t>(tlv_buffers_.Size(tag)) : -1;
}
