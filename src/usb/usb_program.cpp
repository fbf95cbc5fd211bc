// The program `QMUsb` and the link to it.
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/process.h"
#include "usb/remote_usb_manager.h"

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kTag[] = "RemoteUsbManager";
constexpr size_t kLargestBody = 20 << 20;
constexpr auto kProgramLimit = 3s;  // to listen, and to end
constexpr auto kProgramPoll = 100ms;
constexpr long kSendTimeout = 10;  // seconds

int LogLevel() {
  int level = 0;
  while (level < spdlog::level::off && !ShouldLog(LOG_QMF, level)) ++level;
  return level;
}

}  // namespace

CRemoteUSBManager::CRemoteUSBManager(std::shared_ptr<BoostAsio> pool, Links links,
                                     std::string program)
    : pool_(std::move(pool)),
      links_(std::move(links)),
      program_(std::move(program)),
      ping_timer_(*pool_) {}

CRemoteUSBManager::~CRemoteUSBManager() { Stop(); }

bool CRemoteUSBManager::IsInstalled() const { return access(program_.c_str(), X_OK) == 0; }

bool CRemoteUSBManager::Start() {
  std::lock_guard lock(lifecycle_mutex_);
  if (const auto link = connection(); link && link->connected()) return true;
  EndProgram();  // the link was lost, or never came about
  KillStalePrograms();
  init_state_ = InitState::Unknown;
  pid_ = Spawn(program_, {"--log_level", std::to_string(LogLevel())}, {});
  if (pid_ < 0) {
    LogError(LOG_QMF, "[{}] Failed to fork for QMUsb", kTag);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] Start, QMUsb PID: {}", kTag, pid_);
  return Connect();
}

void CRemoteUSBManager::Stop() {
  std::lock_guard lock(lifecycle_mutex_);
  const bool running = pid_ > 0;
  EndProgram();
  if (running) LogInfo(LOG_QMF, "[{}] Stopped", kTag);
}

/// One of a service that was killed would keep the socket's name.
void CRemoteUSBManager::KillStalePrograms() {
  std::error_code error;
  for (fs::directory_iterator entry("/proc", error), end; !error && entry != end;
       entry.increment(error)) {
    // All else about a process may keep its readers waiting, if its user wants that.
    std::error_code ignored;
    const std::string file = fs::read_symlink(entry->path() / "exe", ignored);
    if (file != program_ && file != program_ + " (deleted)") continue;  // the latter by an update
    const pid_t pid = std::atoi(entry->path().filename().c_str());
    struct stat status{};
    if (pid <= 0 || stat(entry->path().c_str(), &status) != 0 || status.st_uid != geteuid())
      continue;
    LogInfo(LOG_QMF, "[{}] kill QMUsb \"{}\" => {}", kTag, pid, kill(pid, SIGKILL));
  }
}

bool CRemoteUSBManager::ProgramEnded() {
  int status = 0;
  if (waitpid(pid_, &status, WNOHANG) == 0) return false;
  LogDebug(LOG_QMF, "[{}] QMUsb ({}) {} {}", kTag, pid_,
           WIFSIGNALED(status) ? "killed by signal" : "exited with",
           WIFSIGNALED(status) ? WTERMSIG(status) : WEXITSTATUS(status));
  pid_ = -1;
  return true;
}

bool CRemoteUSBManager::Connect() {
  auto link = std::make_shared<SocketConnection>();
  const auto deadline = steady_clock::now() + kProgramLimit;
  bool connected = false;
  do {
    std::this_thread::sleep_for(kProgramPoll);
    if (ProgramEnded()) break;
    connected = link->ConnectAbstract(this, program_, 0, kSendTimeout, geteuid());
  } while (!connected && steady_clock::now() < deadline);
  if (!connected) {
    LogError(LOG_QMF, "[{}] QMUsb not connected", kTag);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] QMUsb connected", kTag);
  {
    std::lock_guard lock(connection_mutex_);
    connection_ = std::move(link);
  }
  if (!SendCommand(CMD_INIT)) return false;
  SendVhciPing();
  return true;
}

bool CRemoteUSBManager::AwaitProgram() {
  if (init_state_ == InitState::Unknown && !Start()) return false;
  const auto deadline = steady_clock::now() + kProgramLimit;
  while (init_state_ == InitState::Unknown && steady_clock::now() < deadline)
    std::this_thread::sleep_for(kProgramPoll);
  return init_state_ == InitState::Success;
}

void CRemoteUSBManager::EndProgram() {
  std::shared_ptr<SocketConnection> link;
  {
    std::lock_guard lock(connection_mutex_);
    link.swap(connection_);
  }
  ping_timer_.Cancel();
  if (link) link->Close();  // wakes who sends
  link.reset();
  if (pid_ <= 0) return;
  kill(pid_, SIGINT);
  const auto deadline = steady_clock::now() + kProgramLimit;
  while (!ProgramEnded()) {
    if (steady_clock::now() > deadline) {
      LogError(LOG_QMF, "[{}] Forcekill QMUsb ({})", kTag, pid_);
      kill(pid_, SIGKILL);
      waitpid(pid_, nullptr, 0);
      pid_ = -1;
      return;
    }
    std::this_thread::sleep_for(kProgramPoll);
  }
}

std::shared_ptr<SocketConnection> CRemoteUSBManager::connection() {
  std::lock_guard lock(connection_mutex_);
  return connection_;
}

void CRemoteUSBManager::SendVhciPing() {
  ping_timer_.Arm(1s, [weak = weak_from_this()] {
    const auto live = weak.lock();
    if (!live || !live->connection()) return;
    if (live->SendCommand(CMD_PING)) return live->SendVhciPing();
    LogError(LOG_QMF, "[{}] SendVhciPing() failed", kTag);
  });
}

bool CRemoteUSBManager::SendCommand(Command command, const std::string& hardware_id) {
  OrderedJson json = {{"cmd", static_cast<int>(command)}};
  if (!hardware_id.empty()) json["hardware_id"] = hardware_id;
  const std::string text = json.dump(-1, ' ', false, OrderedJson::error_handler_t::replace);
  return SendToVhci(FRAME_JSON, text.c_str(), text.size() + 1);
}

bool CRemoteUSBManager::SendToVhci(uint8_t type, const void* body, size_t size) {
  const auto link = connection();
  if (!link) {
    LogError(LOG_QMF, "[{}] [VHCI] No connection", kTag);
    return false;
  }
  if (!body || size == 0 || size > kLargestBody) {
    LogError(LOG_QMF, "[{}] [VHCI] Invalid data", kTag);
    return false;
  }
  std::string header(1, static_cast<char>(type));
  PutLe(header, size, 4);
  std::unique_lock lock(send_mutex_);
  const bool sent = link->Send(header.data(), header.size(), MSG_MORE) && link->Send(body, size, 0);
  lock.unlock();
  if (!sent) OnDisconnected();
  return sent;
}

void CRemoteUSBManager::OnSocketData(SocketConnection*, uint8_t type, const void* data,
                                     uint32_t length) {
  if (length > kLargestBody) {
    LogError(LOG_QMF, "[{}] [VHCI] Frame of {} bytes refused", kTag, length);
  } else if (type == FRAME_DEVICE_DATA) {
    ForwardVhciData(data, length);
  } else if (type == FRAME_JSON) {
    const std::string text = ByteReader(data, length).Text();
    if (const auto reply = ParseJson(text)) return HandleReply(*reply);
    LogError(LOG_QMF, "[{}] [VHCI] Unknown cmd \"{}\"", kTag, text);
  }
}

void CRemoteUSBManager::OnSocketError(SocketConnection* connection, int) {
  connection->Close();
  OnDisconnected();
}

void CRemoteUSBManager::HandleReply(const Json& reply) {
  const Json& code = JsonMember(reply, "result");
  const int result = code.is_null() ? -1 : JsonToInt(code);
  const std::string hardware_id = JsonToString(JsonMember(reply, "hardware_id"));
  switch (JsonToInt(JsonMember(reply, "cmd"))) {
    case RETURN_INIT:
      init_state_ = result < 0 ? InitState::Failed : InitState::Success;
      return LogInfo(LOG_QMF, "[{}] [VHCI] RETURN_INIT, result = {}", kTag, result);
    case RETURN_ATTACH:
      return OnAttached(hardware_id, result);
    case RETURN_DETACH:
      return OnDetached(hardware_id, result);
  }
}
