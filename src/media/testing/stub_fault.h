#pragma once

#include <cstdlib>
#include <map>
#include <mutex>
#include <string>

/// Lets the stand-in of a driver fail: STUB_FAULT="vaSyncSurface 5" from the fifth call of that
/// function on.
inline bool StubFails(const std::string& function) {
  static std::mutex mutex;  // guards calls
  static std::map<std::string, int> calls;
  std::lock_guard lock(mutex);
  const char* fault = getenv("STUB_FAULT");
  const std::string wanted = fault ? fault : "";
  const int number = ++calls[function];
  return wanted.starts_with(function + " ") &&
         number >= std::atoi(wanted.c_str() + function.size() + 1);
}
