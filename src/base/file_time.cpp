#include "base/file_time.h"

#include <utime.h>

namespace {
constexpr int64_t kStepsPerSecond = 10000000;
constexpr int64_t kSecondsTo1970 = 11644473600;
}  // namespace

int64_t FileTimeToUnixTime(uint64_t file_time) {
  return static_cast<int64_t>(file_time / kStepsPerSecond) - kSecondsTo1970;
}

uint64_t UnixTimeToFileTime(int64_t seconds) {
  return (static_cast<uint64_t>(seconds) + kSecondsTo1970) * kStepsPerSecond;
}

bool SetFileTimes(const std::string& path, int64_t access, int64_t modification) {
  if (access == 0 || modification == 0) return false;
  utimbuf times{access, modification};
  return utime(path.c_str(), &times) == 0;
}
