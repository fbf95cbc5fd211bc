// OpenSSL's static libraries were compiled against a newer C library than
// Debian 12 has. This is the one function that they miss there.
#include <cstdlib>

extern "C" __attribute__((weak)) long __isoc23_strtol(const char* text, char** end, int base);
extern "C" long __isoc23_strtol(const char* text, char** end, int base) {
  return std::strtol(text, end, base);
}
