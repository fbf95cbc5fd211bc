#include "desktop/launch.h"

#include <unistd.h>

#include <filesystem>

#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"
#include "desktop/active_session_monitor.h"

namespace {

/// Path of a companion program, empty when it is not installed.
std::string FindProgram(const char* name, const char* tag, const char* label) {
  std::string program = GetExeDir() + "/" + name;
  std::error_code error;
  if (std::filesystem::exists(program, error)) return program;
  if (!error) error = std::make_error_code(std::errc::no_such_file_or_directory);
  LogError(LOG_QMF, "[{}] Failed launching {}: {}", tag, label, ErrnoToString(error));
  return "";
}

std::string UserPrefix(const Systemd::Session& session, bool with_display) {
  if (geteuid() != 0) return "";
  std::string prefix = "runuser -u " + ShellQuote(session.user) + " -- /usr/bin/env";
  if (with_display) {
    prefix += " DISPLAY=" + ShellQuote(session.display);
    prefix += " XAUTHORITY=" + ShellQuote(session.xauthority);
  }
  return prefix + " DBUS_SESSION_BUS_ADDRESS=" + ShellQuote(session.dbus_session_bus_address);
}

}  // namespace

std::string DesktopUserPrefix(const Systemd::Session& session) { return UserPrefix(session, true); }

std::string BusUserPrefix(const Systemd::Session& session) { return UserPrefix(session, false); }

bool LaunchGui(bool hide) {
  auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  std::string program = FindProgram("QMStreamer", "LaunchGui", "GUI");
  if (program.empty()) return false;
  if (session.IsGreeter()) {
    LogError(LOG_QMF, "[LaunchGui] GUI unavailable on greeter!");
    return false;
  }
  std::string command = DesktopUserPrefix(session) + " HIDE_WINDOW=" + (hide ? "1" : "0") + " " +
                        ShellQuote(program) + " &";
  LogInfo(LOG_QMF, "[LaunchGui] {}", command);
  System(command);
  return true;
}

bool LaunchChat(const std::string& abstract_socket_name) {
  LogDebug(LOG_QMF, "[LaunchChat] LaunchChat() abstract_socket_path = {}", abstract_socket_name);
  auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  std::string program =
      FindProgram(IsKivEdition() ? "QMChatKIV" : "QMChat", "LaunchChat", "QMChat");
  if (program.empty() || session.IsGreeter()) return false;

  std::string command = DesktopUserPrefix(session) + " " + ShellQuote(program);
  if (!abstract_socket_name.empty()) command += " -s " + ShellQuote(abstract_socket_name);
  // A unit of its own keeps the window open when the service restarts.
  if (geteuid() == 0) command = "systemd-run env LANG=C /bin/sh -c " + ShellQuote(command);
  command += " &";
  LogInfo(LOG_QMF, "[LaunchChat] {}", command);
  System(command);
  return true;
}
