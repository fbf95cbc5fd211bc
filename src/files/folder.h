#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/unique_fd.h"

/// One file of a folder, as a viewer sees it.
struct ListEntry {
  std::string name;  // whatever bytes the file system has, but no "/"
  bool is_folder = false;
  uint64_t size = 0;     // 0 for a folder
  int64_t modified = 0;  // Unix seconds
};

/// A folder held open while something is done in it: all steps happen in this one, also when
/// somebody moves it away and puts a link in its place meanwhile.
///
/// It knows nothing of users. Whoever makes and uses it holds the UserRights of the user that the
/// work is done for, and the system then checks each step.
class Folder {
 public:
  /// Tells folders apart, whatever their paths say.
  struct Identity {
    dev_t device = 0;
    ino_t inode = 0;
    bool operator==(const Identity&) const = default;
  };

  /// Links are followed. Empty, with errno, when it is none or may not be entered.
  static std::optional<Folder> Open(const std::string& path);
  Identity identity() const { return identity_; }

  /// Its folders and its readable plain files, links followed, at most `limit`; in the order of
  /// the file system. Nothing when the folder may not be read.
  std::vector<ListEntry> List(bool hidden, size_t limit) const;
  /// "image/png", by the name, and by the beginning of the file where that says too little.
  std::string ContentType(const ListEntry& entry) const;

  // These take names, no paths. False, with errno, on failure.
  bool MakeFolder(const std::string& name) const;
  /// EEXIST when `to` has a file of that name.
  bool Rename(const std::string& name, const Folder& to, const std::string& new_name) const;
  /// A folder goes with all that is in it, a link alone. True when there was none.
  bool Remove(const std::string& name) const;

 private:
  Folder(UniqueFd fd, Identity identity) : fd_(std::move(fd)), identity_(identity) {}

  UniqueFd fd_;  // a mere place, not open for reading
  Identity identity_;
};
