#include "relay/web_socket_stream.h"

#include <sys/socket.h>

#include <algorithm>
#include <boost/algorithm/string/join.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <cstring>
#include <future>

#include "base/logger.h"
#include "base/version.h"

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;
using asio::ip::tcp;
using boost::system::error_code;

constexpr char kTag[] = "WebSocketStream";
constexpr std::chrono::seconds kIdleLimit(60);
// For telling the relay goodbye; it need not answer.
constexpr std::chrono::seconds kCloseLimit(1);

tcp::socket Adopt(asio::io_context& context, int fd) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
  return tcp::socket(context, address.ss_family == AF_INET6 ? tcp::v6() : tcp::v4(), fd);
}

}  // namespace

struct WebSocketStream::Socket {
  Socket(asio::io_context& context, int fd, SSL* session)
      : stream(Adopt(context, fd), session), close_timer(context) {
    // Keeps OpenSSL's record buffers between records.
    SSL_clear_mode(session, SSL_MODE_RELEASE_BUFFERS);
  }

  void Cut() {
    error_code ignored;
    beast::get_lowest_layer(stream).close(ignored);
  }

  websocket::stream<asio::ssl::stream<tcp::socket>> stream;
  asio::steady_timer close_timer;
  beast::flat_buffer message;  // what Read has not given out yet; no read runs meanwhile
};

WebSocketStream::WebSocketStream(UniqueFd socket, SslPtr session)
    : fd_(socket.get()),
      pool_(std::make_shared<BoostAsio>("WSS", 1)),
      socket_(std::make_shared<Socket>(pool_->context(), socket.release(), session.release())) {}

WebSocketStream::~WebSocketStream() {
  WebSocketStream::Close();
  // The last operation on the socket releases it, on the pool, which must still be there.
  socket_.reset();
  pool_->ForceStop(2 * kCloseLimit.count());
  pool_->Join();
}

template <typename Start>
error_code WebSocketStream::Await(Limit limit, Start start) {
  auto done = std::make_shared<std::promise<error_code>>();
  std::future<error_code> result = done->get_future();
  asio::post(pool_->context(), [socket = socket_, start, done]() mutable {
    start(*socket, [done](error_code error, size_t = 0) { done->set_value(error); });
  });
  done.reset();
  if (limit != kNoLimit && result.wait_for(limit) == std::future_status::timeout) {
    open_ = false;
    asio::post(pool_->context(), [socket = socket_] { socket->Cut(); });
    result.wait();
    return asio::error::timed_out;
  }
  try {
    return result.get();
  } catch (const std::future_error&) {  // the pool stopped first
    return asio::error::operation_aborted;
  }
}

bool WebSocketStream::Handshake(const std::string& host, const std::string& target,
                                const std::vector<std::string>& protocols, Limit limit) {
  const std::string names = boost::algorithm::join(protocols, ",");
  const error_code error = Await(limit, [&](Socket& socket, auto done) {
    socket.stream.set_option(websocket::stream_base::timeout{kIdleLimit, kIdleLimit, true});
    socket.stream.set_option(
        websocket::stream_base::decorator([names](websocket::request_type& request) {
          if (!names.empty()) request.set(beast::http::field::sec_websocket_protocol, names);
          request.set(beast::http::field::user_agent,
                      std::string("Quillmere streamer Linux v") + kProductVersion);
        }));
    socket.stream.binary(true);
    socket.stream.async_handshake(host, target, done);
  });
  if (error) {
    LogError(LOG_OBJ, "[{}] [{}] handshake({}, {}) failed: {}", kTag, fd_, target, names,
             error.message());
    return false;
  }
  LogDebug(LOG_OBJ, "[{}] [{}] handshake({}, {}) completed", kTag, fd_, target, names);
  open_ = !closed_;
  return open_;
}

bool WebSocketStream::Ping(Limit limit) {
  const error_code error = Await(limit, [](Socket& socket, auto done) {
    // A control frame does not end the read, data does: whichever comes first counts.
    auto answered = std::make_shared<bool>(false);
    auto once = [done, answered](error_code error) {
      if (!std::exchange(*answered, true)) done(error);
    };
    socket.stream.control_callback(
        [once](websocket::frame_type, beast::string_view) mutable { once({}); });
    socket.stream.async_read(socket.message,
                             [once](error_code error, size_t) mutable { once(error); });
    socket.stream.async_ping({}, [once](error_code error) mutable {
      if (error) once(error);
    });
  });
  Close();
  return !error;
}

ssize_t WebSocketStream::Read(void* buffer, size_t size, Limit limit) {
  beast::flat_buffer& message = socket_->message;
  while (message.size() == 0) {  // messages may be empty
    if (!open_) return -1;
    const error_code error = Await(
        limit, [](Socket& socket, auto done) { socket.stream.async_read(socket.message, done); });
    if (!error) continue;
    if (!closed_)
      LogError(LOG_OBJ, "[{}] [{}] async_read() failed: {}", kTag, fd_, error.message());
    Close();
    return error == asio::error::timed_out ? 0 : -1;
  }
  size = std::min(size, message.size());
  std::memcpy(buffer, message.data().data(), size);
  message.consume(size);
  return static_cast<ssize_t>(size);
}

bool WebSocketStream::Write(const void* data, size_t size, Limit limit) {
  std::lock_guard lock(write_mutex_);
  if (!open_) return false;
  const error_code error = Await(limit, [&](Socket& socket, auto done) {
    socket.stream.async_write(asio::buffer(data, size), done);
  });
  if (!error) return true;
  LogError(LOG_OBJ, "[{}] [{}] write failed: {}", kTag, fd_, error.message());
  Close();
  return false;
}

void WebSocketStream::Close() {
  open_ = false;
  if (closed_.exchange(true)) return;
  asio::post(pool_->context(), [socket = socket_] {
    if (!socket->stream.is_open()) return socket->Cut();
    socket->close_timer.expires_after(kCloseLimit);
    socket->close_timer.async_wait([socket](error_code error) {
      if (!error) socket->Cut();
    });
    socket->stream.async_close({}, [socket](error_code) {
      socket->close_timer.cancel();
      socket->Cut();
    });
  });
}
