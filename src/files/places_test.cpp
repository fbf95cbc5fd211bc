#include "files/places.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/test_dir.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

std::vector<std::pair<std::string, std::string>> Names(const std::vector<PlaceRecord>& places) {
  std::vector<std::pair<std::string, std::string>> names;
  for (const auto& place : places) names.emplace_back(place.name, place.path);
  return names;
}

TEST(Places, VolumesOfTheUserAndTheRootFileSystem) {
  TestDir home;
  for (const char* name : {"/USB Stick", "/.cache", "/nas"})
    std::filesystem::create_directory(home.path() + name);
  const std::string table = home.path() + "/mounts";
  std::ofstream(table) << "/dev/sda1 / ext4 rw 0 0\nproc /proc proc rw 0 0\n"
                       << "systemd-1 " << home.path() << "/USB\\040Stick autofs rw 0 0\n"
                       << "/dev/sdb1 " << home.path() << "/USB\\040Stick vfat rw 0 0\n"
                       << "nas:/all " << home.path() << "/nas nfs4 rw 0 0\n"
                       << "portal " << home.path() << "/.cache fuse rw 0 0\n"
                       << "gone " << home.path() << "/gone/disk fuse rw 0 0\n";
  const auto volumes = GetVolumes({.name = "ann", .home = home.path()}, table.c_str());
  EXPECT_THAT(Names(volumes),
              ElementsAre(Pair("USB Stick", home.path() + "/USB Stick"),
                          Pair("nas", home.path() + "/nas"), Pair("Filesystem root", "/")));
  EXPECT_EQ(volumes[1].index, 1u);
  EXPECT_THAT(volumes[1].icons, ElementsAre("folder-remote"));
}

TEST(Places, UserFoldersThatExist) {
  TestDir home;
  std::filesystem::create_directories(home.path() + "/.config");
  std::filesystem::create_directories(home.path() + "/Bilder");
  std::ofstream(home.path() + "/.config/user-dirs.dirs")
      << "XDG_PICTURES_DIR=\"$HOME/Bilder\"\nXDG_MUSIC_DIR=\"$HOME/none\"\n";
  const auto folders = GetUserFolders({.home = home.path()});
  EXPECT_THAT(Names(folders),
              ElementsAre(Pair("HOME", home.path()), Pair("PICTURES", home.path() + "/Bilder")));
  EXPECT_EQ(folders[1].index, 7u);
}

}  // namespace
