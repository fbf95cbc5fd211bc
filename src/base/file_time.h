#pragma once

#include <cstdint>
#include <string>

/// File times count 100 ns steps since 1601.
int64_t FileTimeToUnixTime(uint64_t file_time);
uint64_t UnixTimeToFileTime(int64_t seconds);
/// Leaves the file alone and returns false when either time is 0.
bool SetFileTimes(const std::string& path, int64_t access, int64_t modification);
