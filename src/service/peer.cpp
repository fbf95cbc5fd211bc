#include "service/peer.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/paths.h"
#include "desktop/active_session_monitor.h"

namespace {

bool IsInConfigGroup(const UniqueFd& socket, gid_t main_group) {
  struct stat config = {};
  if (stat((GetExeDir() + "/config/global.conf").c_str(), &config) != 0) return false;
  if (main_group == config.st_gid) return true;
  socklen_t size = 0;
  getsockopt(socket.get(), SOL_SOCKET, SO_PEERGROUPS, nullptr, &size);  // tells the size
  std::vector<gid_t> groups(size / sizeof(gid_t));
  if (groups.empty() ||
      getsockopt(socket.get(), SOL_SOCKET, SO_PEERGROUPS, groups.data(), &size) != 0)
    return false;
  return std::find(groups.begin(), groups.end(), config.st_gid) != groups.end();
}

}  // namespace

bool IsDesktopUser(uid_t uid) {
  if (uid == 0 || uid == geteuid()) return true;
  if (IsKivEdition()) return false;
  if (uid == Systemd::ActiveSessionMonitor::Instance().ActiveUid()) return true;
  // That is up to a second old: he may just have logged in.
  uint32_t active = 0;
  return Systemd::FindActiveSession(&active, nullptr) && uid == active;
}

Peer::Peer(const UniqueFd& socket) {
  ucred credentials{};
  socklen_t size = sizeof(credentials);
  if (getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &credentials, &size) != 0) return;
  uid = credentials.uid;
  is_service_user = uid == geteuid();
  is_desktop_user = IsDesktopUser(uid);
  is_administrator = is_desktop_user || IsInConfigGroup(socket, credentials.gid);
}
