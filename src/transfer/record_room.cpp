#include "transfer/record_room.h"

namespace {
constexpr size_t kMost = 32 << 20;
}

bool RecordRoom::Take(const void* reader, size_t size, std::chrono::milliseconds limit) {
  std::unique_lock lock(mutex_);
  const auto may_go_on = [&] { return taken_ + size <= kMost || !alone_ || alone_ == reader; };
  if (!changed_.wait_for(lock, limit, may_go_on)) return false;
  taken_ += size;
  if (taken_ > kMost) alone_ = reader;
  return true;
}

void RecordRoom::GiveBack(size_t size) {
  std::lock_guard lock(mutex_);
  taken_ -= size;
  if (taken_ <= kMost) alone_ = nullptr;
  changed_.notify_all();
}

bool RecordRoom::IsAlone(const void* reader) {
  std::lock_guard lock(mutex_);
  return alone_ == reader;
}
