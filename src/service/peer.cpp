#include "service/peer.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/paths.h"
#include "base/process.h"
#include "base/user_rights.h"
#include "desktop/active_session_monitor.h"

namespace {

bool HasConfigGroup(const std::vector<gid_t>& groups) {
  struct stat config = {};
  return stat((GetExeDir() + "/config/global.conf").c_str(), &config) == 0 &&
         std::find(groups.begin(), groups.end(), config.st_gid) != groups.end();
}

std::vector<gid_t> GroupsOf(const UniqueFd& socket, gid_t main_group) {
  socklen_t size = 0;
  getsockopt(socket.get(), SOL_SOCKET, SO_PEERGROUPS, nullptr, &size);  // tells the size
  std::vector<gid_t> groups(size / sizeof(gid_t));
  if (getsockopt(socket.get(), SOL_SOCKET, SO_PEERGROUPS, groups.data(), &size) != 0)
    groups.clear();
  groups.push_back(main_group);
  return groups;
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
  socklen_t size = sizeof process;
  if (getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &process, &size) != 0) return;
  is_service_user = process.uid == geteuid();
  is_desktop_user = IsDesktopUser(process.uid);
  is_administrator = is_desktop_user || HasConfigGroup(GroupsOf(socket, process.gid));
}

bool MayConfigure(const ucred& process, bool may_ask) {
  if (process.uid == 0 || process.uid == geteuid()) return true;
  const auto account = UserAccount::Find(process.uid);
  if (account && HasConfigGroup(account->groups)) return true;
  // With the user's id, so that no other process that gets the number answers for him.
  const std::string subject = fmt::format("{},0,{}", process.pid, process.uid);
  std::vector<std::string> arguments = {"--action-id", "com.quillmere.streamer.config", "--process",
                                        subject};
  if (may_ask) arguments.push_back("--allow-user-interaction");
  return SystemFull("pkcheck", arguments) == 0;
}
