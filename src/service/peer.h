#pragma once

#include <sys/socket.h>

#include "base/unique_fd.h"

/// The process at the other end of a local socket, as the kernel knows it.
struct Peer {
  explicit Peer(const UniqueFd& socket);

  ucred process{.pid = 0, .uid = static_cast<uid_t>(-1), .gid = static_cast<gid_t>(-1)};
  /// The same as this process. So runs the agent, which gets tokens and keys.
  bool is_service_user = false;
  /// Root or the user of the active session; in the on-demand edition who runs it. Such a
  /// program may become a pipe, which answers for the user.
  bool is_desktop_user = false;
  /// A member of the configuration file's group, who may change settings anyway.
  bool is_administrator = false;
};

bool IsDesktopUser(uid_t uid);

/// Whether that program may change what the whole computer belongs to: root's, that of a member of
/// the configuration file's group, or one that polkit authorises. With `may_ask` its user can type
/// a password for the last, which this waits for.
bool MayConfigure(const ucred& process, bool may_ask);
