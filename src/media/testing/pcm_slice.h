#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

/// A picture in NV12, whose rows lie `pitch` bytes apart.
struct Nv12Picture {
  const uint8_t* luma = nullptr;
  const uint8_t* chroma = nullptr;
  size_t pitch = 0;
  size_t width = 0, height = 0;
};

/// What a GPU would make of a picture: one slice behind the `bits` of its header, for the stand-ins
/// of drivers. Each macroblock holds its pixels as they are, so that a viewer gets exactly the
/// picture, or nothing when the header is wrong. `qp`: as the headers declare it.
std::vector<uint8_t> MakePcmSlice(std::span<const uint8_t> header, size_t bits, bool idr, int qp,
                                  const Nv12Picture& picture);

/// A complete NAL unit with its start code, which gets the emulation-prevention bytes.
std::vector<uint8_t> Escape(std::span<const uint8_t> unit);
