// The whole chain from a real X server to the viewer, whose pictures ffmpeg decodes.
#include "media/media_mgr.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/obj_mgr.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "capture/media_pkg.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "media/drm_nodes.h"
#include "media/testing/viewer.h"
#include "transport/socket_stream_virtual.h"

namespace {

using namespace std::chrono_literals;

testing::AssertionResult Shows(const Image& image, int column, int row, uint32_t colour,
                               int tolerance = 8) {
  const uint32_t seen = image.At(column, row);
  for (int shift : {0, 8, 16})
    if (std::abs(static_cast<int>(seen >> shift & 255) - static_cast<int>(colour >> shift & 255)) >
        tolerance)
      return testing::AssertionFailure() << "(" << column << ", " << row << ") shows " << std::hex
                                         << seen << ", not " << colour;
  return testing::AssertionSuccess();
}

/// Stands for the session that owns the media manager.
class Owner : public CBaseObj {
 public:
  void HandleEvent(const ObjEvent* event) override {
    std::lock_guard lock(mutex_);
    events_.push_back(event->type);
    changed_.notify_all();
  }
  bool WaitFor(int32_t type) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 10s, [&] { return std::ranges::count(events_, type) > 0; });
  }

 private:
  std::mutex mutex_;  // guards events_
  std::condition_variable changed_;
  std::vector<int32_t> events_;
};

class MediaMgrTest : public testing::Test {
 protected:
  void SetUp() override {
    Registry::Instance().SetPath(dir_.path() + "/global.conf");
    GLOBAL_ASIO = std::make_shared<BoostAsio>("asio", 2);
    CObjMgr::Instance().SetPassInterval(10ms);
  }
  void TearDown() override {
    EndSession();
    GLOBAL_ASIO.reset();
  }

  void StartSession(uint32_t profile = 0, bool multi_window = false,
                    std::shared_ptr<TlvLink> link = nullptr) {
    auto screen = std::make_shared<ScreenMgr>(GLOBAL_ASIO, multi_window);
    ASSERT_TRUE(screen->IsReady());
    ScreenMgr::SetInstance(screen);
    screen->Start();
    if (multi_window) {
      ASSERT_TRUE(screen->SetActiveMonitorWithId(kMultiWindowMonitorId));
    }
    env_ = std::make_shared<CEnvData>();
    env_->encoder_profile_ = profile;
    env_->pp_config_ = accepts_hardware_;
    env_->overlapping_ack_ = overlapping_ack_;
    viewer_ = std::make_unique<MediaViewer>(*env_);
    if (link) env_->video_stream_ = std::make_shared<socket_stream_virtual>(TLV_VIDEO1, link, true);
    media_ = std::make_shared<CMediaMgr>(owner_.get(), env_);
    ASSERT_EQ(media_->Init(), 0);
    media_->Start();
  }
  void EndSession() {
    if (media_) media_->Stop();
    media_.reset();
    ScreenMgr::SetInstance(nullptr);
  }
  void Send(int32_t type) {
    const ObjEvent event{.type = type};
    media_->HandleEvent(&event);
  }

  TestDir dir_;
  bool accepts_hardware_ = false;  // what a GPU encodes
  bool overlapping_ack_ = false;
  // Shared, since the dispatcher may still hold it when the test ends.
  const std::shared_ptr<Owner> owner_ = std::make_shared<Owner>();
  std::shared_ptr<CEnvData> env_;
  std::unique_ptr<MediaViewer> viewer_;
  std::shared_ptr<CMediaMgr> media_;
};

TEST_F(MediaMgrTest, ViewerSeesWhatIsOnTheScreen) {
  struct Case {
    int width, height;
    uint32_t profile;
  };
  for (const Case& c :
       {Case{1280, 720, 0}, Case{1366, 768, 3}, Case{1367, 769, 0}, Case{801, 601, 3}}) {
    SCOPED_TRACE(testing::Message() << c.width << "x" << c.height << " profile " << c.profile);
    auto server = XServer::Virtual(c.width, c.height);
    server->Paint(0, 0, c.width, c.height, 0x2060D0);
    server->Paint(100, 60, 64, 32, 0xE02040);
    StartSession(c.profile);
    std::vector<ReceivedPicture> pictures;
    for (int i = 0; i < 3; ++i) {
      auto picture = viewer_->FetchPicture();
      ASSERT_TRUE(picture);
      EXPECT_EQ(picture->type, (i == 0 ? 1 : 0) | (c.profile == 3 ? 16 : 0));
      pictures.push_back(*picture);
    }
    const auto images = Decode(pictures);
    ASSERT_EQ(images.size(), 3u);
    const Image& image = images.back();
    EXPECT_EQ(image.width, c.width & ~1);
    EXPECT_EQ(image.height, c.height & ~1);
    EXPECT_TRUE(Shows(image, 132, 76, 0xE02040));
    EXPECT_TRUE(Shows(image, image.width - 1, image.height - 1, 0x2060D0));
    // The encoder blurs edges, but not their place.
    constexpr int kEdge = 40;
    EXPECT_TRUE(Shows(image, 101, 61, 0xE02040, kEdge));
    EXPECT_TRUE(Shows(image, 162, 90, 0xE02040, kEdge));
    EXPECT_TRUE(Shows(image, 97, 57, 0x2060D0, kEdge));
    EXPECT_TRUE(Shows(image, 166, 94, 0x2060D0, kEdge));
    EndSession();
  }
}

TEST_F(MediaMgrTest, PictureFollowsAChangeOfResolutionAndProfile) {
  auto server = XServer::Dummy(1);
  StartSession();
  ASSERT_TRUE(viewer_->FetchPicture());
  const auto next_configuration = [&]() -> std::optional<ReceivedPicture> {
    for (int i = 0; i < 200; ++i)
      if (auto picture = viewer_->FetchPicture(); !picture || picture->type & 1) return picture;
    return {};
  };
  ASSERT_TRUE(ScreenMgr::Instance()->SetMonitorResolution(1280, 1024, false));
  server->Paint(0, 0, 1280, 1024, 0x808020);
  auto picture = next_configuration();
  ASSERT_TRUE(picture);
  auto images = Decode({*picture});
  ASSERT_EQ(images.size(), 1u);
  EXPECT_EQ(images[0].width, 1280);
  EXPECT_EQ(images[0].height, 1024);
  EXPECT_TRUE(Shows(images[0], 1279, 1023, 0x808020));

  env_->encoder_profile_ = 3;
  picture = viewer_->FetchPicture();
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->type, 0);  // it is coded as before until the captor knows
  Send(E_VIDEO_ENCODER_PROFILE);
  picture = next_configuration();
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->type, 17);
  images = Decode({*picture});
  ASSERT_EQ(images.size(), 1u);
  EXPECT_TRUE(Shows(images[0], 0, 0, 0x808020));
}

TEST_F(MediaMgrTest, MonitorsComeAndGo) {
  auto server = XServer::Dummy(2);
  server->Paint(0, 0, 1920, 1080, 0xC00000);
  server->Paint(1920, 0, 1920, 1080, 0x0000C0);
  StartSession(0, true);
  auto screen = ScreenMgr::Instance();
  const auto show = [&](int32_t monitor) {
    ASSERT_TRUE(screen->SetActiveMonitorWithId(monitor));
    Send(E_SWITCH_MONITOR);
  };
  // Pictures of each monitor, from its first one on.
  std::map<int32_t, std::vector<ReceivedPicture>> pictures;
  const auto fetch = [&](int count) {
    for (int i = 0; i < count; ++i) {
      auto picture = viewer_->FetchPicture();
      ASSERT_TRUE(picture);
      pictures[picture->display_id].push_back(*picture);
    }
  };
  fetch(20);
  ASSERT_EQ(pictures.size(), 2u);
  EXPECT_TRUE(Shows(Decode(pictures[1]).back(), 1000, 500, 0xC00000));
  EXPECT_TRUE(Shows(Decode(pictures[2]).back(), 1000, 500, 0x0000C0));

  // While one stream waits for the viewer, its monitor changes.
  for (const char* mode : {"1280x1024", "1024x768", "1920x1080"}) {
    ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY0", "--mode", mode, "--output", "DUMMY1",
                                    "--mode", mode, "--right-of", "DUMMY0"}),
              0);
    ASSERT_TRUE(screen->UpdateMonitorInfo());
    fetch(3);
  }

  show(2);
  EXPECT_EQ(env_->VideoCount(), 1u);
  fetch(5);  // may be on their way still
  pictures.clear();
  fetch(10);
  EXPECT_EQ(pictures.size(), 1u);
  EXPECT_EQ(pictures.begin()->first, 2);

  show(kMultiWindowMonitorId);
  EXPECT_EQ(env_->VideoCount(), 2u);
  pictures.clear();
  fetch(20);
  EXPECT_EQ(pictures.size(), 2u);
}

TEST_F(MediaMgrTest, NoChangeOfMonitorPutsTheHostFurtherAhead) {
  auto server = XServer::Dummy(2);
  overlapping_ack_ = true;
  StartSession();
  int unacknowledged = 0;
  for (int monitor : {2, 1, 2}) {
    while (viewer_->ReadPicture(1)) ++unacknowledged;
    EXPECT_EQ(unacknowledged, 4);
    ASSERT_TRUE(ScreenMgr::Instance()->SetActiveMonitorWithId(monitor));
    Send(E_SWITCH_MONITOR);
  }
}

TEST_F(MediaMgrTest, SilentSessionTellsItsFormatOnly) {
  auto server = XServer::Virtual(640, 480);
  StartSession();
  EXPECT_EQ(viewer_->Read(TLV_AUDIO, 8),
            (std::vector<uint8_t>{0x00, 0x00, 0xBB, 0x80, 0x00, 0x10, 0x03, 0xC0}));
  const auto packet = viewer_->ReadSound();
  ASSERT_TRUE(packet);
  EXPECT_TRUE(packet->bytes.empty());
  EXPECT_FALSE(viewer_->ReadSound(1));
}

TEST_F(MediaMgrTest, LostTransportEndsTheSession) {
  auto server = XServer::Virtual(640, 480);
  StartSession();
  ASSERT_TRUE(viewer_->FetchPicture());
  viewer_->Close();
  EXPECT_TRUE(owner_->WaitFor(E_EXIT));
}

/// A transport whose buffers are full: it takes nothing more until it is closed.
class StuckLink : public TlvLink {
 public:
  bool IsConnected() const override { return !closed_; }
  void Close() override {
    closed_ = true;
    closed_.notify_all();
  }
  ssize_t SendTlvData(TLV_TAG tag, const void*, size_t size) override {
    if (tag != TLV_VIDEO1) return static_cast<ssize_t>(size);
    stuck_ = true;
    stuck_.notify_all();
    closed_.wait(false);
    return -1;
  }
  ssize_t recv_tlv(TLV_TAG, void* buffer, size_t size, int) override {
    memset(buffer, 0, size);
    return static_cast<ssize_t>(size);
  }
  ssize_t peek_tlv(TLV_TAG, void*, size_t) override { return 0; }
  ssize_t tlv_size(TLV_TAG) override { return 0; }
  void WaitUntilStuck() { stuck_.wait(false); }

 private:
  std::atomic<bool> closed_ = false;
  std::atomic<bool> stuck_ = false;
};

TEST_F(MediaMgrTest, StuckTransportDoesNotHoldTheSession) {
  auto server = XServer::Virtual(640, 480);
  auto link = std::make_shared<StuckLink>();
  StartSession(0, false, link);
  link->WaitUntilStuck();
  const auto start = std::chrono::steady_clock::now();
  EndSession();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 8s);
  // The encoder ends by itself later, and only then lets go of what it uses.
  const std::weak_ptr<CEnvData> session = std::exchange(env_, nullptr);
  EXPECT_FALSE(session.expired());
  link->Close();
  for (int i = 0; i < 500 && !session.expired(); ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(session.expired());
}

TEST_F(MediaMgrTest, EndsWhileTheViewerIsSilent) {
  auto server = XServer::Virtual(640, 480);
  StartSession();
  const auto start = std::chrono::steady_clock::now();
  media_->Stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
}

/// Graphics cards of one maker, with the stand-ins of their drivers.
class Gpu {
 public:
  Gpu(const std::string& vendor, std::initializer_list<const char*> drivers) {
    const std::string sys = dir_.path() + "/sys", dev = dir_.path() + "/dev";
    for (const std::string node : {"card0", "renderD128"}) {
      std::filesystem::create_directories(sys + "/" + node + "/device");
      std::ofstream(sys + "/" + node + "/device/vendor") << vendor << "\n";
      std::ofstream(sys + "/" + node + "/device/device") << "0x1912\n";
    }
    std::filesystem::create_directory(dev);
    std::ofstream{dev + "/renderD128"};
    DrmNodes::Instance() = {.sys = sys, .dev = dev};
    // Once loaded, they are what their names stand for.
    for (const std::string driver : drivers) {
      const std::string path = std::string(DRIVERS) + "/" + driver;
      EXPECT_TRUE(dlopen(path.c_str(), RTLD_NOW)) << dlerror();
    }
  }
  ~Gpu() { unsetenv("STUB_FAULT"); }

  static Gpu Intel() { return Gpu("0x8086", {"libva.so.2", "libva-drm.so.2"}); }
  static Gpu Nvidia() { return Gpu("0x10de", {"libcuda.so", "libnvidia-encode.so.1"}); }

 private:
  TestDir dir_;
};

int RunState() { return Registry::Instance().ReadInt("HardwareAccelerationRunState"); }

class GpuTest : public MediaMgrTest, public testing::WithParamInterface<EncoderKind> {
 protected:
  void SetUp() override {
    MediaMgrTest::SetUp();
    Registry::Instance().WriteInt("EnableHardwareAcceleration", 1);
    accepts_hardware_ = true;
  }

  const Gpu gpu_ = GetParam() == ENCODER_VIDEO_VAAPI ? Gpu::Intel() : Gpu::Nvidia();

  void ExpectPictures(int width, int height, uint32_t colour) {
    std::vector<ReceivedPicture> pictures;
    for (int i = 0; i < 3; ++i) {
      const auto picture = viewer_->FetchPicture();
      ASSERT_TRUE(picture);
      pictures.push_back(*picture);
    }
    const auto images = Decode(pictures);
    ASSERT_EQ(images.size(), 3u);
    for (const Image& image : images) {
      EXPECT_EQ(image.width, width);
      EXPECT_EQ(image.height, height);
      EXPECT_TRUE(Shows(image, 0, 0, colour));
      EXPECT_TRUE(Shows(image, width - 1, height - 1, colour));
    }
  }
};

TEST_P(GpuTest, EncodesWhatIsOnTheScreen) {
  for (const auto& [width, height] : {std::pair{1280, 720}, {1366, 768}, {802, 602}}) {
    SCOPED_TRACE(testing::Message() << width << "x" << height);
    // The last one goes the longer way: by an image of its own, or as newer drivers want it.
    const bool va_api = GetParam() == ENCODER_VIDEO_VAAPI;
    if (width == 802) setenv("STUB_FAULT", va_api ? "vaDeriveImage 1" : "preset 1", 1);
    auto server = XServer::Virtual(width, height);
    constexpr uint32_t kGreen = 0x30C040;  // which a decoder with another matrix shows darker
    server->Paint(0, 0, width, height, kGreen);
    StartSession();
    EXPECT_EQ(RunState(), 1);
    ExpectPictures(width, height, kGreen);
    EXPECT_EQ(media_->encoder_kind(), GetParam());
    EndSession();
    EXPECT_EQ(RunState(), 0);
  }
}

TEST_P(GpuTest, FailureAtAnyTimeLeavesThePictureToTheSoftware) {
  const auto faults = GetParam() == ENCODER_VIDEO_VAAPI
                          ? std::vector{"vaInitialize 1", "vaCreateContext 1", "vaSyncSurface 5"}
                          : std::vector{"open 1", "configure 1", "encode 5"};
  auto server = XServer::Virtual(640, 480);
  server->Paint(0, 0, 640, 480, 0xD06020);
  for (const char* fault : faults) {
    SCOPED_TRACE(fault);
    Registry::Instance().WriteInt("HardwareAccelerationRunState", 0);
    setenv("STUB_FAULT", fault, 1);
    StartSession();
    for (int i = 0; i < 4; ++i) {
      ASSERT_TRUE(viewer_->FetchPicture());
    }
    const auto start = std::chrono::steady_clock::now();
    std::optional<ReceivedPicture> picture;
    do {
      picture = viewer_->FetchPicture();
      ASSERT_TRUE(picture);
    } while (media_->encoder_kind() != ENCODER_VIDEO_X264);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1500ms);
    EXPECT_TRUE(viewer_->FetchPicture());
    EXPECT_EQ(RunState(), -1);
    EndSession();
    EXPECT_EQ(RunState(), -1);
  }
}

TEST_P(GpuTest, OneViewersFullColourLeavesTheGpuToTheOthers) {
  auto server = XServer::Virtual(640, 480);
  server->Paint(0, 0, 640, 480, 0xD06020);
  StartSession();
  ASSERT_TRUE(viewer_->FetchPicture());
  env_->encoder_profile_ = 3;
  Send(E_VIDEO_ENCODER_PROFILE);
  while (media_->encoder_kind() != ENCODER_VIDEO_X264) {
    ASSERT_TRUE(viewer_->FetchPicture());
  }
  EXPECT_TRUE(viewer_->FetchPicture());
  EXPECT_EQ(RunState(), 0);
}

INSTANTIATE_TEST_SUITE_P(Drivers, GpuTest,
                         testing::Values(ENCODER_VIDEO_VAAPI, ENCODER_VIDEO_NVENC),
                         [](const auto& info) {
                           return info.param == ENCODER_VIDEO_VAAPI ? "VaApi" : "Nvenc";
                         });

/// Whose cards take only so many monitors.
class NvencTest : public GpuTest {};

TEST_P(NvencTest, FailureOfTheLastMonitorOnTheGpuLeavesItToTheSoftwareToo) {
  auto server = XServer::Dummy(2);
  setenv("STUB_FAULT", "", 1);
  StartSession(0, true);
  ASSERT_TRUE(ScreenMgr::Instance()->SetActiveMonitorWithId(1));
  Send(E_SWITCH_MONITOR);
  ASSERT_TRUE(viewer_->FetchPicture());
  ASSERT_EQ(media_->encoder_kind(), GetParam());

  setenv("STUB_FAULT", "open 1", 1);
  ASSERT_TRUE(ScreenMgr::Instance()->SetActiveMonitorWithId(kMultiWindowMonitorId));
  Send(E_SWITCH_MONITOR);
  ASSERT_EQ(media_->encoder_kind(), ENCODER_VIDEO_X264);

  setenv("STUB_FAULT", "encode 1", 1);
  int first_monitor = 0;
  for (int i = 0; i < 24; ++i) {
    const auto picture = viewer_->FetchPicture();
    ASSERT_TRUE(picture);
    if (i >= 12 && picture->display_id == 1) ++first_monitor;
  }
  EXPECT_GT(first_monitor, 0);
}

INSTANTIATE_TEST_SUITE_P(Driver, NvencTest, testing::Values(ENCODER_VIDEO_NVENC));

}  // namespace
