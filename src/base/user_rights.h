#pragma once

#include <fcntl.h>
#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/unique_fd.h"

/// An account of this computer.
struct UserAccount {
  std::string name;
  std::string home;
  uid_t uid = 0;
  gid_t gid = 0;
  std::vector<gid_t> groups;  // all of them, `gid` included

  /// Empty when there is none, or when the user database does not answer.
  static std::optional<UserAccount> Find(const std::string& name);
  static std::optional<UserAccount> Find(uid_t uid);
};

/// While this lives, the calling thread touches files with the rights of a user and of his groups,
/// and files that it makes are his. Unless he is root, it is not privileged in any other way: his
/// quota holds, and other users' processes are closed to it. Other threads, and programs that this
/// one starts, keep theirs.
/// Made and ended on one thread; may be nested.
///
/// Test it before doing anything: it is false when the identity could not be taken, as for
/// somebody else's in the on-demand edition. The thread then has an undefined part of the rights.
class UserRights {
 public:
  explicit UserRights(const UserAccount& user);
  ~UserRights();
  UserRights(const UserRights&) = delete;
  UserRights& operator=(const UserRights&) = delete;

  explicit operator bool() const { return taken_; }

 private:
  bool taken_ = false;
  bool changed_ = false;
  uid_t old_uid_ = 0;
  gid_t old_gid_ = 0;
  std::vector<gid_t> old_groups_;
  uint64_t old_capabilities_ = 0;
};

/// Opens what a user has named, with the flags of open(). The links in /proc that lead to open
/// files and to the folders of processes are refused: no right of his keeps this process from its
/// own files. `folder`: where a relative path begins.
UniqueFd OpenNamed(const std::string& path, int flags, int folder = AT_FDCWD);
