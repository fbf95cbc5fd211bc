#include "base/user_rights.h"

#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

namespace {

// The kernel tells the present value when it refuses a new one.
uid_t FileUid() { return static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1))); }
gid_t FileGid() { return static_cast<gid_t>(setfsgid(static_cast<gid_t>(-1))); }

// glibc's setgroups changes all threads of the process.
bool SetThreadGroups(const std::vector<gid_t>& groups) {
  return syscall(SYS_setgroups, groups.size(), groups.data()) == 0;
}

std::vector<gid_t> ThreadGroups() {
  std::vector<gid_t> groups(static_cast<size_t>(std::max(getgroups(0, nullptr), 0)));
  groups.resize(
      static_cast<size_t>(std::max(getgroups(static_cast<int>(groups.size()), groups.data()), 0)));
  return groups;
}

template <typename Lookup>
std::optional<UserAccount> FindAccount(Lookup lookup) {
  passwd entry{};
  passwd* found = nullptr;
  std::vector<char> buffer(16384);
  while (lookup(&entry, buffer.data(), buffer.size(), &found) == ERANGE)
    buffer.resize(buffer.size() * 2);
  if (!found) return std::nullopt;

  UserAccount user{entry.pw_name, entry.pw_dir, entry.pw_uid, entry.pw_gid, {}};
  int count = 64;
  do {
    user.groups.resize(static_cast<size_t>(count));
  } while (getgrouplist(entry.pw_name, entry.pw_gid, user.groups.data(), &count) < 0);
  user.groups.resize(static_cast<size_t>(count));
  return user;
}

}  // namespace

std::optional<UserAccount> UserAccount::Find(const std::string& name) {
  return FindAccount([&](passwd* entry, char* buffer, size_t size, passwd** found) {
    return getpwnam_r(name.c_str(), entry, buffer, size, found);
  });
}

std::optional<UserAccount> UserAccount::Find(uid_t uid) {
  return FindAccount([&](passwd* entry, char* buffer, size_t size, passwd** found) {
    return getpwuid_r(uid, entry, buffer, size, found);
  });
}

UserRights::UserRights(const UserAccount& user) {
  if (geteuid() != 0) {
    taken_ = user.uid == geteuid();
    return;
  }
  old_uid_ = FileUid();
  old_gid_ = FileGid();
  old_groups_ = ThreadGroups();
  changed_ = true;
  if (!SetThreadGroups(user.groups)) return;
  setfsgid(user.gid);
  setfsuid(user.uid);
  taken_ = FileGid() == user.gid && FileUid() == user.uid;
}

UserRights::~UserRights() {
  if (!changed_) return;
  setfsuid(old_uid_);
  setfsgid(old_gid_);
  // Going on under a wrong identity would be worse than a restart.
  if (!SetThreadGroups(old_groups_) || FileUid() != old_uid_ || FileGid() != old_gid_) abort();
}
