#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "datachannel/data_ch_process.h"
#include "datachannel/testing/viewer_end.h"

using namespace std::string_literals;

TEST(InfoPacket, IsReadOrRefused) {
  const std::string deep =
      "{\"filename\":\"a\",\"size\":1,\"x\":" + std::string(600, '[') + std::string(600, ']') + "}";
  const struct {
    const char* what;
    uint8_t type;
    uint8_t flags;
    std::string data;
    int result;
    uint64_t size;
  } cases[] = {
      {"plain", 2, 0, "a.txt\0\x05\0\0\0"s, 0, 5},
      {"64-bit size", 128, 2, "a.txt\0\0\0\0\0\x01\0\0\0"s, 0, uint64_t{1} << 32},
      {"with id and directory", 3, 0, "a.txt\0\x05\0\0\0"s + "0123456789abcdef/home/\0"s, 0, 5},
      {"no name", 2, 0, "\0\x05\0\0\0"s, -4, 0},
      {"this directory", 2, 0, ".\0\x05\0\0\0"s, -4, 0},
      {"parent", 2, 0, "..\0\x05\0\0\0"s, -4, 0},
      {"path", 2, 0, "../../etc/cron.d/x\0\x05\0\0\0"s, -4, 0},
      {"more than a file system takes", 2, 0, std::string(256, 'a') + "\0\x05\0\0\0"s, -4, 0},
      {"no size", 2, 0, "a.txt"s, -7, 0},
      {"half a size", 2, 2, "a.txt\0\x05\0\0\0"s, -7, 0},
      {"nothing", 2, 0, ""s, -7, 0},
      {"larger than the packets can count", 2, 2, "a\0\xff\xff\xff\xff\xff\xff\xff\xff"s, -7, 0},
      {"JSON", 128, 0, R"({"filename":"a.txt","size":4294967296})", 0, uint64_t{1} << 32},
      {"JSON for the session is a name", 2, 0, R"({"filename":"a.txt","size":5})", -7, 0},
      {"JSON with a path", 129, 0, R"({"filename":"../a","size":5})", -4, 0},
      {"JSON with a hidden end", 128, 0, R"({"filename":"..\u0000a","size":5})", -4, 0},
      {"JSON without a name", 128, 0, R"({"size":5})", -4, 0},
      {"JSON with a number for a name", 128, 0, R"({"filename":5,"size":5})", -4, 0},
      {"no JSON", 128, 0, R"({"filename":)", -7, 0},
      {"deep JSON", 128, 0, deep, -7, 0},
  };
  for (const auto& c : cases) {
    DataChannelPacket packet;
    packet.set_type(c.type);
    packet.set_flags(c.flags);
    packet.SetData(c.data.data(), c.data.size());
    ItemDescription item;
    const bool file64 = c.data.starts_with('{');
    EXPECT_EQ(ParseInfoPacket(packet, file64, item), c.result) << c.what;
    if (c.result != 0) continue;
    EXPECT_EQ(item.name, "a.txt") << c.what;
    EXPECT_EQ(item.size, c.size) << c.what;
  }
}

// Random packets, most of them near to valid ones, must neither leave the work directory nor
// keep the channel from working.
TEST(InfoPacket, GarbageStaysWithoutEffect) {
  const std::string runtime = TestRuntimeDir();
  ViewerEnd viewer;
  CDataCHProcess process(viewer.send_stream);
  process.SetAckMode(1);
  std::mt19937 random(7);
  const auto pick = [&random](auto... values) {
    const uint32_t list[] = {static_cast<uint32_t>(values)...};
    return list[random() % std::size(list)];
  };
  const std::string texts[] = {"../../escape\0\x50\xc3\0\0"s,
                               "/escape\0\x50\xc3\0\0"s,
                               "item\0\x50\xc3\0\0"s,
                               "item\0\xff\xff\xff\xff\xff\x0f\0\0"s,
                               R"({"filename":"../escape","size":9})",
                               "0"s};
  std::string name;
  for (int i = 0; i < 30000; ++i) {
    process.SetFile64(random() % 2);
    DataChannelPacket packet;
    const std::string& text = texts[random() % std::size(texts)];
    packet.SetData(text.data(), text.size());
    if (random() % 4 == 0)
      for (int n = 0; n < 20; ++n) packet.bytes()[random() % 1460] = std::byte(random());
    packet.set_type(static_cast<uint8_t>(pick(2, 3, 6, 7, 127, 128, 129, random())));
    packet.set_sub_code(static_cast<uint16_t>(pick(0, 0, 0, 3, 4, 0xFFFC, 0xFFFF, random())));
    packet.set_timestamp(random() % 40);
    packet.set_packet_count(pick(0, 1, 2, 36, 0xFFFFFFFF, random()));
    packet.set_packet_index(pick(0, 1, 1, 2, random() % 40, 0xFFFFFFFF, random()));
    if (random() % 4 == 0) packet.set_data_size(random());
    process.RecvHandler(packet, name);
  }

  for (const auto& packet : MakeItemPackets(2, 99, "after", Pattern(5000)))
    process.RecvHandler(packet, name);
  EXPECT_EQ(ReadFile(process.GetWorkDir() + "/after"), Pattern(5000));
  for (const auto& entry : std::filesystem::recursive_directory_iterator(runtime))
    EXPECT_EQ(entry.path().string().find("escape"), std::string::npos) << entry.path();
}
