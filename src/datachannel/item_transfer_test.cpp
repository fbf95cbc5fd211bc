#include "datachannel/item_transfer.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/file_time.h"
#include "base/text.h"
#include "datachannel/data_ch_process.h"
#include "datachannel/item_trans_log.h"
#include "datachannel/testing/viewer_end.h"

namespace fs = std::filesystem;

namespace {

struct ItemTransferTest : testing::Test {
  CItemTransfer::Item Item(uint8_t type, uint16_t sub_code) {
    return {.dir = dir.path() + "/",
            .name = "item",
            .type = type,
            .sub_code = sub_code,
            .timestamp = 0x13254599};
  }
  TestDir dir;
  ViewerEnd viewer;
};

}  // namespace

TEST(ItemTransfer, BatchesFollowTheMeasuredRate) {
  const struct {
    uint32_t batch;
    int64_t elapsed;
    uint32_t next;
  } cases[] = {{256, 0, 256},    {256, 5000, 64},  {256, 50, 2048},
               {256, 1000, 256}, {300, 2000, 150}, {2048, 1, 2048}};
  for (const auto& c : cases) EXPECT_EQ(NextBatchSize(c.batch, c.elapsed), c.next) << c.elapsed;
}

TEST_F(ItemTransferTest, TheIdNamesAVersionOfAFile) {
  const std::string path = dir.path() + "/item";
  WriteFile(path, "x");
  SetFileTimes(path, 1000, 1000);
  ItemId first, same, later;
  EXPECT_TRUE(MakeItemId(path, first) && MakeItemId(path, same));
  EXPECT_EQ(first, same);
  SetFileTimes(path, 1000, 1001);
  EXPECT_TRUE(MakeItemId(path, later));
  EXPECT_NE(first, later);
  EXPECT_FALSE(MakeItemId("", later));
}

TEST_F(ItemTransferTest, ABatchWaitsForItsConfirmation) {
  WriteFile(dir.path() + "/item", Pattern(300 * 1436));
  auto transfer = std::make_shared<CItemTransfer>(viewer.send_stream, Item(2, 0));
  transfer->SetAckMode(true);
  transfer->Start();
  for (int i = 1; i <= 257; ++i) {
    const auto packet = viewer.Receive();
    ASSERT_TRUE(packet);
    EXPECT_EQ((packet->flags() & DataChannelPacket::WaitForAck) != 0, i == 257) << i;
  }
  EXPECT_FALSE(viewer.Receive(1));
  transfer->OnAck();
  const auto next = viewer.Receive();
  ASSERT_TRUE(next);
  EXPECT_EQ(next->packet_index(), 258u);
  transfer->Finish();
}

// The sender stops in mid-item; a transfer rebuilt from the log files sends the rest, and the
// receiver, who has kept the beginning, gets the whole.
TEST_F(ItemTransferTest, AResumedTransferGoesOnWhereItStopped) {
  TestRuntimeDir();
  const std::string content = Pattern(600 * 1436 + 5);
  WriteFile(dir.path() + "/item", content);
  CDataCHProcess receiver(nullptr);
  std::string name;
  uint32_t last = 0;
  {
    auto transfer = std::make_shared<CItemTransfer>(viewer.send_stream, Item(128, 0));
    transfer->SetAckMode(true);  // nobody confirms: it goes no further than the first batch
    transfer->Start();
    for (int i = 0; i < 200; ++i) {
      const auto packet = viewer.Receive();
      ASSERT_TRUE(packet);
      receiver.RecvHandler(*packet, name);
      last = packet->packet_index();
    }
    transfer->Finish();
    while (const auto packet = viewer.Receive(0)) {
      receiver.RecvHandler(*packet, name);
      last = packet->packet_index();
    }
    CItemTransLog log(dir.path() + "/");
    EXPECT_EQ(log.Save(*transfer), 0);
  }
  ASSERT_LT(last, 600u);

  CItemTransLog log(dir.path() + "/");
  ASSERT_TRUE(log.Load(0, log.LogFileName(0)));
  auto resumed = std::make_shared<CItemTransfer>(viewer.send_stream, Item(128, SUBCODE_RESUMED));
  ASSERT_EQ(log.Restore(*resumed), 0);
  resumed->Start();
  int result = 0;
  for (uint32_t index = last + 1; index <= 602; ++index) {
    const auto packet = viewer.Receive();
    ASSERT_TRUE(packet);
    ASSERT_EQ(packet->packet_index(), index);
    result = receiver.RecvHandler(*packet, name);
  }
  EXPECT_EQ(result, CDataCHProcess::ITEM_RECEIVED);
  EXPECT_TRUE(ReadFile(receiver.GetWorkDir() + "/item") == content);
  resumed->Finish();
}

TEST_F(ItemTransferTest, AChangedFileIsNotResumed) {
  const std::string path = dir.path() + "/item";
  WriteFile(path, Pattern(5000));
  ItemId id;
  ASSERT_TRUE(MakeItemId(path, id));
  TransLogEntry entry = {.name = "item", .dir = dir.path() + "/", .packet_index = 3};
  for (bool changed : {false, true}) {
    if (changed) SetFileTimes(path, 1000, 1000);
    auto transfer = std::make_shared<CItemTransfer>(viewer.send_stream, Item(129, SUBCODE_RESUMED));
    entry.id = ToHex(id.data(), id.size(), true);
    transfer->Restore(entry);
    transfer->Start();
    transfer->Join(-1);
    const auto packet = viewer.Receive(0);
    EXPECT_EQ(packet ? packet->packet_index() : 0, changed ? 0u : 4u);
    while (viewer.Receive(0)) {
    }
  }
}

TEST_F(ItemTransferTest, ATextOrADescriptionTravelsAlone) {
  for (uint16_t sub_code : {SUBCODE_DATA, SUBCODE_RESUMED}) {
    auto transfer = std::make_shared<CItemTransfer>(viewer.send_stream, Item(0, sub_code));
    transfer->Restore({.name = "text", .second_path = "there", .size = 7, .packet_index = 5});
    transfer->Start();
    transfer->Join(-1);
    const auto packet = viewer.Receive(0);
    ASSERT_TRUE(packet);
    ByteReader reader(packet->data());
    EXPECT_EQ(reader.Text(), "text");
    EXPECT_EQ(packet->packet_index(), sub_code == SUBCODE_DATA ? 1u : 5u);
    if (sub_code == SUBCODE_DATA) continue;
    EXPECT_EQ(reader.U32Le(), 7u);
    reader.Skip(16);
    EXPECT_EQ(reader.Text(), "there");
  }
}

TEST_F(ItemTransferTest, TheLogIsWrittenReadAndDeleted) {
  const std::string base = dir.path() + "/";
  const std::string log_file = base + "TransLog00.dat", progress_file = base + "13254599.tr";
  TransLogEntry entry;
  entry.name = "item";
  entry.dir = base + "a,b/";
  entry.second_path = "other,place";
  entry.size = 5;
  entry.id = "30313233343536373839616263646566";
  entry.packet_count = 9;
  entry.packet_index = 8;
  entry.missing = "3,7,";
  fs::create_directory(entry.dir);

  CItemTransfer transfer(nullptr, Item(2, 0));
  transfer.Restore(entry);
  CItemTransLog log(base);
  EXPECT_EQ(log.Save(transfer), 0);
  EXPECT_EQ(ReadFile(log_file), "\xEF\xBB\xBFSum=1\n[13254599]\nFileName=item\nSize=5\nPath=" +
                                    entry.dir + ",other,place\nMD5=" + entry.id + "\nTPkt=9\n");
  EXPECT_EQ(ReadFile(entry.dir + "13254599.tr"),
            "\xEF\xBB\xBFMD5=" + entry.id + "\nIdx=8\nLPkt=3,7,\n");

  // The progress file lies where others may write: it must not redirect the transfer.
  WriteFile(entry.dir + "13254599.tr", "\xEF\xBB\xBFIdx=6\nLPkt=3,7\nFileName=../../secret\n");
  CItemTransLog read(base);
  EXPECT_TRUE(read.Load(0, log_file));
  CItemTransfer restored(nullptr, Item(2, 0));
  EXPECT_EQ(read.Restore(restored), 0);
  const TransLogEntry after = restored.Record();
  EXPECT_EQ(after.name, "item");
  EXPECT_EQ(after.dir, entry.dir);
  EXPECT_EQ(after.second_path, entry.second_path);
  EXPECT_EQ(after.id, entry.id);
  EXPECT_EQ(after.packet_index, 6u);
  EXPECT_EQ(after.missing, "3,") << "a number without its comma is not complete";

  EXPECT_EQ(log.Remove(transfer), 0);
  EXPECT_EQ(log.Remove(transfer), -2);
  EXPECT_FALSE(fs::exists(log_file));
  EXPECT_TRUE(fs::is_empty(entry.dir));

  entry.name = "item\nPath=/etc/,";
  transfer.Restore(entry);
  EXPECT_EQ(log.Save(transfer), -3);
  WriteFile(log_file, "Sum=1\n[13254599]\nFileName=item\n");
  EXPECT_TRUE(CItemTransLog(base).Load(0, log_file));
  EXPECT_EQ(log.Restore(transfer), -2);
}
