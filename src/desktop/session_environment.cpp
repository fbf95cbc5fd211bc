// How the monitor finds the way to the active user's desktop: logind does not know the
// display's authority file, the bus or the runtime directory, but the user's own processes
// carry them in their environment.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <optional>
#include <sstream>
#include <utility>

#include "base/logger.h"
#include "base/process.h"
#include "base/quit_flag.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/within.h"
#include "desktop/active_session_monitor.h"
#include "desktop/x_connect.h"

namespace Systemd {
namespace {

using std::chrono::steady_clock;

/// A user may name any number of displays, each of which takes seconds to fail.
constexpr std::chrono::seconds kSearchLimit{10};
/// For a file of his, or what a process of his tells.
constexpr std::chrono::seconds kReadLimit{1};
constexpr size_t kLongestEnvironment = 1 << 20;
constexpr size_t kMostAtOnce = 8 << 20;

/// Where the processes of a graphical session are listed, over the systemd versions and
/// desktops; {0}: user id, {1}: session id, {2}: session type.
constexpr const char* kProcessLists[] = {
    "unified/user.slice/user-{0}.slice/user@{0}.service/session_.slice/org.gnome.Shell@{2}.service",
    "user.slice/user-{0}.slice/user@{0}.service/session_.slice/org.gnome.Shell@{2}.service",
    "user.slice/user-{0}.slice/session-{1}.scope",
    "user.slice/user-{0}.slice/user@{0}.service/app.slice/dbus.service",
    "user.slice/user-{0}.slice/user@{0}.service/session.slice/org.gnome.Shell@{2}.service",
    "user.slice/user-{0}.slice/user@{0}.service/session.slice/user@example.com",
    "user.slice/user-{0}.slice/user@{0}.service/session.slice/dbus.service",
    "user.slice/user-{0}.slice/user@{0}.service/session.slice/plasma-kwin_wayland.service",
    "user.slice/user-{0}.slice/user@{0}.service/session.slice/xdg-desktop-portal.service",
    "systemd/user.slice/user-{0}.slice/session-{1}.scope",
    "user.slice/user-{0}.slice/user@{0}.service/gnome-shell-{2}.service",
    "systemd/user.slice/user-{0}.slice/user@{0}.service/gnome-shell-{2}.service",
};

/// A variable that all processes vote on, and the field that takes the winner.
struct Variable {
  using Field = std::string Session::*;

  const char* prefix;
  Field field;
  std::map<std::string, int> votes;
  std::string vote;  // of the process that is being read; it has only one

  /// The most frequent value, the first in byte order among equals.
  void Elect(Session* session) const {
    int most = 0;
    for (const auto& [value, count] : votes) {
      if (count <= most) continue;
      most = count;
      session->*field = value;
    }
  }
};

std::optional<std::string> After(const std::string& entry, const char* prefix) {
  if (!entry.starts_with(prefix)) return std::nullopt;
  return entry.substr(strlen(prefix));
}

std::string PathIfExists(const std::string& path) {
  std::error_code error;
  return std::filesystem::exists(path, error) ? path : "";
}

/// The same on a disk of that user's, which may hang.
std::string UsersPathIfExists(uid_t user, const std::string& path) {
  return Within(3 * kReadLimit, user, path, [path] { return PathIfExists(path); });
}

/// The real user id of a process; nothing when it has ended.
std::optional<uint32_t> ProcessUid(const std::string& pid) {
  std::ifstream status("/proc/" + pid + "/status");
  for (std::string line; std::getline(status, line);) {
    auto text = After(line, "Uid:\t");
    uint32_t uid = 0;
    if (text && std::from_chars(text->data(), text->data() + text->size(), uid).ec == std::errc())
      return uid;
  }
  return std::nullopt;
}

/// Only the beginning: the user chooses where it ends.
std::string ReadEnvironment(const std::string& pid) {
  const UniqueFd file(open(("/proc/" + pid + "/environ").c_str(), O_RDONLY | O_CLOEXEC));
  const auto bytes = std::make_unique_for_overwrite<char[]>(kLongestEnvironment);
  const ssize_t size = read(file.get(), bytes.get(), kLongestEnvironment);
  return std::string(bytes.get(), static_cast<size_t>(std::max<ssize_t>(size, 0)));
}

/// The environments of a user's processes, by process id. Reading one may hang: it is empty then.
class Environments {
 public:
  /// All at once if none of them hangs: a thread for each takes long on a busy machine.
  Environments(uid_t user, const std::string& list) : user_(user) {
    known_ = Within(kReadLimit, user, list, [list] {
      std::map<std::string, std::string> known;
      std::ifstream processes(list);
      size_t size = 0;
      for (std::string pid; size < kMostAtOnce && std::getline(processes, pid);)
        size += (known[pid] = ReadEnvironment(pid)).size();
      return known;
    });
  }
  std::string Of(const std::string& pid) {
    if (const auto found = known_.find(pid); found != known_.end()) return found->second;
    return Within(kReadLimit, user_, "environment of " + pid,
                  [pid] { return ReadEnvironment(pid); });
  }

 private:
  const uid_t user_;
  std::map<std::string, std::string> known_;
};

/// Whether somebody else has the seat by now. He shall not wait for the displays of that user.
bool HasLeft(uint32_t user) {
  uint32_t active = user;
  return FindActiveSession(&active, nullptr) && active != user;
}

void ForgetDisplay() {
  UnsetProcessEnv("DISPLAY");
  UnsetProcessEnv("XAUTHORITY");
}

}  // namespace

bool ActiveSessionMonitor::SetupSessionEnv() {
  Session& s = session_;
  Log(LOG_QMF, search_level_,
      "[Systemd] Systemd session {}'s type = {}, class = {}, user = {} ({}), DISPLAY = {}, "
      "service = {}, desktop = {}",
      s.id, s.session_type, s.session_class, s.user, s.uid, s.display, s.service, s.desktop);
  if (geteuid() != 0) {
    SetDisplayLimits({.server = geteuid()});
    s.xdg_runtime_dir = GetProcessEnv("XDG_RUNTIME_DIR").value_or("");
    return true;
  }

  xcb_.Disconnect();
  ForgetDisplay();
  DisplayLimits limits = {.server = s.uid};
  // The login screen's programs are the system's own, and some keys of theirs are root's.
  if (!s.IsGreeter())
    limits.reader = UserAccount::Find(s.uid).value_or(
        UserAccount{.uid = s.uid, .gid = s.gid, .groups = {s.gid}});
  SetDisplayLimits(limits);
  SearchEnvFromCgroups();
  // A server whose only client leaves resets itself and refuses others meanwhile: keep what stands.
  bool connected = xcb_.Connected();

  if (auto forced = Registry::Instance().ReadString("ForceDisplay"); !forced.empty()) {
    Log(LOG_QMF, search_level_, "[Systemd] Forcing DISPLAY = {}", forced);
    s.display = forced;
    connected = false;
    limits = {};  // root chose it, whoever runs it
  }
  if (auto forced = Registry::Instance().ReadString("ForceXauthority"); !forced.empty()) {
    Log(LOG_QMF, search_level_, "[Systemd] Forcing XAUTHORITY = {}", forced);
    s.xauthority = forced;
    connected = false;
    limits.reader.reset();
  }
  if (!connected) {
    ForgetDisplay();
    SetDisplayLimits(limits);
  }
  if (!s.xauthority.empty()) SetProcessEnv("XAUTHORITY", s.xauthority);

  if (!connected && (s.display.empty() || !xcb_.Connect(s.display))) {
    if (search_level_ == spdlog::level::info)
      LogError(LOG_QMF, "[Systemd] Failed to connect X server of user {} ({})!", s.user, s.uid);
    search_level_ = spdlog::level::trace;
    s.display.clear();
    s.xauthority.clear();
    ForgetDisplay();
    return false;
  }
  LogInfo(LOG_QMF, "[Systemd] Set env DISPLAY = {}, XAUTHORITY = {} for {} ({})", s.display,
          s.xauthority, s.user, s.uid);
  SetProcessEnv("DISPLAY", s.display);
  return true;
}

void ActiveSessionMonitor::SearchEnvFromCgroups() {
  const auto deadline = steady_clock::now() + kSearchLimit;
  for (const char* pattern : kProcessLists) {
    std::string group =
        fmt::format(fmt::runtime(pattern), session_.uid, session_.id, session_.session_type);
    if (SearchEnvFromProcesses("/sys/fs/cgroup/" + group + "/cgroup.procs", deadline)) return;
  }
}

bool ActiveSessionMonitor::SearchEnvFromProcesses(const std::string& path,
                                                  steady_clock::time_point deadline) {
  if (steady_clock::now() > deadline || PathIfExists(path).empty()) return false;
  LogTrace(LOG_QMF, "[Systemd] Searching env vars from processes in {}", path);

  Session& s = session_;
  for (auto field : {&Session::display, &Session::xauthority, &Session::dbus_session_bus_address,
                     &Session::xdg_runtime_dir, &Session::xdg_current_desktop})
    (s.*field).clear();
  xcb_.Disconnect();
  ForgetDisplay();

  std::array<Variable, 5> variables = {{
      {"WAYLAND_DISPLAY=", &Session::wayland_display, {}},
      {"DBUS_SESSION_BUS_ADDRESS=", &Session::dbus_session_bus_address, {}},
      {"XDG_RUNTIME_DIR=", &Session::xdg_runtime_dir, {}},
      {"XDG_CURRENT_DESKTOP=", &Session::xdg_current_desktop, {}},
      {"XDG_SESSION_DESKTOP=", &Session::xdg_session_desktop, {}},
  }};
  bool connected = false, any = false;
  const auto soon = steady_clock::now() + std::chrono::milliseconds(500);
  Environments environments(s.uid, path);
  std::ifstream processes(path);
  for (std::string pid; std::getline(processes, pid);) {
    if (pid.empty()) continue;
    any = true;
    // The login screen's processes belong to several system users.
    if (!s.IsGreeter()) {
      if (auto uid = ProcessUid(pid); uid && *uid != s.uid) {
        LogTrace(LOG_QMF, "[Systemd] Skip PID {} with UID {}", pid, *uid);
        continue;
      }
    }

    const auto now = steady_clock::now();
    // Viewers' sessions, which end with the service, wait for this search.
    if (now > deadline || g_QuitRequested || (now > soon && HasLeft(s.uid))) break;
    std::string display, xauthority;
    std::istringstream environment(environments.Of(pid));
    for (std::string entry; std::getline(environment, entry, '\0');) {
      if (entry.size() > PATH_MAX) continue;  // no path is that long
      if (!connected) {
        if (auto value = After(entry, "DISPLAY=")) display = *value;
        if (auto value = After(entry, "XAUTHORITY=")) xauthority = *value;
      }
      for (Variable& variable : variables)
        if (auto value = After(entry, variable.prefix); value && !value->empty())
          variable.vote = *value;
    }
    for (Variable& variable : variables)
      if (!variable.vote.empty()) ++variable.votes[std::exchange(variable.vote, "")];
    if (display.empty()) continue;
    LogTrace(LOG_QMF, "[Systemd] PID {} has DISPLAY={}, XAUTHORITY={}", pid, display, xauthority);

    connected = TryDisplay(display, xauthority);
  }
  if (!any) return false;

  for (const Variable& variable : variables) variable.Elect(&s);
  if (s.xdg_runtime_dir.empty() && !s.home.empty())
    s.xdg_runtime_dir = UsersPathIfExists(s.uid, "/run/user/" + std::to_string(s.uid));
  Log(LOG_QMF, search_level_,
      "[Systemd] X server {}connected, DISPLAY={}, XAUTHORITY={}, WAYLAND_DISPLAY={}, "
      "XDG_RUNTIME_DIR={}, DBUS_SESSION_BUS_ADDRESS={}, XDG_CURRENT_DESKTOP={}, "
      "XDG_SESSION_DESKTOP={}",
      connected ? "" : "not ", s.display, s.xauthority, s.wayland_display, s.xdg_runtime_dir,
      s.dbus_session_bus_address, s.xdg_current_desktop, s.xdg_session_desktop);
  return connected;
}

bool ActiveSessionMonitor::TryDisplay(const std::string& display, std::string xauthority) {
  if (session_.session_type == "wayland") AllowLocalRootConnectXServer(display, xauthority);
  if (xauthority.empty() && !session_.home.empty())
    xauthority = UsersPathIfExists(session_.uid, session_.home + "/.Xauthority");
  SetProcessEnv("DISPLAY", display);
  SetProcessEnv("XAUTHORITY", xauthority);
  if (!xcb_.Connect()) {
    ForgetDisplay();
    return false;
  }
  session_.display = display;
  session_.xauthority = xauthority;
  return true;
}

void ActiveSessionMonitor::AllowLocalRootConnectXServer(const std::string& display,
                                                        const std::string& xauthority) {
  if (geteuid() != 0 || session_.user.empty() || display.empty()) {
    LogError(LOG_QMF,
             "[Systemd] AllowLocalRootConnectXServer() abort! user = {}, display = {}, "
             "geteuid() = {}",
             session_.user, display, geteuid());
    return;
  }
  // The user's server may hang, and the next user wait meanwhile.
  std::string command = "timeout -k 1 6 runuser -u " + ShellQuote(session_.user) +
                        " -- /usr/bin/env DISPLAY=" + ShellQuote(display) +
                        " XAUTHORITY=" + ShellQuote(xauthority) +
                        " xhost +si:localuser:root > /dev/null 2>&1";
  int status = System(command);
  LogInfo(LOG_QMF, "[Systemd] {} => {}", command, status);
}

}  // namespace Systemd
