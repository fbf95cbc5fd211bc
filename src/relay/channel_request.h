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

constexpr unsigned ZEPA_CHANNEL = 25;  // on the command link: a new channel

/// The channel request in a frame of the command link; null, with a log line, for anything else.
std::shared_ptr<ZEPA_MSG> ReadChannelRequest(TLV_TAG tag, const void* data, size_t size);
