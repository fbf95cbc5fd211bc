#include "relay/relay_times.h"

#include <cstdint>
#include <random>

std::chrono::milliseconds DelayRange::Draw() const {
  std::random_device random;
  return std::chrono::milliseconds(
      std::uniform_int_distribution<int64_t>(min.count(), max.count())(random));
}
