#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// What a hardware encoder's stream declares: H.264 High, progressive, CABAC, 30 frames a second,
/// one slice a picture, each picture referring to the one before it.
struct H264Sps {
  uint8_t level_idc = 40;
  uint32_t width_in_mbs = 0, height_in_mbs = 0;
  uint32_t crop_right = 0, crop_bottom = 0;  // in pairs of pixels
};
struct H264Pps {
  int8_t pic_init_qp_minus26 = 0;
};
struct H264SliceHeader {
  bool idr = false;
  uint16_t frame_num = 0;  // since the last IDR picture
};

/// Writes the headers that a driver does not make itself, each with its start code. The driver puts
/// the emulation-prevention bytes in.
class H264BitWriter {
 public:
  void WriteSps(const H264Sps& sps);
  void WritePps(const H264Pps& pps);
  /// Ends within a byte as a rule; the picture's data follows right there.
  void WriteSliceHeader(const H264SliceHeader& header);

  const std::vector<uint8_t>& bytes() const { return bytes_; }
  size_t bit_size() const { return bits_; }

 private:
  /// The low `count` bits of the value, the highest first.
  void WriteBits(uint32_t value, int count);
  /// Exp-Golomb codes.
  void WriteUe(uint32_t value);
  void WriteSe(int32_t value);
  void WriteNalHeader(uint32_t ref_idc, uint32_t type);
  void WriteTrailingBits();

  std::vector<uint8_t> bytes_;
  size_t bits_ = 0;
};
