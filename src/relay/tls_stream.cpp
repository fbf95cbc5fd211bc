#include "relay/tls_stream.h"

#include <openssl/err.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/logger.h"

namespace {

using std::chrono::steady_clock;

constexpr char kTag[] = "RelayConnection";
constexpr int kLookAgain = 100;  // milliseconds

steady_clock::time_point Deadline(ByteStream::Limit limit) {
  return limit == ByteStream::kNoLimit ? steady_clock::time_point::max()
                                       : steady_clock::now() + limit;
}

/// For poll: -1 without a limit, 0 when the time is over.
int MillisecondsLeft(steady_clock::time_point deadline) {
  if (deadline == steady_clock::time_point::max()) return -1;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - steady_clock::now());
  return static_cast<int>(std::clamp<int64_t>(left.count(), 0, INT_MAX));
}

}  // namespace

TlsStream::TlsStream(UniqueFd socket) : socket_(std::move(socket)) {}

template <typename Call>
int TlsStream::Run(SSL* session, const char* name, Limit limit, Call call) {
  const auto deadline = Deadline(limit);
  while (!closed_) {
    int result = 0;
    int error = 0;
    char text[256] = "";
    {
      std::unique_lock turn(turn_mutex_);
      std::lock_guard lock(ssl_mutex_);
      turn.unlock();
      SSL* const used = session ? session : active_;
      if (ERR_peek_error() != 0) ERR_clear_error();  // which costs more than the look
      errno = 0;
      result = call(used);
      if (result > 0) return result;
      error = SSL_get_error(used, result);
      if (error == SSL_ERROR_SYSCALL && errno == EINTR) continue;
      if (error != SSL_ERROR_WANT_READ && error != SSL_ERROR_WANT_WRITE)
        ERR_error_string_n(ERR_peek_error(), text, sizeof text);
    }
    if (*text) {
      if (!closed_)
        LogError(LOG_OBJ, "[{}] [{}] {}() error = {}: {}", kTag, id(), name, error, text);
      return -1;
    }
    int left = MillisecondsLeft(deadline);
    if (left == 0) return 0;
    // A write may want to read while the keys are negotiated anew, and the reader take that first.
    if (error == SSL_ERROR_WANT_READ && left > 0) left = std::min(left, kLookAgain);
    pollfd poll_fd = {socket_.get(), short(error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT), 0};
    poll(&poll_fd, 1, left);
  }
  return -1;
}

bool TlsStream::Connect(SslPtr session, Limit limit) {
  if (!session || SSL_set_fd(session.get(), socket_.get()) != 1) return false;
  {
    std::lock_guard lock(ssl_mutex_);
    outer_ = std::move(session);
    active_ = outer_.get();
  }
  return Run(active_, "SSL_connect", limit, SSL_connect) > 0;
}

bool TlsStream::AcceptInner(SslPtr session, Limit limit) {
  if (!session) return false;
  BIO* const through_outer = BIO_new(BIO_f_ssl());
  if (!through_outer) return false;
  BIO_set_ssl(through_outer, outer_.get(), BIO_NOCLOSE);
  SSL_set_bio(session.get(), through_outer, through_outer);
  inner_ = std::move(session);
  return Run(inner_.get(), "SSL_accept", limit, SSL_accept) > 0;
}

void TlsStream::SwitchToInner() {
  std::lock_guard lock(ssl_mutex_);
  SSL_set_fd(inner_.get(), socket_.get());
  active_ = inner_.get();
}

int TlsStream::inner_version() const { return SSL_version(inner_.get()); }

std::pair<UniqueFd, SslPtr> TlsStream::Release() {
  if (closed_.exchange(true)) return {UniqueFd(), nullptr};
  return {std::move(socket_), std::move(outer_)};
}

ssize_t TlsStream::Read(void* buffer, size_t size, Limit limit) {
  const int count = static_cast<int>(std::min<size_t>(size, INT_MAX));
  const int result = Run(nullptr, "SSL_read", limit,
                         [&](SSL* session) { return SSL_read(session, buffer, count); });
  if (result < 0) Close();
  return result;
}

bool TlsStream::Write(const void* data, size_t size, Limit limit) {
  std::lock_guard lock(write_mutex_);
  const int result = Run(nullptr, "SSL_write", limit, [&](SSL* session) {
    return SSL_write(session, data, static_cast<int>(size));
  });
  if (result > 0) return true;
  Close();
  return false;
}

void TlsStream::Close() {
  if (!closed_.exchange(true)) shutdown(socket_.get(), SHUT_RDWR);
}
