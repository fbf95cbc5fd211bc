#include "service/pipe_mon.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/text.h"
#include "pipe/abstract_socket.h"
#include "pipe/pipe_table.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kTag[] = "Core";
constexpr size_t kShownName = 48;
constexpr size_t kMostGuests = 256;
constexpr auto kPatience = 5s;
constexpr auto kPauseAfterError = 200ms;
constexpr auto kPauseBeforeBind = 500ms;

}  // namespace

PipeMon::PipeMon(PIPE_TYPE type, std::string socket_name, PipeMgr::Handler on_message,
                 RequestHandler on_request)
    : type_(type),
      socket_name_(std::move(socket_name)),
      on_message_(std::move(on_message)),
      on_request_(std::move(on_request)),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

PipeMon::~PipeMon() { Stop(); }

void PipeMon::Stop() {
  CBaseThread::Stop();
  eventfd_write(wake_.get(), 1);
  Join(-1);
}

UniqueFd PipeMon::Listen() const {
  UniqueFd socket = NewUnixSocket();
  if (!socket) {
    LogError(LOG_QMF, "[{}] socket() failed: {}", kTag, ErrnoToString(errno));
    return socket;
  }
  AbstractAddress address(socket_name_);
  bool reported = false;
  while (bind(socket.get(), address.get(), address.size) != 0) {
    // Any local program can take the name while no service has it.
    if (!std::exchange(reported, true))
      LogError(LOG_QMF, "[{}] bind() failed: {}", kTag, ErrnoToString(errno));
    if (Wait(kPauseBeforeBind)) return UniqueFd();
  }
  if (listen(socket.get(), SOMAXCONN) != 0)
    LogError(LOG_QMF, "[{}] listen() failed: {}", kTag, ErrnoToString(errno));
  return socket;
}

/// True when the listener is to end.
bool PipeMon::Wait(std::chrono::milliseconds pause) const {
  pollfd wait = {wake_.get(), POLLIN, 0};
  return poll(&wait, 1, static_cast<int>(pause.count())) > 0;
}

void PipeMon::Run() {
  SetThreadName(fmt::format("PipeMon{}", PipeName(type_)).c_str());
  LogInfo(LOG_QMF, "[{}] PipeMon[{}]: {}", kTag, PipeName(type_), socket_name_);
  UniqueFd listener = Listen();
  while (listener && !stop_requested()) {
    std::vector<pollfd> waits = {{wake_.get(), POLLIN, 0}, {listener.get(), POLLIN, 0}};
    for (const Guest& guest : guests_) waits.push_back({guest.socket.get(), POLLIN, 0});
    if (poll(waits.data(), waits.size(), WaitTime()) < 0) continue;
    std::vector<short> events;
    for (size_t i = 2; i < waits.size(); ++i) events.push_back(waits[i].revents);
    ServeGuests(events);
    if (waits[1].revents) Accept(listener);
  }
  guests_.clear();
}

/// Milliseconds until the next guest's time is over; -1 without guests.
int PipeMon::WaitTime() const {
  if (guests_.empty()) return -1;
  auto left = guests_.front().deadline - steady_clock::now();  // the oldest stands first
  return std::max<int>(0, std::chrono::ceil<std::chrono::milliseconds>(left).count());
}

void PipeMon::Accept(const UniqueFd& listener) {
  UniqueFd socket(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
  if (!socket) {
    if (errno == EINTR || errno == EAGAIN || errno == ECONNABORTED) return;
    LogError(LOG_QMF, "[{}] accept() failed, {}", kTag, ErrnoToString(errno));
    Wait(kPauseAfterError);
    return;
  }
  Peer peer(socket);
  const bool welcome = type_ == PIPE_AGENT
                           ? peer.is_service_user
                           : peer.is_desktop_user || (on_request_ && peer.is_administrator);
  if (!welcome) {
    // Anybody can try as often as he likes: the log keeps the 1st, 2nd, 4th, 8th … time.
    if (++refusals_; (refusals_ & (refusals_ - 1)) == 0)
      LogWarning(LOG_QMF, "[{}] pipe {} refused user {} ({} refusals)", kTag, PipeName(type_),
                 peer.process.uid, refusals_);
    return;
  }
  LogDebug(LOG_QMF, "[{}] pipe {} accepted", kTag, PipeName(type_));
  if (!on_request_) return OpenPipe(std::move(socket), peer.process);
  if (guests_.size() >= kMostGuests) guests_.erase(guests_.begin());
  guests_.push_back({std::move(socket), peer, steady_clock::now() + kPatience, ""});
}

void PipeMon::ServeGuests(const std::vector<short>& events) {
  size_t kept = 0;
  for (size_t i = 0; i < guests_.size(); ++i) {
    Guest& guest = guests_[i];
    if (events[i] && Read(guest) == Progress::kDone) continue;
    if (steady_clock::now() >= guest.deadline) {
      LogInfo(LOG_QMF, "[{}] client of user {} says nothing", kTag, guest.peer.process.uid);
      continue;
    }
    if (kept != i) guests_[kept] = std::move(guest);
    ++kept;
  }
  guests_.erase(guests_.begin() + kept, guests_.end());
}

PipeMon::Progress PipeMon::Read(Guest& guest) {
  bool waiting = false;
  if (!ReadUpTo(guest, kFirstRecord, &waiting))
    return waiting ? Progress::kWaiting : Progress::kDone;
  ByteReader record(guest.received.data(), guest.received.size());
  uint32_t magic = record.U32Le(), value = record.U32Le();
  if (magic == kRequestMagic) {
    on_request_(value, std::move(guest.socket));
    return Progress::kDone;
  }
  // Asked again: somebody else may have the desktop since he connected.
  if (magic != kHelloMagic || !IsDesktopUser(guest.peer.process.uid) || value > kLongestHelloName) {
    LogInfo(LOG_QMF, "[{}] invalid client request {}", kTag, magic);
    return Progress::kDone;
  }
  if (!ReadUpTo(guest, kFirstRecord + value, &waiting))
    return waiting ? Progress::kWaiting : Progress::kDone;
  Welcome(guest, value);
  return Progress::kDone;
}

/// True when that many bytes are there. Not one more is taken, since messages may follow.
bool PipeMon::ReadUpTo(Guest& guest, size_t size, bool* waiting) {
  while (guest.received.size() < size) {
    char buffer[kLongestHelloName];
    ssize_t count = recv(guest.socket.get(), buffer,
                         std::min(size - guest.received.size(), sizeof(buffer)), MSG_DONTWAIT);
    if (count > 0) {
      guest.received.append(buffer, count);
      continue;
    }
    if (count < 0 && errno == EINTR) continue;
    *waiting = count < 0 && errno == EAGAIN;
    if (count == 0) LogError(LOG_QMF, "[{}] client close connection", kTag);
    if (count < 0 && !*waiting) LogError(LOG_QMF, "[{}] client data error (-1)!", kTag);
    return false;
  }
  return true;
}

void PipeMon::Welcome(Guest& guest, size_t name_length) {
  // The name is for the log only: the credentials have decided.
  std::string name = guest.received.substr(kFirstRecord, kShownName).c_str();
  LogInfo(LOG_QMF, "[{}] connected({}) recv username:{} size:{}", kTag, guest.socket.get(), name,
          name_length);
  std::string answer;
  PutLe(answer, kHelloMagic, 4);
  PutLe(answer, 0, 4);
  if (send(guest.socket.get(), answer.data(), answer.size(), MSG_NOSIGNAL) < 0)
    LogError(LOG_QMF, "[{}] {} send() failed: {}", kTag, "PipeMon", ErrnoToString(errno));
  OpenPipe(std::move(guest.socket), guest.peer.process);
}

void PipeMon::OpenPipe(UniqueFd socket, const ucred& peer) {
  if (g_PipeMgrs.Get(type_)) {
    LogWarning(LOG_QMF, "[{}] Stop existing pipe {}", kTag, PipeName(type_));
    g_PipeMgrs.Drop(type_);
  }
  auto pipe = std::make_shared<PipeMgr>(type_, std::move(socket), peer, on_message_);
  pipe->Init(0);
  g_PipeMgrs.Set(type_, pipe);  // first, for the answers to its first messages
  if (pipe->Start() != 0) g_PipeMgrs.Drop(type_);
}
