#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Systemd {

/// One login session as logind and the user's own processes describe it. A plain value:
/// every reader has its own copy. Texts are empty when unknown.
struct Session {
  std::string id;
  std::string seat;
  std::string display;
  std::string xauthority;
  std::string wayland_display;
  uint32_t uid = 0;
  uint32_t gid = 0;
  std::string user;
  std::string home;
  std::string xdg_current_desktop;
  std::string xdg_runtime_dir;
  std::string xdg_session_desktop;
  std::string dbus_session_bus_address;
  std::string service;
  std::string desktop;
  std::string state;
  bool active = false;
  std::string session_class;  // "greeter": the login screen
  std::string session_type;   // "x11", "wayland" or another type of logind

  bool IsGreeter() const { return session_class == "greeter"; }
  /// Whether somebody is logged in there, so that the desktop can be asked for something.
  bool IsUsable() const { return active && !IsGreeter(); }
};

std::vector<std::string> GetSeats();
std::vector<uint32_t> GetUids();
std::vector<std::string> GetSessions();

/// Fills what logind knows of a session and leaves the other fields alone.
void GetSessionInfo(const std::string& id, Session* session);

/// The active session of the first seat that has one; both results are optional. Without
/// one the reason is logged, once until it changes.
bool FindActiveSession(uint32_t* uid, Session* session);

/// A user's graphical session, on a seat or not; only his account when logind knows of none.
Session FindSessionOf(uint32_t uid);

}  // namespace Systemd
