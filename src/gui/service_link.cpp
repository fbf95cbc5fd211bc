#include "gui/service_link.h"

#include <fcntl.h>
#include <glib-unix.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <cstring>

#include "pipe/abstract_socket.h"
#include "pipe/pipe_messages.h"

namespace {

// Less than the 20 s after which the on-demand service shows its share code without the window:
// viewers who came by that code would be cut off when the window gives up.
constexpr std::chrono::seconds kConnectLimit{7};
constexpr unsigned kTryPause = 1;                         // s
constexpr unsigned kAnswerLimit = 10;                     // s
constexpr timeval kSendLimit{.tv_sec = 2, .tv_usec = 0};  // also for one try to connect

template <size_t count>
std::string Record(const std::array<uint32_t, count>& words) {
  return std::string(reinterpret_cast<const char*>(words.data()), sizeof words);
}

template <size_t count>
std::array<uint32_t, count> Words(const std::string& record) {
  std::array<uint32_t, count> words;
  memcpy(words.data(), record.data(), sizeof words);
  return words;
}

/// Any program can take an abstract name. The service is run by root, or by this user himself.
bool IsService(int socket) {
  ucred peer{};
  socklen_t size = sizeof peer;
  return getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         (peer.uid == 0 || peer.uid == getuid());
}

}  // namespace

ServiceLink::ServiceLink(std::string name, Greeting greeting, Events events)
    : name_(std::move(name)), greeting_(greeting), events_(std::move(events)) {}

void ServiceLink::Open() {
  give_up_ = std::chrono::steady_clock::now() + kConnectLimit;
  Try();
}

void ServiceLink::After(unsigned seconds, void (ServiceLink::*step)()) {
  next_step_ = step;
  timer_ = g_timeout_add_seconds(
      seconds,
      [](gpointer data) -> gboolean {
        auto* self = static_cast<ServiceLink*>(data);
        self->timer_ = 0;
        (self->*self->next_step_)();
        return G_SOURCE_REMOVE;
      },
      this);
}

void ServiceLink::Try() {
  if (!Connect()) {
    if (std::chrono::steady_clock::now() < give_up_) {
      After(kTryPause, &ServiceLink::Try);
      return;
    }
    g_warning("Fail to connect service, please restart QMStreamer service");
    return Lose();
  }
  if (greeting_ == Greeting::kNone) return OnConnected();
  After(kAnswerLimit, &ServiceLink::OnNoAnswer);
  if (!Greet()) Lose();
}

void ServiceLink::OnNoAnswer() {
  g_warning("Error: QMFeature socket connected but no further response!");
  Lose();
}

bool ServiceLink::Connect() {
  socket_ = NewUnixSocket();
  const AbstractAddress address(name_);
  setsockopt(socket_.get(), SOL_SOCKET, SO_SNDTIMEO, &kSendLimit, sizeof kSendLimit);
  if (!socket_ || connect(socket_.get(), address.get(), address.size) != 0) {
    g_warning("Failed to connect to socket: %s", g_strerror(errno));
    socket_.reset();
    return false;
  }
  if (!IsService(socket_.get())) {
    g_warning("Another user's program pretends to be the service");
    socket_.reset();
    return false;
  }
  watch_ = g_unix_fd_add(
      socket_.get(), static_cast<GIOCondition>(G_IO_IN | G_IO_HUP | G_IO_ERR),
      [](int, GIOCondition, gpointer self) -> gboolean {
        static_cast<ServiceLink*>(self)->OnReadable();
        return G_SOURCE_CONTINUE;
      },
      this);
  return true;
}

bool ServiceLink::Greet() {
  const std::string user = g_get_user_name();
  const std::string hello = Record<2>({kHelloMagic, static_cast<uint32_t>(user.size())}) + user;
  return send(socket_.get(), hello.data(), hello.size(), MSG_NOSIGNAL) ==
         static_cast<ssize_t>(hello.size());
}

void ServiceLink::OnConnected() {
  connected_ = true;
  g_debug("Connected to QMFeature");
  if (events_.connected) events_.connected();
}

void ServiceLink::OnReadable() {
  std::array<char, 16384> buffer;
  const ssize_t size = recv(socket_.get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
  if (size <= 0) return Lose();
  received_.append(buffer.data(), static_cast<size_t>(size));
  if (!HandleReceived()) Lose();
}

bool ServiceLink::HandleReceived() {
  if (!connected_) {
    if (received_.size() < kFirstRecord) return true;
    const auto [magic, value] = Words<2>(received_);
    received_.erase(0, kFirstRecord);
    if (magic != kHelloMagic || value != 0) {
      g_warning("Sock msg got unknown type %u", value);
      return true;  // the time for an answer goes on
    }
    g_clear_handle_id(&timer_, g_source_remove);
    OnConnected();
  }
  while (socket_ && received_.size() >= kPipeHeaderSize) {
    const auto [magic, type, cmd_id, size] = Words<4>(received_);
    if (magic != kPipeMagic || size > kLargestPipeData) {
      g_warning("Pipe msg got unknown cmd_id: %u", cmd_id);
      return false;  // where the next message begins is unknown
    }
    if (received_.size() < kPipeHeaderSize + size) return true;
    const Message message{static_cast<int>(type), static_cast<int>(cmd_id),
                          received_.substr(kPipeHeaderSize, size)};
    received_.erase(0, kPipeHeaderSize + size);
    g_debug("Got pipe msg, type = %u, cmd_id = %u, size = %u", type, cmd_id, size);
    events_.message(message);
  }
  return true;
}

bool ServiceLink::Send(int type, std::string_view data) {
  if (!connected_) return false;
  std::string record =
      Record<4>({kPipeMagic, static_cast<uint32_t>(type), 0, static_cast<uint32_t>(data.size())});
  record += data;
  for (std::string_view rest = record; !rest.empty();) {
    const ssize_t sent = send(socket_.get(), rest.data(), rest.size(), MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent <= 0) {
      g_warning("Failed to write %zu bytes", rest.size());
      // The main loop finds the end, so that no caller sees the link close under his hands.
      shutdown(socket_.get(), SHUT_RDWR);
      return false;
    }
    rest.remove_prefix(static_cast<size_t>(sent));
  }
  return true;
}

void ServiceLink::Close() {
  g_clear_handle_id(&timer_, g_source_remove);
  g_clear_handle_id(&watch_, g_source_remove);
  connected_ = false;
  received_.clear();
  socket_.reset();
}

void ServiceLink::Lose() {
  g_message("Disconnected from QMFeature");
  Close();
  events_.closed();
}
