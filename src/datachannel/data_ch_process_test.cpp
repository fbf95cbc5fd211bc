#include "datachannel/data_ch_process.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <random>
#include <set>

#include "datachannel/testing/viewer_end.h"

using std::chrono::milliseconds;
namespace fs = std::filesystem;

namespace {

struct DataChannelTest : testing::Test {
  std::string MakeFile(const std::string& name, const std::string& content) {
    const std::string path = dir.path() + "/" + name;
    WriteFile(path, content);
    return path;
  }
  /// Tells the host that its item has arrived.
  void Answer(CDataCHProcess& process, uint32_t timestamp) {
    DataChannelPacket reply;
    reply.set_type(PACKET_FILE_ITEM);
    reply.set_sub_code(SUBCODE_RECEIVED);
    reply.set_timestamp(timestamp);
    reply.set_data_size(0);
    std::string name;
    EXPECT_EQ(process.RecvHandler(reply, name), CDataCHProcess::NOTHING);
  }
  int ReceiveAll(CDataCHProcess& process, const std::vector<DataChannelPacket>& packets,
                 std::string& name) {
    int result = 0;
    for (const auto& packet : packets) {
      result = process.RecvHandler(packet, name);
      if (result < 0) break;
    }
    return result;
  }

  const std::string runtime = TestRuntimeDir();
  TestDir dir;
  ViewerEnd viewer;
};

uint8_t Checksum(const DataChannelPacket& packet) {
  uint8_t sum = 0;
  for (size_t i = 1; i < packet.length(); ++i) sum ^= std::to_integer<uint8_t>(packet.bytes()[i]);
  return sum;
}

}  // namespace

TEST_F(DataChannelTest, AnItemReachesTheViewerAndItsFileGoes) {
  CDataCHProcess process(viewer.send_stream);
  const struct {
    size_t size;
    uint32_t packets;
    uint16_t last_length;
  } cases[] = {{1, 2, 25}, {1436, 2, 1460}, {1437, 3, 25}, {100000, 71, 24 + 100000 % 1436}};
  for (const auto& c : cases) {
    const std::string path = MakeFile("item", Pattern(c.size));
    auto progress = std::make_shared<std::atomic<uint8_t>>(0);
    process.PushItem(path, progress);

    const auto info = viewer.Receive();
    ASSERT_TRUE(info);
    EXPECT_EQ(info->packet_index(), 1u);
    EXPECT_EQ(info->packet_count(), c.packets);
    ByteReader reader(info->data());
    EXPECT_EQ(reader.Text(), "item");
    EXPECT_EQ(reader.U32Le(), c.size);
    reader.Skip(16);
    EXPECT_EQ(reader.Text(), dir.path() + "/");

    std::string content;
    for (uint32_t i = 2; i <= c.packets; ++i) {
      const auto packet = viewer.Receive();
      ASSERT_TRUE(packet);
      EXPECT_EQ(packet->packet_index(), i);
      EXPECT_EQ(packet->checksum(), Checksum(*packet));
      if (i == c.packets) {
        EXPECT_EQ(packet->length(), c.last_length);
      }
      content.append(reinterpret_cast<const char*>(packet->data().data()), packet->data().size());
    }
    EXPECT_TRUE(content == Pattern(c.size));
    Answer(process, info->timestamp());
    EXPECT_EQ(*progress, 100);
    EXPECT_FALSE(fs::exists(path));
  }
}

TEST_F(DataChannelTest, FiveItemsStartAndTheNextWaitsForAnAnswer) {
  CDataCHProcess process(viewer.send_stream);
  process.PushItem(MakeFile("empty", ""));
  process.PushItem(dir.path() + "/missing");
  std::map<std::string, uint32_t> sent;
  const auto receive_items = [&](size_t expected) {
    // Several items send at once; only their descriptions matter here.
    while (const auto packet = viewer.Receive(sent.size() < expected ? 10 : 1))
      if (packet->packet_index() == 1)
        sent[ByteReader(packet->data()).Text()] = packet->timestamp();
    EXPECT_EQ(sent.size(), expected);
  };
  for (int i = 0; i < 7; ++i) process.PushItem(MakeFile(std::to_string(i), "x"));
  receive_items(5);
  Answer(process, sent["0"]);
  receive_items(6);
  Answer(process, sent["1"]);
  receive_items(7);
  std::set<uint32_t> stamps;
  for (const auto& [name, stamp] : sent) stamps.insert(stamp);
  EXPECT_EQ(stamps.size(), 7u);
}

TEST_F(DataChannelTest, AnIncomingItemIsStoredAndAnswered) {
  CDataCHProcess process(viewer.send_stream);
  const struct {
    uint8_t type;
    size_t size;
    uint8_t reply;
  } cases[] = {{2, 0, 128}, {2, 1436, 128}, {3, 1437, 129}, {128, 9000, 129}, {129, 9000, 128}};
  uint32_t timestamp = 0x12000000;
  for (const auto& c : cases) {
    const std::string content = Pattern(c.size);
    const auto packets = MakeItemPackets(c.type, ++timestamp, "in", content);
    std::string name;
    EXPECT_EQ(ReceiveAll(process, packets, name), CDataCHProcess::ITEM_RECEIVED);
    EXPECT_EQ(name, "in");
    EXPECT_TRUE(ReadFile(process.GetWorkDir() + "/in") == content) << c.size;

    const auto reply = viewer.Receive();
    ASSERT_TRUE(reply);
    EXPECT_EQ(reply->type(), c.reply);
    EXPECT_EQ(reply->sub_code(), SUBCODE_RECEIVED);
    EXPECT_EQ(reply->timestamp(), timestamp);
    EXPECT_EQ(reply->length(), 24);
    EXPECT_EQ(reply->checksum(), Checksum(*reply));
  }
}

TEST_F(DataChannelTest, PacketsMayComeInAnyOrderAndMoreThanOnce) {
  CDataCHProcess process(viewer.send_stream);
  const std::string content = Pattern(60000);
  auto packets = MakeItemPackets(2, 1, "in", content);
  packets.insert(packets.end(), packets.begin() + 1, packets.begin() + 5);
  std::shuffle(packets.begin() + 1, packets.end() - 1, std::mt19937(3));
  int completed = 0;
  std::string name;
  for (const auto& packet : packets) completed += process.RecvHandler(packet, name);
  EXPECT_EQ(completed, 1);
  EXPECT_TRUE(ReadFile(process.GetWorkDir() + "/in") == content);
}

// The viewer loses one packet in twenty, of any kind. It sends again what it is asked for, and
// the description when it hears nothing.
TEST_F(DataChannelTest, ItemsArriveWholeWhenPacketsAreLost) {
  CDataCHProcess process(viewer.send_stream, milliseconds(100));
  std::mt19937 random(5);
  int lost = 0;
  for (uint32_t item = 1; item <= 12; ++item) {
    const std::string content = Pattern(item * item * 20000);
    const auto packets = MakeItemPackets(2, item, "in", content);
    bool received = false;
    const auto send = [&](const DataChannelPacket& packet) {
      if (random() % 20 == 0) {
        ++lost;
        return;
      }
      std::string name;
      received |= process.RecvHandler(packet, name) == CDataCHProcess::ITEM_RECEIVED;
    };
    for (const auto& packet : packets) send(packet);
    while (!received) {
      const auto request = viewer.Receive(1);
      if (!request) {
        send(packets[0]);
        continue;
      }
      ASSERT_EQ(request->type(), PACKET_LOST_1);
      ASSERT_EQ(request->sub_code(), SUBCODE_LOST);
      ASSERT_EQ(request->timestamp(), item);
      ASSERT_LE(request->packet_index(), packets.size());
      send(packets.at(request->packet_index() - 1));
    }
    while (viewer.Receive(0)) {
    }
    EXPECT_TRUE(ReadFile(process.GetWorkDir() + "/in") == content) << item;
  }
  EXPECT_GT(lost, 50);
}

TEST_F(DataChannelTest, AnItemOfBothSidesMayHaveTheSameTimestamp) {
  CDataCHProcess process(viewer.send_stream);
  process.PushItem(MakeFile("out", "out"));
  const auto info = viewer.Receive();
  ASSERT_TRUE(info && viewer.Receive());
  std::string name;
  EXPECT_EQ(ReceiveAll(process, MakeItemPackets(2, info->timestamp(), "in", "in"), name), 1);
  EXPECT_EQ(ReadFile(process.GetWorkDir() + "/in"), "in");
  EXPECT_TRUE(fs::exists(dir.path() + "/out")) << "the outgoing item has not been answered";
}

TEST_F(DataChannelTest, PacketsCannotNameOrOverfillAFile) {
  CDataCHProcess process(viewer.send_stream);
  std::string name;
  auto packets = MakeItemPackets(2, 1, "../../escape", Pattern(3000));
  // A data packet that looks like a description, then the description itself.
  DataChannelPacket forged = packets[0];
  forged.set_packet_index(2);
  EXPECT_EQ(process.RecvHandler(forged, name), 0);
  EXPECT_EQ(ReceiveAll(process, packets, name), -4);

  packets = MakeItemPackets(2, 2, "in", "1234");
  EXPECT_EQ(process.RecvHandler(packets[0], name), 0);
  DataChannelPacket beyond = packets[1];
  beyond.set_packet_count(0xFFFFFFFF);
  beyond.set_packet_index(0xFFFFFFFF);
  EXPECT_EQ(process.RecvHandler(beyond, name), 0);
  DataChannelPacket longer = packets[1];
  longer.set_data_size(1436);
  EXPECT_EQ(process.RecvHandler(longer, name), 1);
  EXPECT_EQ(ReadFile(process.GetWorkDir() + "/in"), "1234");

  for (size_t size : {size_t{1437}, size_t{40000}}) {
    longer.set_data_size(size);
    EXPECT_EQ(process.RecvHandler(longer, name), -1);
  }
}

TEST_F(DataChannelTest, RefusesWhatIsNotAllowedOrTooMuch) {
  CDataCHProcess process(viewer.send_stream);
  bool allowed = false;
  process.SetFileGate([&allowed] { return allowed; });
  std::string name;
  EXPECT_EQ(ReceiveAll(process, MakeItemPackets(128, 1, "in", "x"), name), -8);
  allowed = true;
  EXPECT_EQ(ReceiveAll(process, MakeItemPackets(128, 2, "in", "x"), name), 1);

  // Two that would fill the directory together, before a byte of them is here.
  const auto announce = [&](CDataCHProcess& to) {
    static uint32_t item = 3;
    auto packet = MakeItemPackets(2, ++item, "large", "x")[0];
    std::string data("large", 6);
    PutLe(data, fs::space(runtime).available / 3, 8);
    packet.SetData(data.data(), data.size());
    packet.set_flags(DataChannelPacket::SizeIs64Bit);
    return to.RecvHandler(packet, name);
  };
  CDataCHProcess other(viewer.send_stream);
  {
    CDataCHProcess ended(viewer.send_stream);
    EXPECT_EQ(announce(ended), 0);
    EXPECT_EQ(announce(other), -5);
    EXPECT_EQ(ReceiveAll(other, MakeItemPackets(2, 1, "text", "x"), name), 1);
  }
  EXPECT_EQ(announce(process), 0);
  EXPECT_EQ(announce(process), -5);
}

TEST_F(DataChannelTest, FileBrowserItemsAreDescribedInJson) {
  CDataCHProcess process(viewer.send_stream);
  process.SetFile64(true);
  const std::string path = MakeFile("out", "12345");
  process.PushItem(0, path, PACKET_FILE_ITEM_ODD, 0, false, nullptr);
  const auto info = viewer.Receive();
  ASSERT_TRUE(info);
  const std::string json = R"({"filename":"out","size":5})";
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(info->data().data()), info->data().size()),
            json);

  auto packets = MakeItemPackets(128, 7, "", "12345");
  packets[0].SetData(json.data(), json.size());
  std::string name;
  EXPECT_EQ(ReceiveAll(process, packets, name), 1);
  EXPECT_EQ(ReadFile(process.GetWorkDir() + "/out"), "12345");
  EXPECT_TRUE(fs::exists(path));
}

TEST_F(DataChannelTest, PacketsThatAskForItAreConfirmed) {
  std::string name;
  for (int mode : {0, 1}) {
    CDataCHProcess process(viewer.send_stream);
    process.SetAckMode(mode);
    auto packets = MakeItemPackets(2, 1, "in", Pattern(5000));
    packets[1].set_flags(DataChannelPacket::WaitForAck);
    process.RecvHandler(packets[0], name);
    process.RecvHandler(packets[1], name);
    const auto echo = viewer.Receive(0);
    ASSERT_EQ(echo.has_value(), mode == 1);
    if (!echo) continue;
    EXPECT_EQ(echo->sub_code(), SUBCODE_ACK);
    EXPECT_EQ(echo->checksum(), Checksum(*echo));
    EXPECT_TRUE(std::ranges::equal(echo->data(), packets[1].data()));
  }
}

TEST_F(DataChannelTest, SmallItemsAndEchoes) {
  CDataCHProcess process(viewer.send_stream);
  for (size_t size : {size_t{5}, size_t{1436}, size_t{4000}}) {
    const std::string text = Pattern(size);
    std::string received;
    EXPECT_EQ(ReceiveAll(process, MakeItemPackets(6, 1, "1", text), received),
              CDataCHProcess::SMALL_ITEM_RECEIVED);
    EXPECT_TRUE(received == text);
  }
  DataChannelPacket echo = MakeItemPackets(PACKET_ECHO, 5, "ping", "")[0];
  std::string name;
  EXPECT_EQ(process.RecvHandler(echo, name), 0);
  auto reply = viewer.Receive(0);
  ASSERT_TRUE(reply);
  EXPECT_EQ(reply->type(), PACKET_ECHO_REPLY);
  EXPECT_EQ(reply->checksum(), Checksum(*reply));
  reply->set_type(PACKET_ECHO);
  reply->UpdateChecksum();
  EXPECT_TRUE(std::ranges::equal(reply->bytes(), echo.bytes()));
}

TEST_F(DataChannelTest, EachChannelHasADirectoryThatGoesWithIt) {
  std::string path;
  {
    CDataCHProcess one(viewer.send_stream), other(viewer.send_stream);
    EXPECT_NE(one.GetWorkDir(), other.GetWorkDir());
    path = one.GetWorkDir();
    std::string name;
    ReceiveAll(one, MakeItemPackets(2, 1, "in", "x"), name);
    one.RecvHandler(MakeItemPackets(2, 2, "half", "x")[0], name);
    // An item that is still waiting to be sent goes as well.
    for (int i = 0; i < 6; ++i) one.PushItem(MakeFile(std::to_string(i), "x"));
  }
  EXPECT_FALSE(fs::exists(path));
  EXPECT_TRUE(fs::is_empty(dir.path()));
}

TEST_F(DataChannelTest, TheKindOfAnItemFileIsRead) {
  const std::string path = WriteItemFile("TEST.DAT", ITEM_CHAT, true, "text");
  EXPECT_EQ(CDataCHProcess::GetFileType(path), ITEM_CHAT);
  EXPECT_EQ(fs::file_size(path), 68u);
  EXPECT_EQ(CDataCHProcess::GetFileType(MakeFile("short", "1.0.0.0")), ITEM_UNKNOWN);
  EXPECT_EQ(CDataCHProcess::GetFileType(dir.path() + "/missing"), ITEM_UNKNOWN);
}
