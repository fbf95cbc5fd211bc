#pragma once

#include <string>

#include "desktop/session.h"

/// Start a companion program on the active user's desktop. False when it is not installed
/// or only the login screen is there.
bool LaunchGui(bool hide);
bool LaunchChat(const std::string& abstract_socket_name);

/// Comes before a shell command that waits for programs of the user, which may hang.
constexpr char kTimeLimit[] = "timeout -k 1 10 ";

/// The beginning of a shell command that is to run on the session's desktop: as root, the
/// change to its user with display, authority file and bus address; else empty.
std::string DesktopUserPrefix(const Systemd::Session& session);
/// The same with the bus address alone.
std::string BusUserPrefix(const Systemd::Session& session);
