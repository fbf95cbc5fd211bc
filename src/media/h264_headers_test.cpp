/*
 * Pins the exact bytes of a PPS and of both kinds of slice header, and the length of an SPS for
 * 1920x1080.
 */
#include "media/h264_headers.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

TEST(H264Headers, AreWhatDecodersExpect) {
  H264BitWriter pps, idr, p, sps;
  pps.WritePps({});
  EXPECT_EQ(pps.bytes(), (Bytes{0, 0, 0, 1, 0x68, 0xEE, 0x3C, 0xB0}));
  idr.WriteSliceHeader({.idr = true, .frame_num = 0});
  EXPECT_EQ(idr.bytes(), (Bytes{0, 0, 0, 1, 0x65, 0x88, 0x80, 0x40, 0x0C, 0x84}));
  EXPECT_EQ(idr.bit_size(), 80u);
  p.WriteSliceHeader({.idr = false, .frame_num = 1});
  EXPECT_EQ(p.bytes(), (Bytes{0, 0, 0, 1, 0x41, 0x9A, 0x02, 0x02, 0x39, 0x08}));
  // One bit short of ten bytes: the last bit of 0x08 is still unused.
  EXPECT_EQ(p.bit_size(), 79u);
  sps.WriteSps({.width_in_mbs = 120, .height_in_mbs = 68, .crop_right = 0, .crop_bottom = 4});
  EXPECT_EQ(sps.bit_size(), 272u);
}

}  // namespace
