#include "pipe/pipe_mgr.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <cerrno>
#include <chrono>
#include <vector>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "PipeMgr";
constexpr int kJoinMs = 3000;
constexpr auto kSendLimit = std::chrono::seconds(2);

}  // namespace

const char* PipeName(PIPE_TYPE type) {
  switch (type) {
    case PIPE_GUI:
      return "GUI";
    case PIPE_AGENT:
      return "AGENT";
    case PIPE_CHAT:
      return "CHAT";
  }
  return "";
}

PipeMgr::PipeMgr(PIPE_TYPE type, UniqueFd socket, const ucred& peer, Handler handler)
    : type_(type),
      name_(PipeName(type)),
      peer_(peer),
      handler_(std::move(handler)),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      socket_(std::move(socket)) {}

PipeMgr::~PipeMgr() { Stop(); }

void PipeMgr::Stop() {
  CBaseThread::Stop();
  eventfd_write(wake_.get(), 1);
  if (Join(kJoinMs) == -110) left_behind_ = true;
}

void PipeMgr::Run() {
  SetThreadName(("PipeMgr" + name_).c_str());
  try {
    while (!stop_requested() && ReceiveMessage()) {
    }
  } catch (const std::exception& error) {
    LogError(LOG_OBJ, "[{}] PipeMgr[{}] caught exception: {}", kTag, name_, error.what());
  }
  if (stop_requested()) return;
  // Ended by the program: whoever holds this pipe must not keep its socket.
  std::lock_guard lock(send_mutex_);
  socket_.reset();
}

bool PipeMgr::ReceiveMessage() {
  char header[kPipeHeaderSize];
  if (!Receive(header, sizeof(header))) return false;
  ByteReader reader(header, sizeof(header));
  if (reader.U32Le() != kPipeMagic) return true;
  int type = static_cast<int>(reader.U32Le());
  int cmd_id = static_cast<int>(reader.U32Le());
  uint32_t size = reader.U32Le();
  if (size > kLargestPipeData) {
    LogError(LOG_OBJ, "[{}] PipeMgr[{}]: invalid msg size {}", kTag, name_, size);
    return false;
  }
  if (size == 0) {
    handler_(type_, type, cmd_id, nullptr, 0);
    return true;
  }
  std::vector<char> data(size + 1);
  if (!Receive(data.data(), size)) return false;
  handler_(type_, type, cmd_id, data.data(), size);
  return true;
}

bool PipeMgr::Receive(char* data, size_t size) {
  while (size > 0) {
    pollfd waits[] = {{socket_.get(), POLLIN, 0}, {wake_.get(), POLLIN, 0}};
    if (poll(waits, 2, -1) < 0 && errno != EINTR) return false;
    if (stop_requested()) return false;
    ssize_t count = recv(socket_.get(), data, size, MSG_DONTWAIT);
    if (count == 0) {
      LogError(LOG_OBJ, "[{}] PipeMgr[{}]: recv() end-of-file (peer shutdown)", kTag, name_);
      return false;
    }
    if (count < 0) {
      if (errno == EAGAIN || errno == EINTR) continue;
      LogError(LOG_OBJ, "[{}] PipeMgr[{}]: recv() failed: {}", kTag, name_, ErrnoToString(errno));
      return false;
    }
    data += count;
    size -= count;
  }
  return true;
}

PipeMgr::Sent PipeMgr::Send(int type, int cmd_id, std::string_view data) {
  if (data.size() > kLargestPipeData) return Sent::kNoData;
  if (away_) return Sent::kNoHeader;
  std::string header;
  PutLe(header, kPipeMagic, 4);
  PutLe(header, static_cast<uint32_t>(type), 4);
  PutLe(header, static_cast<uint32_t>(cmd_id), 4);
  PutLe(header, data.size(), 4);

  std::lock_guard lock(send_mutex_);
  if (!SendAll(header)) return Sent::kNoHeader;
  return SendAll(data) ? Sent::kAll : Sent::kNoData;
}

bool PipeMgr::SendAll(std::string_view data) {
  const auto deadline = std::chrono::steady_clock::now() + kSendLimit;
  while (!data.empty()) {
    if (!socket_) return false;
    ssize_t count = send(socket_.get(), data.data(), data.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (count >= 0) {
      data.remove_prefix(count);
      continue;
    }
    if (errno == EINTR) continue;
    if (errno != EAGAIN || std::chrono::steady_clock::now() >= deadline) {
      // A message cut in half would spoil all that follow.
      shutdown(socket_.get(), SHUT_RDWR);
      return false;
    }
    pollfd wait = {socket_.get(), POLLOUT, 0};
    poll(&wait, 1, 100);
  }
  return true;
}
