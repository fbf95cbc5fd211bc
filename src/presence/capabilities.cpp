#include "presence/capabilities.h"

#include <initializer_list>

#include "base/text.h"

std::array<std::atomic<uint64_t>, 3> g_ServiceCapabilities = {
    0x20020020D8F43EF1, 0x0003180050F9827D, 0x0040000000100248};

namespace {

constexpr uint64_t Bits(std::initializer_list<int> bits) {
  uint64_t mask = 0;
  for (int bit : bits) mask |= uint64_t{1} << bit;
  return mask;
}

}  // namespace

void AdjustServiceCapabilities(bool kiv_edition, bool arm) {
  if (kiv_edition) {
    g_ServiceCapabilities[0] |= Bits({8});
    g_ServiceCapabilities[0] &= ~Bits({12, 13, 27, 49});
    g_ServiceCapabilities[1] &= ~Bits({3, 4, 5, 28, 43, 44, 49});
  }
  if (arm) {
    g_ServiceCapabilities[0] &= ~Bits({9});
    g_ServiceCapabilities[1] &= ~Bits({3, 4, 5, 49});
  }
}

std::string ServiceCapabilitiesHex() {
  return BigNumToHex(
      {g_ServiceCapabilities[0], g_ServiceCapabilities[1], g_ServiceCapabilities[2]});
}
