#pragma once

#include <arpa/inet.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "transport/tlv.h"

/// The record with which a viewer asks for a channel or for admission, and with which this host
/// answers; one frame of tag TLV_ZEPAMSG:
///
///   type (u16, big-endian) | size of the data (u16, big-endian) | data
///
/// What was not received is zero.
struct ZEPA_MSG {
  struct {
    uint16_t type = 0;  // both in network byte order
    uint16_t size = 0;
  } hdr;
  std::array<uint8_t, 1620> data{};

  unsigned type() const { return ntohs(hdr.type); }
  unsigned size() const { return ntohs(hdr.size); }
};
static_assert(sizeof(ZEPA_MSG) == 1624);

/// What a viewer's first record on a link asks for.
enum ZepaType : unsigned {
  ZEPA_REMOTE_SESSION = 13,  // 17 and 18 are later forms of it
  ZEPA_REMOTE_SESSION_2 = 17,
  ZEPA_REMOTE_SESSION_3 = 18,
  ZEPA_CHANNEL = 25,  // on the command link: a new channel
  ZEPA_CHAT_SESSION = 27,
  ZEPA_FILE_SESSION = 29,
  ZEPA_FILE_TRANSFER = 33,
  ZEPA_USB = 39,
};

/// The channel request in a frame of the command link; null, with a log line, for anything else.
std::shared_ptr<ZEPA_MSG> ReadChannelRequest(TLV_TAG tag, const void* data, size_t size);
