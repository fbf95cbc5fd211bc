#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "files/folder.h"
#include "files/icon_manager.h"
#include "files/places.h"

/// The item files that tell a viewer what there is to see. All begin alike; numbers are
/// little-endian, texts are the file system's own bytes and a NUL:
///
///   item header (64 bytes), which counts what follows byte 68 | 0 (u32) | count (u16) | ...
///
/// The pictures travel in a file of their own, each once, and go by the numbers that `icons`
/// gave them. `used` receives those that a listing names.
class ListingFile {
 public:
  /// Places: host name, then for each: index (u32) | icon (u16) | 0 (u16) | name | path
  ///
  /// The volumes are numbered after the folders' kinds.
  static std::string Root(const std::string& host_name, const std::vector<PlaceRecord>& volumes,
                          const std::vector<PlaceRecord>& folders, IconManager& icons,
                          std::set<uint16_t>& used);

  struct Item {
    ListEntry entry;
    uint16_t index = 0;  // by which the viewer names it from now on
    std::string content_type;
  };
  /// A folder: its path, then for each file:
  ///
  ///   index (u16) | 0 (u16) | attributes (u32) | size (2 x u32, high half first) | modified (a
  ///   file time, likewise) | icon (u16) | 0 (u16) | name
  static std::string Info(const std::string& path, const std::vector<Item>& items,
                          IconManager& icons, std::set<uint16_t>& used);

  /// Pictures: for each: icon (u16) | 0 (u16) | size (u32) | offset in the file (u32); then all
  /// PNG images.
  static std::string Icons(const IconManager& icons, const std::set<uint16_t>& used);
};
