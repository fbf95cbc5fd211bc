#pragma once

#include <chrono>
#include <cstdint>

#include "capture/media_pkg.h"

/// Sound as an audio captor delivers it, its channels interleaved.
struct AudioPcmFormat {
  uint32_t SampleRate = 0;
  uint32_t BytesPerSample = 0;
  uint32_t Channels = 0;
  uint32_t BytesPerFrame = 0;     // one sample of every channel
  uint32_t SamplesPerPacket = 0;  // samples of each channel in one encoded packet
  uint32_t IntegerSamples = 0;    // 1: signed 16 bits, 0: 32-bit floats
};

/// A piece of sound on its way from captor to encoder or from encoder to sink, valid during the
/// call that carries it. Size 0: the sound was interrupted, forget what is unfinished.
struct AudioPkg {
  uint32_t Size = 0;
  uint32_t Time = 0;  // wall clock in ms, its lowest 32 bits
  const uint8_t* Data = nullptr;
};

inline uint64_t WallClockMs() {
  using namespace std::chrono;
  return static_cast<uint64_t>(
      duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}
