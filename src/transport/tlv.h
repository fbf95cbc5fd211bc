#pragma once

#include <cstddef>
#include <cstdint>

/// Every stream of a viewer travels as frames on one transport:
///
///   tag (1 byte) | 0 | payload length (u16, little-endian, 1 to 65535) | payload
///
/// The tag names the channel. A channel's bytes are the payloads of its frames joined in
/// the order of arrival; frame borders mean nothing to its reader. Only on TLV_MIC each frame is a
/// packet, which is read by itself.
enum TLV_TAG : uint8_t {
  TLV_ZEPAMSG = 0x20,  // channel requests, admission and their answers
  TLV_CONTROL = 0x21,  // viewer's input
  TLV_VIDEO1 = 0x22,   // pictures to the viewer, its tokens back
  TLV_VIDEO2 = 0x23,
  TLV_AUDIO = 0x24,
  TLV_CMD_C2S = 0x25,   // commands, viewer to host
  TLV_CMD_S2C = 0x26,   // commands, host to viewer
  TLV_DATA_C2S = 0x27,  // item files, viewer to host
  TLV_DATA_S2C = 0x28,  // item files, host to viewer
  TLV_RS_QMS = 0x30,
  TLV_FILE = 0x31,
  TLV_MIC = 0x32,
  TLV_CONTROL_PEN = 0x40,
};

constexpr size_t kTlvHeaderSize = 4;
constexpr size_t kTlvMaxPayload = 65535;

/// The tag's name for the log; "" for a value that is no tag.
const char* TlvTagName(unsigned tag);
