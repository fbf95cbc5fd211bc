// How the monitor finds the way to the active user's desktop: logind does not know the
// display's authority file, the bus or the runtime directory, but the user's own processes
// carry them in their environment.

#include <unistd.h>

#include <array>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>

#include "base/logger.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"
#include "desktop/active_session_monitor.h"
#include "desktop/launch.h"
#include "desktop/x_connect.h"

namespace Systemd {
namespace {

using std::chrono::steady_clock;

/// A user may name any number of displays, each of which takes seconds to fail.
constexpr std::chrono::seconds kSearchLimit{10};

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
  if (PathIfExists(path).empty()) return false;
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

    std::string display, xauthority;
    std::ifstream environment("/proc/" + pid + "/environ");
    for (std::string entry; std::getline(environment, entry, '\0');) {
      if (!connected) {
        if (auto value = After(entry, "DISPLAY=")) display = *value;
        if (auto value = After(entry, "XAUTHORITY=")) xauthority = *value;
      }
      for (Variable& variable : variables)
        if (auto value = After(entry, variable.prefix); value && !value->empty())
          ++variable.votes[*value];
    }
    if (display.empty() || steady_clock::now() > deadline) continue;
    LogTrace(LOG_QMF, "[Systemd] PID {} has DISPLAY={}, XAUTHORITY={}", pid, display, xauthority);

    connected = TryDisplay(display, xauthority);
  }
  if (!any) return false;

  for (const Variable& variable : variables) variable.Elect(&s);
  if (s.xdg_runtime_dir.empty() && !s.home.empty())
    s.xdg_runtime_dir = PathIfExists("/run/user/" + std::to_string(s.uid));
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
    xauthority = PathIfExists(session_.home + "/.Xauthority");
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
  std::string command = kTimeLimit + ("runuser -u " + ShellQuote(session_.user)) +
                        " -- /usr/bin/env DISPLAY=" + ShellQuote(display) +
                        " XAUTHORITY=" + ShellQuote(xauthority) +
                        " xhost +si:localuser:root > /dev/null 2>&1";
  int status = System(command);
  LogInfo(LOG_QMF, "[Systemd] {} => {}", command, status);
}

}  // namespace Systemd
