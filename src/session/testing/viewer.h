#pragma once

#include <memory>
#include <string>

#include "base/byte_reader.h"
#include "relay/channel_request.h"
#include "transport/socket_stream_virtual.h"
#include "transport/testing/memory_link.h"

/// A viewer at the far end of a channel in memory, for tests.
struct TestViewer {
  /// "SECRET1" bound to the relay key "KEY1", and the same with the security code "1234".
  static constexpr char kProof[] =
      "\x51\xb0\x3c\xde\x52\x3c\x07\xdc\x84\xa1\x32\x19\x80\x2c\x19\x42\x6d\xb6\x2a\xe5";
  static constexpr char kCodeProof[] =
      "\xf0\x33\x2a\x89\x9a\x1f\x5f\xef\x50\x32\x8c\xa9\x6c\x70\x10\x5d\xc7\x0d\x1c\xd5";

  TestViewer() {
    auto [host, far] = MemoryLink::Make();
    stream = std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, host, true);
    link = far;
  }

  /// All bytes of the next frame of the tag; empty when none comes within `seconds`.
  std::string Receive(TLV_TAG tag = TLV_ZEPAMSG, int seconds = 5) const {
    std::string bytes(4096, '\0');
    const ssize_t count = link->recv_tlv(tag, bytes.data(), bytes.size(), seconds);
    bytes.resize(count > 0 ? count : 0);
    return bytes;
  }
  void Send(const std::string& bytes, TLV_TAG tag = TLV_ZEPAMSG) const {
    link->SendTlvData(tag, bytes.data(), bytes.size());
  }

  /// A record as the channel's reader hands it over.
  static ZEPA_MSG Record(uint16_t type, const std::string& data) {
    ZEPA_MSG message;
    message.hdr = {htons(type), htons(static_cast<uint16_t>(data.size()))};
    data.copy(reinterpret_cast<char*>(message.data.data()), message.data.size());
    return message;
  }

  struct Wishes {
    std::string proof{kProof, 20};
    uint16_t width = 0;
    uint16_t height = 0;
    uint32_t features = 0x10;
    uint32_t required = 0;
    bool keep_resolution = true;
    std::string json = "";  // turns the request into its newest form
  };
  static ZEPA_MSG RemoteRequest(const Wishes& wishes) {
    std::string data = wishes.proof;
    data.resize(20);
    PutBe(data, wishes.width, 2);
    PutBe(data, wishes.height, 2);
    data.resize(32);
    PutBe(data, wishes.features, 4);
    PutBe(data, wishes.required, 4);
    PutBe(data, 1, 2);
    PutBe(data, wishes.keep_resolution ? 0x0100 : 0, 2);
    data += "viewer";
    if (wishes.json.empty()) return Record(13, data + '\0');
    data.resize(80);
    return Record(18, data + wishes.json + '\0');
  }

  std::shared_ptr<socket_stream_virtual> stream;  // the host's end
  std::shared_ptr<MemoryLink> link;               // the viewer's
};
