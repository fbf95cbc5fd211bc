#include "media/transport_sink.h"

#include <gtest/gtest.h>

#include <numeric>

#include "envdata/env_data.h"
#include "transport/socket_stream_virtual.h"

namespace {

/// Keeps each frame that is sent.
class RecordingLink : public TlvLink {
 public:
  bool IsConnected() const override { return connected; }
  void Close() override { connected = false; }
  ssize_t SendTlvData(TLV_TAG, const void* data, size_t size) override {
    if (!connected) return -1;
    const auto* bytes = static_cast<const uint8_t*>(data);
    frames.emplace_back(bytes, bytes + size);
    return static_cast<ssize_t>(size);
  }
  ssize_t recv_tlv(TLV_TAG, void*, size_t, int) override { return 0; }
  ssize_t peek_tlv(TLV_TAG, void*, size_t) override { return 0; }
  ssize_t tlv_size(TLV_TAG) override { return 0; }

  std::vector<std::vector<uint8_t>> frames;
  bool connected = true;
};

class TransportSinkTest : public testing::Test {
 protected:
  TransportSinkTest() {
    env_->video_stream_ = std::make_shared<socket_stream_virtual>(TLV_VIDEO1, link_, true);
    env_->audio_stream_ = std::make_shared<socket_stream_virtual>(TLV_AUDIO, link_, false);
  }

  void SendPicture(size_t size) {
    std::vector<uint8_t> bytes(size);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    MediaPkg package{.display_id = 2, .size = size, .data = bytes.data(), .type = 17};
    const ObjEvent event = MakeDataEvent(E_MEDIA_DATA, &package);
    sink_.HandleEvent(&event);
  }
  void SendSound(uint32_t time, std::vector<uint8_t> bytes) {
    AudioPkg package{
        .Size = static_cast<uint32_t>(bytes.size()), .Time = time, .Data = bytes.data()};
    const ObjEvent event = MakeDataEvent(E_AUDIO_DATA, &package);
    sink_.HandleEvent(&event);
  }
  std::vector<size_t> Sizes() const {
    std::vector<size_t> sizes;
    for (const auto& frame : link_->frames) sizes.push_back(frame.size());
    return sizes;
  }

  std::shared_ptr<RecordingLink> link_ = std::make_shared<RecordingLink>();
  std::shared_ptr<CEnvData> env_ = std::make_shared<CEnvData>();
  CTransportSink sink_{nullptr, env_};
};

using Bytes = std::vector<uint8_t>;

TEST_F(TransportSinkTest, PicturesHaveTheFieldsThatTheViewerAskedFor) {
  SendPicture(3);
  EXPECT_EQ(link_->frames, (std::vector<Bytes>{{3, 0, 0, 0}, {0, 1, 2}}));

  link_->frames.clear();
  env_->client_av_sync_ = env_->multi_video_stream_ = env_->multi_video_type_ = true;
  SendPicture(2500);
  EXPECT_EQ(Sizes(), (std::vector<size_t>{4, 4, 4, 4, 1024, 1024, 452}));
  EXPECT_EQ(link_->frames[0], (Bytes{0xC4, 0x09, 0, 0}));
  EXPECT_EQ(link_->frames[1][0] & 1, 0);
  EXPECT_EQ(link_->frames[2], (Bytes{2, 0, 0, 0}));
  EXPECT_EQ(link_->frames[3], (Bytes{17, 0, 0, 0}));
  EXPECT_EQ(link_->frames[5][0], 1024 % 256);

  // The time is odd once after a change of the transport.
  const ObjEvent change{.type = E_TRANSPORT_CONFIG};
  sink_.HandleEvent(&change);
  link_->frames.clear();
  SendPicture(1);
  SendPicture(1);
  EXPECT_EQ(link_->frames[1][0] & 1, 1);
  EXPECT_EQ(link_->frames[6][0] & 1, 0);

  env_->flow_control_ = true;
  link_->frames.clear();
  SendPicture(1);
  EXPECT_EQ(link_->frames, (std::vector<Bytes>{{1, 0, 0, 0, 0, 0, 0, 0}, {0}}));
}

TEST_F(TransportSinkTest, SoundCountsFromItsFirstPacketOrTellsTheClock) {
  SendSound(1000, {7, 8});
  SendSound(1020, {});
  EXPECT_EQ(link_->frames,
            (std::vector<Bytes>{{2, 0, 0, 0, 0, 0, 0, 0}, {7, 8}, {0, 0, 0, 0, 20, 0, 0, 0}}));
  link_->frames.clear();
  env_->client_av_sync_ = true;
  SendSound(1040, {9});
  EXPECT_EQ(link_->frames, (std::vector<Bytes>{{1, 0, 0, 0, 0x10, 4, 0, 0}, {9}}));
}

}  // namespace
