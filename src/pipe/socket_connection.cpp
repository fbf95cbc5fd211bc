#include "pipe/socket_connection.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <memory>
#include <vector>

#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/text.h"
#include "pipe/abstract_socket.h"

namespace {

constexpr char kTag[] = "SocketConnection";
constexpr size_t kHeaderSize = 5;
constexpr uint8_t kTypeWithoutBody = 1;
constexpr uint32_t kLargestBody = 64 << 20;

bool SetTimeout(const UniqueFd& socket, int option, const char* name, long seconds) {
  if (seconds <= 0) return true;
  timeval time = {seconds, 0};
  if (setsockopt(socket.get(), SOL_SOCKET, option, &time, sizeof(time)) == 0) return true;
  LogError(LOG_QMF, "[{}] Failed to set {}", kTag, name);
  return false;
}

bool SetNoDelay(const UniqueFd& socket) {
  int on = 1;
  if (setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on)) == 0) return true;
  LogError(LOG_QMF, "[{}] Failed to set TCP_NODELAY", kTag);
  return false;
}

bool ConnectSocket(const UniqueFd& socket, const sockaddr* address, socklen_t size, long timeout) {
  if (!SetTimeout(socket, SO_SNDTIMEO, "SO_SNDTIMEO", timeout)) return false;
  int result;
  do {
    result = connect(socket.get(), address, size);
  } while (result < 0 && errno == EINTR);
  if (result < 0) LogError(LOG_QMF, "[{}] Failed to connect: {}", kTag, ErrnoToString(errno));
  return result == 0;
}

}  // namespace

SocketConnection::~SocketConnection() {
  Close();
  if (reader_.joinable()) reader_.join();
}

bool SocketConnection::CheckUnused(SocketEvent* owner) const {
  if (owner && !owner_) return true;
  LogError(LOG_QMF, "[{}] {}", kTag, owner ? "owner_ is not nullptr" : "owner is nullptr");
  return false;
}

bool SocketConnection::ConnectAbstract(SocketEvent* owner, const std::string& path,
                                       long receive_timeout, long connect_timeout, uid_t listener) {
  if (!CheckUnused(owner)) return false;
  if (path.empty() || path.size() > kLongestAbstractName) {
    LogError(LOG_QMF, "[{}] Invalid abstract socket path: \"{}\"", kTag, path);
    return false;
  }
  UniqueFd socket = NewUnixSocket();
  if (!socket) {
    LogError(LOG_QMF, "[{}] Failed to create UNIX socket", kTag);
    return false;
  }
  LogDebug(LOG_QMF, "[{}] Connect abstract socket path: \"{}\", timeout {} seconds", kTag, path,
           connect_timeout);
  AbstractAddress address(path);
  if (!ConnectSocket(socket, address.get(), address.size, connect_timeout)) return false;
  ucred peer{};
  socklen_t size = sizeof peer;
  if (getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 ||
      peer.uid != listener) {
    LogError(LOG_QMF, "[{}] \"{}\" belongs to user {}", kTag, path, peer.uid);
    return false;
  }
  return StartReading(owner, std::move(socket), receive_timeout);
}

bool SocketConnection::Connect(SocketEvent* owner, const std::string& host, uint16_t port,
                               long receive_timeout, long connect_timeout) {
  if (!CheckUnused(owner)) return false;
  if (host.empty() || port == 0) {
    LogError(LOG_QMF, "[{}] {}", kTag, host.empty() ? "host is empty" : "port is 0");
    return false;
  }
  addrinfo hints{}, *list = nullptr;
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  if (int error = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &list)) {
    LogError(LOG_QMF, "[{}] getaddrinfo() failed: {}", kTag, gai_strerror(error));
    return false;
  }
  std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(list, &freeaddrinfo);
  for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
    UniqueFd socket(
        ::socket(entry->ai_family, entry->ai_socktype | SOCK_CLOEXEC, entry->ai_protocol));
    if (!socket) continue;
    LogDebug(LOG_QMF, "[{}] Connect {}:{}, timeout {} seconds", kTag, host, port, connect_timeout);
    if (ConnectSocket(socket, entry->ai_addr, entry->ai_addrlen, connect_timeout))
      return SetNoDelay(socket) && StartReading(owner, std::move(socket), receive_timeout);
  }
  return false;
}

bool SocketConnection::Attach(SocketEvent* owner, int socket, bool no_delay, long receive_timeout,
                              long send_timeout) {
  if (!CheckUnused(owner)) return false;
  UniqueFd taken(socket);
  return (!no_delay || SetNoDelay(taken)) &&
         SetTimeout(taken, SO_SNDTIMEO, "SO_SNDTIMEO", send_timeout) &&
         StartReading(owner, std::move(taken), receive_timeout);
}

bool SocketConnection::StartReading(SocketEvent* owner, UniqueFd socket, long receive_timeout) {
  if (!SetTimeout(socket, SO_RCVTIMEO, "SO_RCVTIMEO", receive_timeout)) return false;
  socket_ = std::move(socket);
  owner_ = owner;
  reader_ = std::thread([this] { ReadThread(); });
  return true;
}

bool SocketConnection::Send(const void* data, size_t length, int flags) {
  if (!data || length == 0 || !socket_ || stop_) return false;
  auto next = static_cast<const char*>(data);
  while (length > 0) {
    ssize_t count = send(socket_.get(), next, length, flags | MSG_NOSIGNAL);
    if (count < 0) {
      if (errno == EINTR) continue;
      LogError(LOG_QMF, "[{}] Send failed: {}", kTag, ErrnoToString(errno));
      Close();
      return false;
    }
    next += count;
    length -= count;
  }
  return true;
}

void SocketConnection::Close() {
  if (!stop_.exchange(true) && socket_) shutdown(socket_.get(), SHUT_RDWR);
}

void SocketConnection::ReadThread() {
  SetThreadName(("sock_read_" + std::to_string(socket_.get())).c_str());
  try {
    owner_->OnSocketError(this, ReadFrames());
  } catch (const std::exception& error) {
    LogError(LOG_QMF, "[{}] ReadThread() caught exception: {}", kTag, error.what());
  }
  Close();
}

int SocketConnection::ReadFrames() {
  std::vector<std::byte> body;  // grows to the largest one and serves them all
  for (;;) {
    std::byte header[kHeaderSize];
    if (!Recv(header, sizeof(header))) return -1;
    ByteReader reader(header);
    uint8_t type = reader.U8();
    uint32_t length = reader.U32Le();
    if (type == kTypeWithoutBody) {
      owner_->OnSocketData(this, type, nullptr, length);
      continue;
    }
    if (length == 0) return -2;
    if (length > kLargestBody) {
      LogError(LOG_QMF, "[{}] Frame of {} bytes refused", kTag, length);
      return -3;
    }
    if (body.size() < length) body.resize(length);
    if (!Recv(body.data(), length)) return -3;
    owner_->OnSocketData(this, type, body.data(), length);
  }
}

bool SocketConnection::Recv(void* data, size_t length) {
  auto next = static_cast<char*>(data);
  while (length > 0) {
    if (stop_) return false;
    ssize_t count = recv(socket_.get(), next, length, 0);
    if (count < 0 && errno == EINTR) continue;
    if (count == 0) LogError(LOG_QMF, "[{}] Recv EOL, peer closed", kTag);
    if (count < 0) LogError(LOG_QMF, "[{}] Recv failed: {}", kTag, ErrnoToString(errno));
    if (count <= 0) return false;
    next += count;
    length -= count;
  }
  return true;
}
