#include "base/user_rights.h"

#include <grp.h>
#include <linux/capability.h>
#include <linux/openat2.h>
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

// Those that this class needs itself, to take another user's rights and to give them back.
constexpr uint64_t kIdentityCapabilities = 1 << CAP_SETUID | 1 << CAP_SETGID;

/// The capabilities of the calling thread: those in force, and those that it may put into force.
class ThreadCapabilities {
 public:
  ThreadCapabilities() { known_ = syscall(SYS_capget, &header_, sets_) == 0; }
  uint64_t effective() const { return uint64_t{sets_[1].effective} << 32 | sets_[0].effective; }
  /// Puts those into force, as far as they are permitted.
  bool Use(uint64_t wanted) {
    sets_[0].effective = sets_[0].permitted & static_cast<uint32_t>(wanted);
    sets_[1].effective = sets_[1].permitted & static_cast<uint32_t>(wanted >> 32);
    return known_ && syscall(SYS_capset, &header_, sets_) == 0;
  }

 private:
  __user_cap_header_struct header_{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
  __user_cap_data_struct sets_[_LINUX_CAPABILITY_U32S_3]{};
  bool known_ = false;
};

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
  taken_ = old_uid_ == user.uid && old_gid_ == user.gid;
  if (taken_) return;
  old_groups_ = ThreadGroups();
  old_capabilities_ = ThreadCapabilities().effective();
  changed_ = true;
  if (!SetThreadGroups(user.groups)) return;
  setfsgid(user.gid);
  setfsuid(user.uid);
  taken_ = ThreadCapabilities().Use(user.uid == 0 ? ~uint64_t{0} : kIdentityCapabilities) &&
           FileGid() == user.gid && FileUid() == user.uid;
}

UserRights::~UserRights() {
  if (!changed_) return;
  setfsuid(old_uid_);
  setfsgid(old_gid_);
  // Going on under a wrong identity would be worse than a restart.
  if (!SetThreadGroups(old_groups_) || !ThreadCapabilities().Use(old_capabilities_) ||
      FileUid() != old_uid_ || FileGid() != old_gid_)
    abort();
}

UniqueFd OpenNamed(const std::string& path, int flags, int folder) {
  open_how how{};
  how.flags = static_cast<uint64_t>(flags | O_CLOEXEC);
  how.resolve = RESOLVE_NO_MAGICLINKS;
  return UniqueFd(static_cast<int>(syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how)));
}
