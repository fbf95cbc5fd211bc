#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

/// The small pictures beside a viewer's file names: PNG images of 48 x 48 pixels out of the
/// desktop's icon theme. Each is made once and goes by its number from then on; the numbers hold
/// for this object only.
///
/// Used by one thread at a time. Not to be used under a user's rights: the libraries below start
/// threads, which would keep them.
class IconManager {
 public:
  /// Takes the theme that the active desktop shows, or the usual one.
  IconManager();
  ~IconManager();
  IconManager(const IconManager&) = delete;
  IconManager& operator=(const IconManager&) = delete;

  /// False when this computer has no icons; all numbers are 0 then.
  bool ready() const { return !icons_.empty(); }

  /// "inode/directory", "image/png".
  uint16_t ForContentType(const std::string& type);
  /// The first name that the theme knows, else a folder.
  uint16_t ForNames(const std::vector<std::string>& names);
  const std::string& png(uint16_t number) const { return icons_[number].png; }

 private:
  struct Theme;
  struct Icon {
    std::string file;  // in the theme
    std::string png;
  };

  /// -1 when the theme has none of these names.
  int Load(const std::vector<std::string>& names);

  const std::unique_ptr<Theme> theme_;
  std::vector<Icon> icons_;  // by number
  std::unordered_map<std::string, uint16_t> by_content_type_;
  uint16_t file_icon_ = 0;
  uint16_t folder_icon_ = 0;
};
