#include "screencast/portal_manager.h"

#include <sys/socket.h>

#include <cerrno>
#include <filesystem>
#include <utility>
#include <vector>

#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"
#include "desktop/active_session_monitor.h"
#include "desktop/launch.h"
#include "pipe/abstract_socket.h"
#include "screencast/shared_memory.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "PortalManager";
constexpr char kTokenKey[] = "PortalScreencastRestoreToken";
constexpr size_t kLongestToken = 4096;
constexpr auto kConnectLimit = 10s;
constexpr auto kConnectRetry = 200ms;
constexpr auto kStartRetry = 1s;

}  // namespace

PortalManager::PortalManager(std::string program)
    : program_(!program.empty() ? std::move(program)
                                : GetExeDir() + (IsKivEdition() ? "/QMPortalKIV" : "/QMPortal")),
      unit_(std::filesystem::path(program_).filename()),
      session_(Systemd::ActiveSessionMonitor::Instance().GetActiveSession()) {}

PortalManager::~PortalManager() {
  LogInfo(LOG_QMF, "[{}] Stop", kTag);
  Abandon();
  Disconnect();
  if (reader_.joinable()) reader_.join();
  if (started_) CleanUp();
}

bool PortalManager::Pause(std::chrono::milliseconds time) const {
  for (const auto end = std::chrono::steady_clock::now() + time;
       !abandoned_ && std::chrono::steady_clock::now() < end;)
    std::this_thread::sleep_for(50ms);
  return !abandoned_;
}

bool PortalManager::Start() {
  LogInfo(LOG_QMF, "[{}] Start", kTag);
  for (int attempt = 0; attempt < 2 && !abandoned_; ++attempt) {
    started_ = true;
    const bool running = RunUnit();
    if (running && Connect()) return true;
    CleanUp();
    if (running) return false;
    Pause(kStartRetry);
  }
  return false;
}

bool PortalManager::RunUnit() {
  std::error_code ignored;
  if (!std::filesystem::exists(program_, ignored)) {
    LogError(LOG_QMF, "[{}] {} does not exist", kTag, program_);
    return false;
  }
  // A program that hangs must not hold up the end of a session.
  std::string command = "systemd-run --property=TimeoutStopSec=3 --unit=" + ShellQuote(unit_);
  if (IsKivEdition()) {
    command += " --user";
  } else {
    command += fmt::format(" --uid={} --gid={}", session_.uid, session_.gid);
    const std::pair<const char*, const std::string&> environment[] = {
        {"WAYLAND_DISPLAY", session_.wayland_display},
        {"XDG_RUNTIME_DIR", session_.xdg_runtime_dir},
        {"DISPLAY", session_.display},
        {"XAUTHORITY", session_.xauthority},
        {"DBUS_SESSION_BUS_ADDRESS", session_.dbus_session_bus_address},
        {"XDG_CURRENT_DESKTOP", session_.xdg_current_desktop},
        {"XDG_SESSION_DESKTOP", session_.xdg_session_desktop}};
    for (const auto& [name, value] : environment)
      command += " -E " + ShellQuote(fmt::format("{}={}", name, value));
  }
  command += " " + ShellQuote(program_) + " 2>&1";
  LogInfo(LOG_QMF, "[{}] \"{}\"", kTag, command);
  std::vector<std::string> output;
  const int status = System(command, &output);
  if (status == 0) return true;
  LogError(LOG_QMF, "[{}] \"{}\" -> {}", kTag, command, status);
  for (const std::string& line : output) LogError(LOG_QMF, "[{}] {}", kTag, line);
  return false;
}

bool PortalManager::Systemctl(const char* verb, bool log_output) {
  const std::string command = fmt::format("{}systemctl {}{} {} 2>&1", kTimeLimit,
                                          IsKivEdition() ? "--user " : "", verb, ShellQuote(unit_));
  std::vector<std::string> output;
  const int status = System(command, &output);
  LogInfo(LOG_QMF, "[{}] \"{}\" -> {}", kTag, command, status);
  if (log_output)
    for (const std::string& line : output) LogInfo(LOG_QMF, "[{}] {}", kTag, line);
  return status == 0;
}

void PortalManager::CleanUp() {
  Systemctl("status", true);
  Systemctl("stop");
  Systemctl("reset-failed");
  SharedMemory::RemoveStale();
}

bool PortalManager::Connect() {
  const AbstractAddress address(program_);
  const auto end = std::chrono::steady_clock::now() + kConnectLimit;
  while (Pause(kConnectRetry) && std::chrono::steady_clock::now() < end) {
    UniqueFd socket = NewUnixSocket();
    const timeval limit = {.tv_sec = 1};  // bounds the connect as well
    setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    ucred peer{};
    socklen_t size = sizeof peer;
    if (connect(socket.get(), address.get(), address.size) != 0 ||
        getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) {
      LogDebug(LOG_QMF, "[{}] {}", kTag, ErrnoToString(errno));
      continue;
    }
    if (peer.uid != session_.uid) {
      LogError(LOG_QMF, "[{}] {} belongs to user {}", kTag, program_, peer.uid);
      continue;
    }
    LogInfo(LOG_QMF, "[{}] Connected {}", kTag, program_);
    socket_ = std::move(socket);
    connected_ = true;
    reader_ = std::thread(&PortalManager::Read, this);
    return true;
  }
  LogError(LOG_QMF, "[{}] Failed connecting {}", kTag, program_);
  return false;
}

void PortalManager::Disconnect() {
  if (!connected_.exchange(false)) return;
  LogInfo(LOG_QMF, "[{}] Disconnect", kTag);
  shutdown(socket_.get(), SHUT_RDWR);
}

bool PortalManager::Send(PortalCmd command, int32_t number, const std::string& argument) {
  const std::string message = PortalMessage(command, number, argument);
  std::lock_guard lock(send_mutex_);
  if (!connected_) return false;
  // Commands are few and short: a program that leaves no room for one has stopped reading.
  const ssize_t sent =
      send(socket_.get(), message.data(), message.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
  if (sent == static_cast<ssize_t>(message.size())) return true;
  LogError(LOG_QMF, "[{}] Failed sending command {} ({}): {}", kTag, int{command}, number,
           sent < 0 ? ErrnoToString(errno) : "no room");
  Disconnect();
  return false;
}

bool PortalManager::SendStart(int32_t monitor) {
  return Send(START, monitor, Registry::Instance().ReadString(kTokenKey, "", TokenGroup()));
}
bool PortalManager::SendStop() { return Send(STOP, 0); }
bool PortalManager::SendSwitchMonitor(int32_t monitor) { return Send(SWITCH_MONITOR, monitor); }
bool PortalManager::SendShowCursor(bool show) { return Send(SHOW_CURSOR, show); }

bool PortalManager::SendSetMonitorResolution(const PortalResolution& resolution) {
  return !resolution.output.empty() && resolution.width != 0 && resolution.height != 0 &&
         resolution.refresh_rate != 0 && Send(SET_MONITOR_RESOLUTION, 0, resolution.Pack());
}

const char* PortalManager::TokenGroup() const {
  return session_.user.empty() ? "DEFAULT" : session_.user.c_str();
}

PortalLayout PortalManager::layout() const {
  std::lock_guard lock(layout_mutex_);
  return layout_;
}

void PortalManager::Read() {
  SetThreadName("portal");
  char header[PortalMsgHeader::kSize];
  while (Receive(header, sizeof header)) {
    ByteReader reader(header, sizeof header);
    const uint16_t news = reader.U16Le();
    reader.Skip(6);
    const uint32_t size = reader.U32Le();
    std::string argument(size <= PortalMsgHeader::kLargestArgument ? size : 0, '\0');
    if (!Receive(argument.data(), argument.size())) break;
    if (OnMessage(news, argument)) continue;
    LogError(LOG_QMF, "[{}] on_recv() failed", kTag);
    return Disconnect();
  }
  connected_ = false;
  if (abandoned_) return;
  LogInfo(LOG_QMF, "[{}] Disconnected", kTag);
  Disconnected();
}

bool PortalManager::Receive(void* data, size_t size) {
  if (size == 0) return true;
  ssize_t count;
  do {
    count = recv(socket_.get(), data, size, MSG_WAITALL);
  } while (count < 0 && errno == EINTR);
  return count == static_cast<ssize_t>(size);
}

bool PortalManager::OnMessage(uint16_t news, const std::string& argument) {
  if (news > UPDATE_RESTORE_TOEKN) LogError(LOG_QMF, "[{}] Unknown CMD: {}", kTag, news);
  if (news > UPDATE_RESTORE_TOEKN || argument.empty()) return false;
  if (news == UPDATE_RESTORE_TOEKN) {
    SaveToken(argument);
    return true;
  }
  const std::string text = argument.c_str();
  LogInfo(LOG_QMF, "[{}] MONITOR_LAYOUT =\n{}", kTag, text);
  {
    std::lock_guard lock(layout_mutex_);
    if (!layout_.Update(text)) {
      LogError(LOG_QMF, "[{}] Failed parsing monitor layout", kTag);
      return true;
    }
  }
  MonitorLayoutChanged();
  return true;
}

void PortalManager::SaveToken(const std::string& token) {
  const bool saved = token.size() <= kLongestToken &&
                     Registry::Instance().WriteString(kTokenKey, token, TokenGroup());
  if (saved)
    LogInfo(LOG_QMF, "[{}] Saved restore_token({})", kTag, token.size());
  else
    LogError(LOG_QMF, "[{}] Error saving restore_token({})", kTag, token.size());
}
