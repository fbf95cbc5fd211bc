#include "files/places.h"

#include <fcntl.h>
#include <mntent.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "base/owned.h"
#include "base/paths.h"

namespace {

struct FolderKind {
  const char* name;
  const char* icon;
};
// Viewers know them by their position.
constexpr FolderKind kFolderTable[] = {
    {"HOME", "user-home"},
    {"DESKTOP", "user-desktop"},
    {"DOWNLOAD", "folder-download"},
    {"TEMPLATES", "folder-templates"},
    {"PUBLICSHARE", "folder-publicshare"},
    {"DOCUMENTS", "folder-documents"},
    {"MUSIC", "folder-music"},
    {"PICTURES", "folder-pictures"},
    {"VIDEOS", "folder-videos"},
};

/// As desktops decide it: what is in the places for removable media, or was mounted by the user
/// among his own files. It is not touched itself, since the disk or server behind it may hang.
bool IsShown(const std::string& path, const UserAccount& user) {
  const std::string places[] = {"/media/", "/run/media/" + user.name + "/", user.home + "/"};
  const bool inside = std::any_of(std::begin(places), std::end(places),
                                  [&](const auto& place) { return path.starts_with(place); });
  const std::string folder = path.substr(0, path.rfind('/'));
  return inside && path.find("/.") == path.npos &&
         faccessat(AT_FDCWD, folder.c_str(), X_OK, AT_EACCESS) == 0;
}

bool IsRemovable(const std::string& device) {
  const std::string disk = "/sys/class/block/" + device.substr(device.rfind('/') + 1);
  char answer = '0';
  for (const char* file : {"/removable", "/../removable"})  // of a partition: above it
    if (std::ifstream(disk + file) >> answer) break;
  return answer == '1';
}

/// Also that without touching what is mounted.
const char* IconOf(const mntent& entry) {
  const std::string type = entry.mnt_type, source = entry.mnt_fsname;
  if (type == "iso9660" || type == "udf") return "media-optical";
  if (source.starts_with("//") || source.find(":/") != source.npos) return "folder-remote";
  return IsRemovable(source) ? "drive-removable-media" : "drive-harddisk";
}

}  // namespace

std::vector<PlaceRecord> GetUserFolders(const UserAccount& user) {
  std::vector<PlaceRecord> folders;
  for (uint32_t index = 0; index < std::size(kFolderTable); ++index) {
    const FolderKind& kind = kFolderTable[index];
    const std::string path = index == 0 ? user.home : GetXdgUserDir(user.home, kind.name);
    std::error_code error;
    if (!path.empty() && std::filesystem::is_directory(path, error))
      folders.push_back({index, kind.name, path, {kind.icon}});
  }
  return folders;
}

std::vector<PlaceRecord> GetVolumes(const UserAccount& user, const char* mount_table) {
  std::vector<PlaceRecord> volumes;
  const auto add = [&](const std::string& name, const std::string& path, const char* icon) {
    volumes.push_back({static_cast<uint32_t>(volumes.size()), name, path, {icon}});
  };
  const Owned<FILE, endmntent> table(setmntent(mount_table, "re"));
  std::array<char, 16384> buffer;
  mntent entry;
  while (table && getmntent_r(table.get(), &entry, buffer.data(), buffer.size())) {
    const std::string path = entry.mnt_dir;
    if (strcmp(entry.mnt_type, "autofs") == 0) continue;  // where another one will be
    if (IsShown(path, user)) add(path.substr(path.rfind('/') + 1), path, IconOf(entry));
  }
  add("Filesystem root", "/", "drive-harddisk");
  return volumes;
}
