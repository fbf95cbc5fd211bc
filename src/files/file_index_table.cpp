#include "files/file_index_table.h"

uint16_t FileIndexTable::GetFileIndex(const std::string& path) {
  const auto [entry, is_new] = indexes_.try_emplace(path, next_);
  if (is_new) {
    while (next_ < slots_.size() && slots_[next_].listing == listing_) ++next_;
    if (next_ == slots_.size()) slots_.emplace_back();
    if (const std::string* old = slots_[next_].path) {
      indexes_.erase(*old);
      slots_[next_].given_again = true;
    }
    slots_[next_].path = &entry->first;
    entry->second = next_++;
  }
  slots_[entry->second].listing = listing_;
  return entry->second;
}

const std::string* FileIndexTable::Find(uint16_t index) const {
  return index < slots_.size() ? slots_[index].path : nullptr;
}
