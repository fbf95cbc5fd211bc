#include "relay/tcp_connect.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <cerrno>
#include <future>
#include <thread>
#include <utility>

#include "base/logger.h"
#include "base/text.h"

namespace {

using boost::asio::ip::tcp;
using std::chrono::steady_clock;

constexpr char kTag[] = "RelayConnection";
constexpr std::chrono::milliseconds kCancelPeriod(250);

using Endpoints = tcp::resolver::results_type;

/// The system's look-up can take half a minute and cannot be interrupted, so it has a thread that
/// is left behind when nobody wants the answer any more.
Endpoints Resolve(const std::string& host, uint16_t port, const std::atomic<bool>& cancelled,
                  boost::system::error_code& error) {
  using Answer = std::pair<Endpoints, boost::system::error_code>;
  std::packaged_task<Answer()> look_up([host, service = std::to_string(port)] {
    boost::asio::io_context context;
    Answer answer;
    answer.first = tcp::resolver(context).resolve(host, service, answer.second);
    return answer;
  });
  auto result = look_up.get_future();
  std::thread(std::move(look_up)).detach();
  while (result.wait_for(kCancelPeriod) != std::future_status::ready) {
    if (!cancelled) continue;
    error = boost::asio::error::operation_aborted;
    return {};
  }
  Answer answer = result.get();
  error = answer.second;
  return answer.first;
}

/// Small writes leave at once. A relay that vanished without a word is noticed after two minutes,
/// also while nobody has anything to send.
bool SetOptions(int fd) {
  const struct {
    int level, name, value;
  } options[] = {{IPPROTO_TCP, TCP_NODELAY, 1},
                 {SOL_SOCKET, SO_KEEPALIVE, 1},
                 {IPPROTO_TCP, TCP_KEEPIDLE, 60},
                 {IPPROTO_TCP, TCP_KEEPINTVL, 15},
                 {IPPROTO_TCP, TCP_KEEPCNT, 4}};
  for (const auto& [level, name, value] : options)
    if (setsockopt(fd, level, name, &value, sizeof value) != 0) return false;
  return true;
}

/// 0 once connected, else the errno.
int FinishConnect(int fd, std::chrono::milliseconds limit, const std::atomic<bool>& cancelled) {
  const auto deadline = steady_clock::now() + limit;
  while (!cancelled) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - steady_clock::now());
    if (left.count() <= 0) return ETIMEDOUT;
    pollfd poll_fd = {fd, POLLOUT, 0};
    if (poll(&poll_fd, 1, static_cast<int>(std::min(left, kCancelPeriod).count())) <= 0) continue;
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
  }
  return ECANCELED;
}

}  // namespace

void SetBlocking(int fd, bool blocking) {
  const int flags = fcntl(fd, F_GETFL);
  fcntl(fd, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK);
}

UniqueFd ConnectTcp(const std::string& host, uint16_t port, std::chrono::milliseconds limit,
                    const std::atomic<bool>& cancelled) {
  boost::system::error_code error;
  const Endpoints results = Resolve(host, port, cancelled, error);
  if (error) {
    LogError(LOG_OBJ, "[{}] Failed resolving {}:{}: {}", kTag, host, port, error.message());
    return UniqueFd();
  }
  for (const tcp::endpoint endpoint : results) {
    const std::string address = endpoint.address().to_string();
    UniqueFd fd(
        socket(endpoint.protocol().family(), SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    int result = fd && connect(fd.get(), endpoint.data(), endpoint.size()) == 0 ? 0 : errno;
    if (result == EINPROGRESS) result = FinishConnect(fd.get(), limit, cancelled);
    if (result == 0) {
      LogDebug(LOG_OBJ, "[{}] [{}] Connected {}:{}", kTag, fd.get(), address, port);
      if (SetOptions(fd.get())) return fd;
      LogError(LOG_OBJ, "[{}] setsockopt() failed: {}", kTag, ErrnoToString(errno));
      return UniqueFd();
    }
    if (result == ECANCELED) return UniqueFd();
    if (result == ETIMEDOUT) {
      LogError(LOG_OBJ, "[{}] Timeout connecting {}:{}", kTag, address, port);
    } else {
      LogError(LOG_OBJ, "[{}] Failed connecting {}:{} {}", kTag, address, port,
               ErrnoToString(result));
    }
  }
  return UniqueFd();
}
