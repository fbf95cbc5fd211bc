#include "p2p/quic_base.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <openssl/err.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/text.h"

namespace Quic {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr milliseconds kMaxWait{500};
constexpr milliseconds kRetry{20};
constexpr milliseconds kFlushLimit{250};
constexpr size_t kReadSize = 16 << 10;
// One message of the greatest size and what was read behind it. All streams together, or a
// peer could fill the memory by opening many.
constexpr size_t kMaxBuffered = kMaxMessage + (1 << 20);
constexpr size_t kLengthSize = 4;

/// When OpenSSL wants to be called again, at most `limit` from now.
Clock::duration EventTimeout(SSL* ssl, Clock::duration limit) {
  timeval left{};
  int infinite = 0;
  if (!SSL_get_event_timeout(ssl, &left, &infinite)) return Clock::duration::zero();
  if (infinite) return limit;
  return std::min<Clock::duration>(
      limit, std::chrono::seconds(left.tv_sec) + std::chrono::microseconds(left.tv_usec));
}

}  // namespace

Base::Base(const char* tag, Events events, milliseconds idle_timeout, milliseconds send_limit)
    : tag_(tag),
      events_(std::move(events)),
      idle_timeout_(idle_timeout),
      send_limit_(send_limit),
      wake_(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {}

void Base::StopThread() {
  RequestStop();
  if (thread_.joinable()) thread_.join();
}

void Base::RequestStop() {
  stop_ = true;
  Wake();
}

void Base::Wake() { eventfd_write(wake_.get(), 1); }

bool Base::SetSocket(UniqueFd socket, BioPtr* bio) {
  sockaddr_in local{};
  socklen_t size = sizeof local;
  if (!BIO_socket_nbio(socket.get(), 1) || fcntl(socket.get(), F_SETFD, FD_CLOEXEC) < 0 ||
      getsockname(socket.get(), reinterpret_cast<sockaddr*>(&local), &size) < 0) {
    LogError(LOG_OBJ, "[{}] [{}] Failed preparing socket: {}", tag_, socket.get(),
             ErrnoToString(errno));
    return false;
  }
  bio->reset(BIO_new(BIO_s_datagram()));
  if (!*bio) {
    LogError(LOG_OBJ, "[{}] [{}] BIO_new() failed", tag_, socket.get());
    return false;
  }
  local_port_ = ntohs(local.sin_port);
  socket_ = socket.release();
  BIO_set_fd(bio->get(), socket_, BIO_CLOSE);
  return true;
}

void Base::RequestIdleTimeout(SSL* connection) {
  if (!SSL_set_feature_request_uint(connection, SSL_VALUE_QUIC_IDLE_TIMEOUT,
                                    static_cast<uint64_t>(idle_timeout_.count())))
    LogDebug(LOG_OBJ, "[{}] [{}] Failed setting SSL_VALUE_QUIC_IDLE_TIMEOUT", tag_, socket_);
}

void Base::ConnectionLoop() {
  LogDebug(LOG_OBJ, "[{}] [{}] Start thread", tag_, socket_);
  while (!stop_ && HandleEvents()) {
    const bool has_room = !events_.has_room || events_.has_room(buffered_);
    if (has_room && ReadStreams()) continue;
    if (!WaitForSocket(connection_.get(), has_room ? kMaxWait : kRetry)) break;
  }
  Shutdown();
  LogDebug(LOG_OBJ, "[{}] [{}] Stop thread", tag_, socket_);
}

/// Lets OpenSSL do its work and accepts the peer's streams. False when the connection ended.
bool Base::HandleEvents() {
  {
    std::lock_guard lock(mutex_);
    SSL_handle_events(connection_.get());
    SSL_CONN_CLOSE_INFO info{};
    if (SSL_get_conn_close_info(connection_.get(), &info, sizeof info)) {
      LogInfo(LOG_OBJ, "[{}] [{}] Connection closed by {}, error = {:#x}", tag_, socket_,
              info.flags & SSL_CONN_CLOSE_FLAG_LOCAL ? "this side" : "the peer", info.error_code);
      return false;
    }
    while (SSL_get_accept_stream_queue_len(connection_.get()) > 0) {
      Handle stream(SSL_accept_stream(connection_.get(), 0), SSL_free);
      if (!stream) break;
      streams_.push_back({stream, {}});
      started_.push_back(std::move(stream));
    }
  }
  progress_.notify_all();
  for (Handle& stream : started_) {
    LogInfo(LOG_OBJ, "[{}] [{}] Accepted new stream {}", tag_, socket_, fmt::ptr(stream.get()));
    events_.stream_started(std::move(stream));
  }
  started_.clear();
  return true;
}

/// Reads each stream once. True when there may be more.
bool Base::ReadStreams() {
  bool any = false;
  for (size_t i = 0; !stop_; ++i) {
    Stream* stream;
    {
      std::lock_guard lock(mutex_);
      if (i == streams_.size()) break;
      stream = &streams_[i];
    }
    any |= ReadStream(*stream);
  }
  return any;
}

bool Base::ReadStream(Stream& stream) {
  const size_t before = stream.buffer.size();
  size_t count = 0;
  {
    std::lock_guard lock(mutex_);
    SSL* const ssl = stream.handle.get();
    // A stream that ended has nothing pending, but reading it tells.
    if (!SSL_has_pending(ssl) && SSL_get_stream_read_state(ssl) == SSL_STREAM_STATE_OK)
      return false;
    ERR_clear_error();
    const int result = SSL_read_ex(ssl, stream.buffer.Prepare(kReadSize).data(), kReadSize, &count);
    if (result <= 0) {
      if (IsFatal(ssl, result)) stop_ = true;
      return false;
    }
  }
  stream.buffer.Commit(count);

  std::span<const std::byte> message;
  StreamBuffer::Result result;
  while ((result = stream.buffer.GetNextData(&message)) == StreamBuffer::Result::Message) {
    events_.data(stream.handle.get(), message);
    stream.buffer.Consume(message.size());
  }
  buffered_ += stream.buffer.size() - before;
  if (result == StreamBuffer::Result::Invalid || buffered_ > kMaxBuffered) {
    LogError(LOG_OBJ, "[{}] [{}] Invalid message length, {} bytes buffered", tag_, socket_,
             buffered_);
    stop_ = true;
  }
  return true;
}

bool Base::WaitForSocket(SSL* ssl, milliseconds limit) {
  pollfd fds[] = {{socket_, 0, 0}, {wake_.get(), POLLIN, 0}};
  Clock::duration wait;
  {
    std::lock_guard lock(mutex_);
    if (SSL_net_read_desired(ssl)) fds[0].events |= POLLIN;
    if (SSL_net_write_desired(ssl)) fds[0].events |= POLLOUT;
    wait = EventTimeout(ssl, limit);
    wait_end_ = Clock::now() + wait;
  }
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(wait);
  const timespec timeout = {seconds.count(), std::chrono::nanoseconds(wait - seconds).count()};
  if (ppoll(fds, std::size(fds), &timeout, nullptr) <= 0) return true;
  if (fds[1].revents) {
    eventfd_t count;
    eventfd_read(wake_.get(), &count);
  }
  if (fds[0].revents & (POLLNVAL | POLLERR | POLLHUP)) {
    LogError(LOG_OBJ, "[{}] [{}] poll() NVAL/ERR/HUP = {}/{}/{}", tag_, socket_,
             !!(fds[0].revents & POLLNVAL), !!(fds[0].revents & POLLERR),
             !!(fds[0].revents & POLLHUP));
    return false;
  }
  return true;
}

/// After a call from another thread, with mutex_ held: the connection thread must not sleep
/// past a timer that the call has set, such as the one for sending lost packets again.
void Base::WakeForNewDeadline() {
  const auto now = Clock::now();
  if (now < wait_end_ && now + EventTimeout(connection_.get(), kMaxWait) < wait_end_) Wake();
}

bool Base::IsFatal(SSL* ssl, int result) {
  const int error = SSL_get_error(ssl, result);
  if (error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE) return false;
  if (error == SSL_ERROR_SYSCALL && errno == EINTR) return false;
  char text[256] = "";
  if (const unsigned long code = ERR_peek_error()) ERR_error_string_n(code, text, sizeof text);
  LogError(LOG_OBJ, "[{}] [{}] Stream or connection ended, error = {}, stream state = {}, {}", tag_,
           socket_, error, SSL_get_stream_read_state(ssl), text);
  return true;
}

Handle Base::OpenStream() {
  std::lock_guard lock(mutex_);
  if (!connection_ || stop_) return nullptr;
  Handle stream(SSL_new_stream(connection_.get(), 0), SSL_free);
  LogInfo(LOG_OBJ, "[{}] [{}] Opened stream {}", tag_, socket_, fmt::ptr(stream.get()));
  if (stream) streams_.push_back({stream, {}});
  return stream;
}

bool Base::SendStream(ssl_st* stream, std::initializer_list<std::span<const std::byte>> parts) {
  size_t size = 0;
  for (auto part : parts) size += part.size();
  if (!stream || size == 0 || size > kMaxMessage) {
    LogError(LOG_OBJ, "[{}] [{}] SendStream(): invalid parameter", tag_, socket_);
    return false;
  }

  std::lock_guard send_lock(send_mutex_);
  send_buffer_.resize(kLengthSize);
  for (size_t i = 0; i < kLengthSize; ++i)
    send_buffer_[i] = static_cast<std::byte>(size >> (8 * i));
  for (auto part : parts) send_buffer_.insert(send_buffer_.end(), part.begin(), part.end());

  const auto end = Clock::now() + send_limit_;
  std::unique_lock lock(mutex_);
  while (!stop_ && Clock::now() < end) {
    ERR_clear_error();
    size_t written;
    if (SSL_write_ex(stream, send_buffer_.data(), send_buffer_.size(), &written)) {
      WakeForNewDeadline();
      return true;
    }
    if (IsFatal(stream, 0)) break;
    // OpenSSL remembers how far it came, so the call must be repeated with the same bytes. The
    // connection thread says when the peer has taken some; before it runs, repeating does.
    progress_.wait_for(lock, kRetry);
  }
  LogError(LOG_OBJ, "[{}] [{}] SendStream(): {}", tag_, socket_,
           stop_ ? "no connection" : "the peer takes no more");
  RequestStop();
  return false;
}

/// Lets the peer take what was sent before, but not for long, and tells it that this is the end.
void Base::Shutdown() {
  stop_ = true;
  progress_.notify_all();
  const auto flushed = [this](uint64_t more_flags) {
    std::lock_guard lock(mutex_);
    return SSL_shutdown_ex(connection_.get(), SSL_SHUTDOWN_FLAG_RAPID | more_flags, nullptr, 0);
  };
  const auto end = Clock::now() + kFlushLimit;
  int result;
  while ((result = flushed(0)) == 0 && Clock::now() < end)
    if (!WaitForSocket(connection_.get(), kRetry)) break;
  if (result == 0) flushed(SSL_SHUTDOWN_FLAG_NO_STREAM_FLUSH);
  events_.disconnected();
}

}  // namespace Quic
