#include "desktop/screen_lock.h"

#include <future>
#include <vector>

#include "base/logger.h"
#include "base/process.h"
#include "base/text.h"
#include "desktop/launch.h"

namespace {

constexpr const char* kDesktops[] = {"freedesktop", "gnome", "kde", "mate", "cinnamon", "xfce"};
constexpr char kBusCall[] =
    " dbus-send --session --reply-timeout=3000 --print-reply=literal --type=method_call";
constexpr char kUnitySession[] =
    " --dest=com.canonical.Unity /com/canonical/Unity/Session com.canonical.Unity.Session.";

int RunLogged(const char* tag, const std::string& command) {
  int status = System(command);
  LogDebug(LOG_QMF, "[{}] {} -> {}", tag, command, status);
  return status;
}

std::string ScreenSaverCall(const Systemd::Session& session, const std::string& desktop,
                            const char* method) {
  return kTimeLimit + DesktopUserPrefix(session) + kBusCall + " --dest=org." + desktop +
         ".ScreenSaver /org/" + desktop + "/ScreenSaver org." + desktop + ".ScreenSaver." + method;
}

std::string UnityCall(const Systemd::Session& session, const char* method) {
  return kTimeLimit + DesktopUserPrefix(session) + kBusCall + kUnitySession + method;
}

bool IsInstalled(const char* program) {
  return System(std::string("command -v ") + program + " >/dev/null 2>&1") == 0;
}

bool LogindHint(const char* tag, const Systemd::Session& session, const char* hint) {
  if (!session.IsUsable()) return false;
  return RunLogged(tag, "loginctl show-session " + ShellQuote(session.id) + " | grep " + hint +
                            " | grep yes") == 0;
}

}  // namespace

bool LockScreen(const Systemd::Session& session) {
  return ScreenSaverLock(session) || XdgScreenSaverLock(session) || LightDmLock(session);
}

bool ScreenSaverLock(const Systemd::Session& session) {
  if (!session.IsUsable()) return false;
  for (std::string desktop : kDesktops) {
    std::string command = ScreenSaverCall(session, desktop, "Lock");
    if (desktop == "cinnamon") command += " string:\"\"";  // its Lock takes a message
    if (RunLogged("ScreenSaverLock", command) == 0) return true;
  }
  if (RunLogged("ScreenSaverLock", UnityCall(session, "Lock")) == 0) return true;
  LogError(LOG_QMF, "[ScreenSaverLock] Failed to lock screen with screen saver");
  return false;
}

bool XdgScreenSaverLock(const Systemd::Session& session) {
  if (!session.IsUsable() || !IsInstalled("xdg-screensaver")) return false;
  if (RunLogged("XdgScreenSaverLock",
                kTimeLimit + BusUserPrefix(session) + " xdg-screensaver lock") == 0)
    return true;
  LogError(LOG_QMF, "[XdgScreenSaverLock] Failed to lock screen with xdg-screensaver");
  return false;
}

bool LightDmLock(const Systemd::Session& session) {
  if (!session.IsUsable() || session.seat.empty() || !IsInstalled("dm-tool")) return false;
  std::string seat =
      "/org/freedesktop/DisplayManager/Seat" + session.seat.substr(session.seat.size() - 1);
  if (RunLogged("LightDmLock",
                "/usr/bin/env XDG_SEAT_PATH=" + ShellQuote(seat) + " dm-tool lock") == 0)
    return true;
  LogError(LOG_QMF, "[LightDmLock] Failed to lock screen with dm-tool");
  return false;
}

bool GetSessionIdleHint(const Systemd::Session& session) {
  return LogindHint("GetSessionIdleHint", session, "IdleHint");
}

bool GetSessionLockedHint(const Systemd::Session& session) {
  return LogindHint("GetSessionLockedHint", session, "LockedHint");
}

bool GetSessionScreenSaverActive(const Systemd::Session& session) {
  if (!session.IsUsable()) return false;
  std::vector<std::string> queries;
  for (const char* desktop : kDesktops)
    queries.push_back(ScreenSaverCall(session, desktop, "GetActive"));
  queries.push_back(UnityCall(session, "IsLocked"));

  std::vector<std::future<int>> answers;
  for (const std::string& query : queries)
    answers.push_back(std::async(std::launch::async, RunLogged, "GetSessionScreenSaverActive",
                                 query + " 2>/dev/null | grep true"));
  bool active = false;
  for (auto& answer : answers) active |= answer.get() == 0;
  return active;
}

bool GetGnomeScreenSaverActive(const Systemd::Session& session) {
  return session.IsUsable() &&
         RunLogged("GetGnomeScreenSaverActive", ScreenSaverCall(session, "gnome", "GetActive") +
                                                    " 2>/dev/null | grep true") == 0;
}

bool GetXScreenSaverLocked(const Systemd::Session& session) {
  if (!session.IsUsable()) return false;
  std::vector<std::string> lines;
  System(kTimeLimit + DesktopUserPrefix(session) + " xscreensaver-command -time 2>/dev/null",
         &lines);
  for (const std::string& line : lines)
    if (line.find("locked") != std::string::npos) return true;
  return false;
}
