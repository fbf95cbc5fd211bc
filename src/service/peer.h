#pragma once

#include <sys/types.h>

#include "base/unique_fd.h"

/// The process at the other end of a local socket, as the kernel knows it.
struct Peer {
  explicit Peer(const UniqueFd& socket);

  uid_t uid = -1;
  /// Root or the user of the active session; in the on-demand edition who runs it. Such a
  /// program may become a pipe, which answers for the user and may receive tokens.
  bool is_desktop_user = false;
  /// A member of the configuration file's group, who may change settings anyway.
  bool is_administrator = false;
};

bool IsDesktopUser(uid_t uid);
