#include "datachannel/data_ch_receiver.h"

#include <gtest/gtest.h>

#include <condition_variable>

#include "datachannel/testing/viewer_end.h"

namespace {

/// Notes what the receiver signals.
struct Listener : CBaseObj {
  void HandleEvent(const ObjEvent* event) override {
    const auto* data = reinterpret_cast<const void*>(event->data);
    std::string text = std::to_string(event->type) + " ";
    text += event->type == CDataCHReceiver::FILE_REQUEST
                ? std::to_string(static_cast<const DataChannelPacket*>(data)->type())
                : std::string(static_cast<const char*>(data));
    std::lock_guard lock(mutex);
    events.push_back(text);
    changed.notify_all();
  }
  std::vector<std::string> Wait(size_t count) {
    std::unique_lock lock(mutex);
    changed.wait_for(lock, std::chrono::seconds(5), [&] { return events.size() >= count; });
    return events;
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::vector<std::string> events;
};

struct ReceiverTest : testing::Test {
  ReceiverTest() {
    TestRuntimeDir();
    receiver = std::make_shared<CDataCHReceiver>(nullptr, viewer.send_stream, viewer.recv_stream);
    receiver->Connect("ToEnvMgr", session.get());
    receiver->Connect("ToFileMgr", files.get());
    EXPECT_EQ(receiver->Init(), 0);
    EXPECT_EQ(receiver->Start(), 0);
  }

  ViewerEnd viewer;
  const std::shared_ptr<Listener> session = std::make_shared<Listener>();
  const std::shared_ptr<Listener> files = std::make_shared<Listener>();
  std::shared_ptr<CDataCHReceiver> receiver;
};

}  // namespace

TEST_F(ReceiverTest, EachPacketReachesThoseItIsFor) {
  const auto send_item = [&](uint8_t type, const std::string& name) {
    for (const auto& packet : MakeItemPackets(type, type, name, Pattern(3000))) viewer.Send(packet);
  };
  const auto send = [&](uint8_t type, uint16_t channel, uint16_t sub_code, uint16_t length) {
    DataChannelPacket packet;
    packet.set_type(type);
    packet.set_channel(channel);
    packet.set_sub_code(sub_code);
    packet.set_data_size(length - 24);
    viewer.Send(packet);
  };
  send(17, 1, 0, 24);     // another channel
  send(17, 0, 0, 40000);  // longer than a packet
  send(23, 0, 0, 0);
  send_item(128, "browser");
  send_item(129, "session");
  send(129, 0, 0xFFFF, 24);
  send(128, 0, 0xFFFF, 24);
  send_item(2, "last");

  EXPECT_EQ(session->Wait(2), (std::vector<std::string>{"23 session", "23 last"}));
  EXPECT_EQ(files->Wait(3), (std::vector<std::string>{"19 23", "24 browser", "24 "}));
  EXPECT_EQ(receiver->Stop(), 0);
}

TEST_F(ReceiverTest, EndsWithTheTransport) {
  viewer.link->Close();
  EXPECT_EQ(receiver->Join(3000), 0);
}

// Producers push from their own threads while items arrive and answers free the queue.
TEST_F(ReceiverTest, BothDirectionsAtOnce) {
  constexpr int kItems = 20;
  TestDir dir;
  std::vector<std::thread> producers;
  for (int producer = 0; producer < 3; ++producer)
    producers.emplace_back([&, producer] {
      for (int i = 0; i < kItems; ++i) {
        const std::string path =
            dir.path() + "/" + std::to_string(producer) + "-" + std::to_string(i);
        WriteFile(path, Pattern(5000));
        receiver->process()->PushItem(path);
      }
    });
  std::thread uploads([&] {
    for (uint32_t i = 1; i <= kItems; ++i)
      for (const auto& packet : MakeItemPackets(2, i, std::to_string(i), Pattern(5000)))
        viewer.Send(packet);
  });

  std::map<uint32_t, int> left;
  int sent = 0, replies = 0;
  while (sent < 3 * kItems || replies < kItems) {
    auto packet = viewer.Receive();
    ASSERT_TRUE(packet) << sent << " " << replies;
    if (packet->sub_code() == SUBCODE_RECEIVED) {
      ++replies;
      continue;
    }
    if (++left[packet->timestamp()] < static_cast<int>(packet->packet_count())) continue;
    ++sent;
    packet->set_type(PACKET_FILE_ITEM);
    packet->set_sub_code(SUBCODE_RECEIVED);
    packet->set_data_size(0);
    viewer.Send(*packet);
  }
  for (auto& producer : producers) producer.join();
  uploads.join();
  EXPECT_EQ(session->Wait(kItems).size(), size_t{kItems});
  receiver->Stop();
}
