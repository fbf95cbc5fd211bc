#include "envdata/env_data.h"

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <string>
#include <thread>

#include "base/registry.h"
#include "base/test_dir.h"

namespace {

class EnvDataTest : public ::testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(Registry::Instance().SetPath(directory_.path() + "/global.conf"));
  }

  TestDir directory_;
};

TEST_F(EnvDataTest, ConfiguredFrameRateWinsOverTheViewers) {
  EXPECT_EQ(CEnvData().GetVideoCfg(0).fps, 30);
  Registry::Instance().WriteInt("SharpFPS", 20);
  CEnvData data;
  data.SetFps(10, 12, 0);
  EXPECT_EQ(data.GetVideoCfg(0).fps, 20);
  data.UseSmoothFps(0);
  EXPECT_EQ(data.GetVideoCfg(0).fps, 12);
  data.SetFps(0, 0, 0);
  EXPECT_EQ(data.GetVideoCfg(0).fps, 15);
}

TEST_F(EnvDataTest, FeatureWordSetsFlags) {
  struct Case {
    uint32_t features;
    bool data, clipboard, square;
  };
  for (const Case& c :
       {Case{0x30, true, false, false}, Case{0x200, false, false, false},
        Case{0x220, true, true, false}, Case{0x0B000040, false, false, false},
        Case{0x07000000, false, false, false}, Case{0x07000040, false, false, true}}) {
    CEnvData data;
    data.features_ = c.features;
    data.current_size_ = {1920, 1080};
    data.DumpFeatures();
    SCOPED_TRACE(c.features);
    EXPECT_EQ(data.data_channel_, c.data);
    EXPECT_EQ(data.has_clipboard_, c.clipboard);
    EXPECT_EQ(data.clipboard_sync_, c.clipboard);
    EXPECT_EQ(data.GetVideoCfg(0).box.width, c.square ? 1024 : 1920);
  }
}

TEST_F(EnvDataTest, MonitorsComeAndGoWhileTheyAreRead) {
  CEnvData data;
  std::atomic<bool> stop = false;
  std::thread captor([&] {
    while (!stop) {
      data.UpdateVideoCfg(1, [](VideoCfg& cfg) { ++cfg.packets; });
      data.SetCurDim({800, 600}, 1);
      data.GetVideoCfg(1);
    }
  });
  for (int i = 0; i < 200; ++i) {
    data.SetVideoMonitors({{1920, 1080}, {1280, 1024}});
    data.SetVideoMonitors({{1920, 1080}});
  }
  stop = true;
  captor.join();
  data.SetVideoMonitors({{1920, 1080}, {1280, 1024}});
  EXPECT_EQ(data.GetVideoCfg(1).box.width, 1280);
  EXPECT_EQ(data.GetVideoCfg(1).packets, 0u);
  data.SetCurDim({640, 480}, 7);
  EXPECT_EQ(data.GetVideoCfg(7).box.width, 0);
}

}  // namespace
