#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

/// The numbers by which a viewer names files that it was shown. A path keeps its number until all
/// 65536 are used up; then the oldest ones are given away, but none of the latest listing.
class FileIndexTable {
 public:
  /// The most files that one listing can number.
  static constexpr size_t kMostListed = 65535;

  void BeginListing() { ++listing_; }
  /// The number of a file of this listing.
  uint16_t GetFileIndex(const std::string& path);
  /// Null when that number was never given to a file.
  const std::string* Find(uint16_t index) const;
  /// The viewer may still show another file under that number.
  bool IsAmbiguous(uint16_t index) const { return slots_.at(index).given_again; }

 private:
  struct Slot {
    const std::string* path = nullptr;  // the key in indexes_
    uint64_t listing = 0;               // that showed it last
    bool given_again = false;
  };

  std::unordered_map<std::string, uint16_t> indexes_;
  std::vector<Slot> slots_;  // by number
  uint16_t next_ = 0;
  uint64_t listing_ = 0;
};
