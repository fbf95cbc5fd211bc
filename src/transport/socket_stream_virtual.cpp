#include "transport/socket_stream_virtual.h"

#include <utility>

#include "base/logger.h"

namespace {

void LogNoConnection(const char* operation) {
  LogError(LOG_OBJ, "[{}] socket_stream_virtual::{}(): no connection", "Network", operation);
}

}  // namespace

socket_stream_virtual::socket_stream_virtual(TLV_TAG tag, std::shared_ptr<TlvLink> relay, bool owns)
    : tag_(tag), owns_(owns), relay_(std::move(relay)) {}

socket_stream_virtual::socket_stream_virtual(TLV_TAG tag,
                                             const std::shared_ptr<socket_stream_virtual>& source,
                                             bool owns)
    : tag_(tag), owns_(owns), relay_(source ? source->relay_ : nullptr) {
  if (!source) return;
  std::lock_guard lock(source->mutex_);
  tunnel_ = source->tunnel_;
  type_ = source->type_;
}

std::shared_ptr<TlvLink> socket_stream_virtual::Current() const {
  std::lock_guard lock(mutex_);
  return tunnel_ ? tunnel_ : relay_;
}

bool socket_stream_virtual::connected() const {
  auto link = Current();
  return link && link->IsConnected();
}

void socket_stream_virtual::close() {
  if (!owns_) return;
  if (relay_) relay_->Close();
  if (auto link = tunnel()) link->Close();
}

ssize_t socket_stream_virtual::send(const void* data, size_t size) {
  auto link = Current();
  return link && link->IsConnected() ? link->SendTlvData(tag_, data, size) : -1;
}

ssize_t socket_stream_virtual::send_in_frames(const void* data, size_t size, size_t frame) {
  auto link = Current();
  return link && link->IsConnected() ? link->SendInFrames(tag_, data, size, frame) : -1;
}

ssize_t socket_stream_virtual::send_tlv(TLV_TAG tag, const void* data, size_t size) {
  auto link = Current();
  if (link && link->IsConnected()) return link->SendTlvData(tag, data, size);
  LogNoConnection("send_tlv");
  return -1;
}

ssize_t socket_stream_virtual::recv(void* buffer, size_t size, int timeout) {
  auto link = Current();
  if (link && link->IsConnected()) return link->recv_tlv(tag_, buffer, size, timeout);
  LogNoConnection("recv");
  return -1;
}

ssize_t socket_stream_virtual::recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) {
  auto link = Current();
  return link ? link->recv_tlv(tag, buffer, size, timeout) : -1;
}

ssize_t socket_stream_virtual::peek(void* buffer, size_t size) {
  auto link = Current();
  if (link && link->IsConnected()) return link->peek_tlv(tag_, buffer, size);
  LogNoConnection("peek");
  return -1;
}

ssize_t socket_stream_virtual::peek_tlv(TLV_TAG tag, void* buffer, size_t size) {
  auto link = Current();
  return link ? link->peek_tlv(tag, buffer, size) : -1;
}

ssize_t socket_stream_virtual::tlv_size(TLV_TAG tag) {
  auto link = Current();
  return link ? link->tlv_size(tag) : -1;
}

void socket_stream_virtual::Admit(size_t room) {
  admitted_ = true;
  if (relay_) relay_->Admit(room);
  if (auto link = tunnel()) link->Admit(room);
}

void socket_stream_virtual::SwitchToTunnel(std::shared_ptr<TlvLink> tunnel, ConnectionType type) {
  std::lock_guard lock(mutex_);
  tunnel_ = std::move(tunnel);
  type_ = type;
}

bool socket_stream_virtual::on_tunnel() const { return tunnel() != nullptr; }

ConnectionType socket_stream_virtual::connection_type() const {
  std::lock_guard lock(mutex_);
  return type_;
}

std::shared_ptr<TlvLink> socket_stream_virtual::relay_connection() const { return relay_; }

std::shared_ptr<TlvLink> socket_stream_virtual::tunnel() const {
  std::lock_guard lock(mutex_);
  return tunnel_;
}
