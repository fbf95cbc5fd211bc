#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/user_rights.h"

/// An entry of the file browser's first page.
struct PlaceRecord {
  uint32_t index = 0;  // of a folder: always the same for the same kind
  std::string name;
  std::string path;
  std::vector<std::string> icons;  // names, the best first
};

// For a thread with this user's rights:

/// The home directory and its "Downloads", "Music" and so on, as far as they exist.
std::vector<PlaceRecord> GetUserFolders(const UserAccount& user);
/// The volumes that a file manager shows him, such as USB sticks, and the root of the file system.
std::vector<PlaceRecord> GetVolumes(const UserAccount& user,
                                    const char* mount_table = "/proc/self/mounts");
