#pragma once

#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/test_dir.h"
#include "datachannel/data_channel_packet.h"
#include "transport/testing/memory_link.h"

/// The service's runtime directory of a test process. To be called before anything is made.
inline const std::string& TestRuntimeDir() {
  static const TestDir dir;
  static const bool set = (SetProcessEnv("XDG_RUNTIME_DIR", dir.path()), true);
  (void)set;
  return dir.path();
}

inline std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
inline void WriteFile(const std::string& path, const std::string& content) {
  std::ofstream(path, std::ios::binary) << content;
}

/// Bytes without a short period, so that a displaced piece shows.
inline std::string Pattern(size_t size) {
  std::string text(size, '\0');
  uint32_t state = 1;
  for (char& c : text) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return text;
}

/// A data channel in memory, with the viewer's end in the test's hands.
struct ViewerEnd {
  ViewerEnd() {
    auto [host_end, viewer_end] = MemoryLink::Make();
    link = viewer_end;
    send_stream = std::make_shared<socket_stream_virtual>(TLV_DATA_S2C, host_end, true);
    recv_stream = std::make_shared<socket_stream_virtual>(TLV_DATA_C2S, send_stream, false);
  }

  void Send(const DataChannelPacket& packet) {
    link->SendTlvData(TLV_DATA_C2S, packet.bytes().data(), DataChannelPacket::kSize);
  }
  /// The host's next packet, or nothing within the time (in seconds).
  std::optional<DataChannelPacket> Receive(int timeout = 5) {
    DataChannelPacket packet;
    const ssize_t got =
        link->recv_tlv(TLV_DATA_S2C, packet.bytes().data(), DataChannelPacket::kSize, timeout);
    if (got != static_cast<ssize_t>(DataChannelPacket::kSize)) return std::nullopt;
    return packet;
  }

  std::shared_ptr<MemoryLink> link;
  std::shared_ptr<socket_stream_virtual> send_stream;  // the host's
  std::shared_ptr<socket_stream_virtual> recv_stream;
};

/// All packets of an item as a viewer sends it, its description first.
inline std::vector<DataChannelPacket> MakeItemPackets(uint8_t type, uint32_t timestamp,
                                                      const std::string& name,
                                                      const std::string& content) {
  const size_t piece = 1436;
  const auto count = static_cast<uint32_t>((content.size() + piece - 1) / piece + 1);
  std::vector<DataChannelPacket> packets(count);
  for (uint32_t i = 1; i <= count; ++i) {
    DataChannelPacket& packet = packets[i - 1];
    packet.set_type(type);
    packet.set_timestamp(timestamp);
    packet.set_packet_count(count);
    packet.set_packet_index(i);
    std::string data;
    if (i == 1) {
      data = name + '\0';
      PutLe(data, content.size(), 4);
    } else {
      data = content.substr((i - 2) * piece, piece);
    }
    packet.SetData(data.data(), data.size());
    packet.UpdateChecksum();
  }
  return packets;
}
