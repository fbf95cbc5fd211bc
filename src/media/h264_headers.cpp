/*
 * Writes H.264 parameter sets and slice headers bit by bit into a growing vector of bytes. Each
 * public writer begins with WriteNalHeader, and everything passes through WriteBits, which alone
 * changes bytes_ and bits_. The parameter sets are padded to a whole byte, the slice header isn't.
 * What the SPS and PPS declare decides which fields the slice header has and how wide they are, so
 * the three writers must change together.
 */
#include "media/h264_headers.h"

#include <bit>

namespace {

enum NalType : uint32_t { SLICE = 1, IDR_SLICE = 5, SPS = 7, PPS = 8 };

constexpr uint32_t kHighProfile = 100;
// The SPS announces this width less 4, and slice headers write both counters with it. They wrap at
// 256: frame_num 257 is written as 1.
constexpr int kCounterBits = 8;  // of frame_num and the picture order count
constexpr int kDeblockingOffset = 2;
constexpr uint32_t kExtendedSar = 255;
constexpr uint32_t kUnspecifiedFormat = 5;
constexpr uint32_t kBt709 = 1;
constexpr uint32_t kBt601 = 6;

}  // namespace

void H264BitWriter::WriteBits(uint32_t value, int count) {
  for (int i = count - 1; i >= 0; --i, ++bits_) {
    // A new byte comes only when its first bit does, so the last byte is the one being filled and
    // its unused low bits are zero.
    if (bits_ % 8 == 0) bytes_.push_back(0);
    bytes_.back() |= static_cast<uint8_t>((value >> i & 1) << (7 - bits_ % 8));
  }
}

// Writes value + 1 in binary after one zero fewer than it has digits: 4 becomes 5, or 101, and is
// written as 00101. Zero is the single bit 1. The value must be below the largest uint32_t, whose
// successor wraps to 0.
void H264BitWriter::WriteUe(uint32_t value) {
  const int length = std::bit_width(value + 1);
  WriteBits(0, length - 1);
  WriteBits(value + 1, length);
}

// Maps signed values to unsigned ones by turns: 0, 1, -1, 2 become 0, 1, 2, 3.
void H264BitWriter::WriteSe(int32_t value) {
  WriteUe(static_cast<uint32_t>(value > 0 ? 2 * value - 1 : -2 * value));
}

void H264BitWriter::WriteNalHeader(uint32_t ref_idc, uint32_t type) {
  WriteBits(1, 32);  // start code
  WriteBits(0, 1);
  WriteBits(ref_idc, 2);
  WriteBits(type, 5);
}

void H264BitWriter::WriteTrailingBits() {
  // The stop bit is written even on a byte boundary, where it adds a whole byte, 0x80.
  WriteBits(1, 1);
  while (bits_ % 8 != 0) WriteBits(0, 1);
}

void H264BitWriter::WriteSps(const H264Sps& sps) {
  WriteNalHeader(3, SPS);
  WriteBits(kHighProfile, 8);
  WriteBits(0, 8);  // constraint_set flags
  WriteBits(sps.level_idc, 8);
  WriteUe(0);       // seq_parameter_set_id
  WriteUe(1);       // chroma_format_idc: 4:2:0
  WriteUe(0);       // bit_depth_luma_minus8
  WriteUe(0);       // bit_depth_chroma_minus8
  WriteBits(0, 1);  // qpprime_y_zero_transform_bypass_flag
  WriteBits(0, 1);  // seq_scaling_matrix_present_flag
  WriteUe(kCounterBits - 4);
  WriteUe(0);  // pic_order_cnt_type
  WriteUe(kCounterBits - 4);
  WriteUe(1);       // max_num_ref_frames
  WriteBits(0, 1);  // gaps_in_frame_num_value_allowed_flag
  WriteUe(sps.width_in_mbs - 1);
  WriteUe(sps.height_in_mbs - 1);
  WriteBits(1, 1);  // frame_mbs_only_flag
  WriteBits(1, 1);  // direct_8x8_inference_flag
  // Sizes are in macroblocks of 16 pixels, so 1080 lines take 68 rows, or 1088 lines, and
  // crop_bottom = 4 hides the other 8.
  const bool cropped = sps.crop_right != 0 || sps.crop_bottom != 0;
  WriteBits(cropped, 1);
  if (cropped) {
    WriteUe(0);
    WriteUe(sps.crop_right);
    WriteUe(0);
    WriteUe(sps.crop_bottom);
  }

  WriteBits(1, 1);  // vui_parameters_present_flag
  WriteBits(1, 1);  // aspect_ratio_info_present_flag
  WriteBits(kExtendedSar, 8);
  WriteBits(1, 16);  // 1:1
  WriteBits(1, 16);
  WriteBits(0, 1);  // overscan_info_present_flag
  WriteBits(1, 1);  // video_signal_type_present_flag
  WriteBits(kUnspecifiedFormat, 3);
  WriteBits(0, 1);       // video_full_range_flag
  WriteBits(1, 1);       // colour_description_present_flag
  WriteBits(kBt709, 8);  // primaries
  WriteBits(kBt709, 8);  // transfer
  WriteBits(kBt601, 8);  // the matrix with which the pictures are converted
  WriteBits(0, 1);       // chroma_loc_info_present_flag
  WriteBits(1, 1);       // timing_info_present_flag
  WriteBits(1, 32);
  WriteBits(60, 32);  // fields, two a frame
  WriteBits(1, 1);    // fixed_frame_rate_flag
  WriteBits(0, 2);    // HRD parameters
  WriteBits(0, 1);    // pic_struct_present_flag
  WriteBits(0, 1);    // bitstream_restriction_flag
  WriteTrailingBits();
}

void H264BitWriter::WritePps(const H264Pps& pps) {
  WriteNalHeader(3, PPS);
  WriteUe(0);       // pic_parameter_set_id
  WriteUe(0);       // seq_parameter_set_id
  WriteBits(1, 1);  // entropy_coding_mode_flag: CABAC
  WriteBits(0, 1);  // bottom_field_pic_order_in_frame_present_flag
  WriteUe(0);       // num_slice_groups_minus1
  WriteUe(0);       // reference pictures of both lists, minus 1
  WriteUe(0);
  WriteBits(0, 3);  // weighted prediction
  WriteSe(pps.pic_init_qp_minus26);
  WriteSe(0);       // pic_init_qs_minus26
  WriteSe(0);       // chroma_qp_index_offset
  WriteBits(1, 1);  // deblocking_filter_control_present_flag
  WriteBits(0, 2);  // constrained_intra_pred_flag, redundant_pic_cnt_present_flag
  WriteBits(1, 1);  // transform_8x8_mode_flag
  WriteBits(0, 1);  // pic_scaling_matrix_present_flag
  WriteSe(0);       // second_chroma_qp_index_offset
  WriteTrailingBits();
}

void H264BitWriter::WriteSliceHeader(const H264SliceHeader& header) {
  constexpr uint32_t kAllP = 5, kAllI = 7;
  // Neither kind has a ref_idc of 0, because the next picture refers to this one. The header bytes
  // come out as 0x65 and 0x41.
  WriteNalHeader(header.idr ? 3 : 2, header.idr ? IDR_SLICE : SLICE);
  WriteUe(0);  // first_mb_in_slice
  WriteUe(header.idr ? kAllI : kAllP);
  WriteUe(0);  // pic_parameter_set_id
  WriteBits(header.frame_num, kCounterBits);
  if (header.idr) WriteUe(0);                 // idr_pic_id
  // Pictures are shown in the order they are coded, so one counter serves for both.
  WriteBits(header.frame_num, kCounterBits);  // pic_order_cnt_lsb
  if (header.idr) {
    WriteBits(0, 2);  // no_output_of_prior_pics_flag, long_term_reference_flag
  } else {
    WriteBits(0, 1);  // num_ref_idx_active_override_flag
    WriteBits(0, 1);  // ref_pic_list_modification_flag_l0
    WriteBits(0, 1);  // adaptive_ref_pic_marking_mode_flag
    WriteUe(0);       // cabac_init_idc
  }
  WriteSe(0);  // slice_qp_delta
  // This and the two offsets are here only because the PPS sets its deblocking control flag.
  WriteUe(0);  // disable_deblocking_filter_idc
  WriteSe(kDeblockingOffset);
  WriteSe(kDeblockingOffset);
}
