#include "media/encoder_video.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>

#include "envdata/env_data.h"

namespace {

/// Keeps its planes itself and encodes nothing.
class TestEncoder : public CEncoderVideo {
 public:
  TestEncoder() : CEncoderVideo(nullptr, "EncTest_") {}
  ~TestEncoder() override { Stop(); }

  bool can_apply = true;
  std::atomic<int> encoded = 0;

 private:
  bool Load() override { return true; }
  bool Apply(const VideoConfig& config) override {
    if (!can_apply) return false;
    const size_t size = size_t{config.DstWidth} * config.DstHeight;
    memory_.resize(3 * size);
    for (size_t i = 0; i < 3; ++i) planes_[i] = &memory_[i * size];
    return true;
  }
  void Release() override { planes_[0] = nullptr; }
  uint8_t* const* Planes() override { return planes_[0] ? planes_ : nullptr; }
  int Encode() override { return ++encoded; }

  std::vector<uint8_t> memory_;
  uint8_t* planes_[3] = {};
};

class Source : public CBaseObj {
 public:
  void HandleEvent(const ObjEvent* event) override {
    if (event->type != E_MEDIA_CONSUMED) return;
    ++answers;
    answers.notify_all();
  }
  std::atomic<int> answers = 0;
};

// A captor waits for its answer before it does anything else, so none may be left out.
TEST(EncoderVideo, SourceIsAnsweredWhateverHappensToItsPicture) {
  Source source;
  auto encoder = std::make_shared<TestEncoder>();
  encoder->Bind(std::make_shared<CEnvData>(), 1);
  encoder->SetSource(&source);
  ASSERT_EQ(encoder->Init(), 0);
  ASSERT_EQ(encoder->Start(), 0);

  std::vector<uint8_t> pixels(64 * 64 * 4);
  VideoConfig config{.SrcWidth = 64, .SrcHeight = 64, .DstWidth = 64, .DstHeight = 64};
  config.ScaleRatio = 1;
  config.CfgAction = VIDEO_CFG_APPLY | VIDEO_CFG_RESET;
  const struct {
    bool can_apply;
    uint32_t width;  // 0 makes the conversion fail
  } cases[] = {{true, 64}, {false, 64}, {true, 0}, {true, 64}};
  int answers = 0;
  for (const auto& c : cases) {
    encoder->can_apply = c.can_apply;
    config.DstWidth = c.width;
    ObjEvent reconfigure = MakeDataEvent(E_VIDEO_RECONFIG, &config);
    encoder->PostEvent(&reconfigure, true);
    MediaPkg picture{.size = pixels.size(), .data = pixels.data()};
    ObjEvent frame = MakeDataEvent(E_MEDIA_DATA, &picture);
    encoder->PostEvent(&frame, false);
    source.answers.wait(answers++);
    EXPECT_EQ(source.answers, answers);
  }
  encoder->Stop();
  EXPECT_EQ(encoder->encoded, 2);
}

}  // namespace
