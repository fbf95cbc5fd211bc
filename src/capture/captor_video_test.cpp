// Captor, filter and screen manager together on real X servers, with a small encoder that
// converts each frame and keeps the planes.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <filesystem>
#include <functional>
#include <thread>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "capture/captor_video_wayland.h"
#include "capture/captor_video_x11.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "capture/video_filter.h"
#include "desktop/active_session_monitor.h"
#include "transport/socket_stream_virtual.h"
#include "transport/testing/memory_link.h"

namespace {

using namespace std::chrono_literals;

struct Colour {
  int red, green, blue;
};

struct Picture {
  int display_id = 0;
  int type = 0;
  int width = 0;
  int height = 0;
  bool full_colour = false;
  bool repeated = false;
  std::vector<uint8_t> y, u, v;

  Colour At(int column, int row) const {
    const auto index = [](int c, int r, int stride) { return static_cast<size_t>(r * stride + c); };
    const size_t chroma =
        full_colour ? index(column, row, width) : index(column / 2, row / 2, width / 2);
    const double luma = 1.164 * (y[index(column, row, width)] - 16);
    const double cb = u[chroma] - 128, cr = v[chroma] - 128;
    return {static_cast<int>(luma + 1.596 * cr), static_cast<int>(luma - 0.392 * cb - 0.813 * cr),
            static_cast<int>(luma + 2.017 * cb)};
  }
};

testing::AssertionResult Shows(const Picture& picture, int column, int row, uint32_t colour) {
  const Colour seen = picture.At(column, row);
  const int wanted[] = {static_cast<int>(colour >> 16 & 255), static_cast<int>(colour >> 8 & 255),
                        static_cast<int>(colour & 255)};
  if (std::abs(seen.red - wanted[0]) < 8 && std::abs(seen.green - wanted[1]) < 8 &&
      std::abs(seen.blue - wanted[2]) < 8)
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << "(" << column << ", " << row << ") shows " << seen.red
                                     << " " << seen.green << " " << seen.blue;
}

/// Converts on its own thread, as real encoders do.
class TestEncoder : public CMMObj {
 public:
  explicit TestEncoder(CBaseObj* captor) : CMMObj(nullptr), filter_(this) {
    SetOwnThread(true);
    SetSource(captor);
    filter_.SetSource(this);
    thread_ = std::thread([this] { Run(); });
  }
  ~TestEncoder() override { Stop(); }
  /// Before it is released: its own thread may hold the last reference for a moment.
  void Stop() {
    {
      std::lock_guard lock(mutex_);
      stop_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
  }

  void EventToSink(MediaPkg*) override {}
  void EventToSource() override { CMMObj::EventToSource(); }
  void HandleEvent(const ObjEvent* event) override {
    if (event->type == E_MEDIA_CONSUMED) {
      EventToSource();
    } else if (event->type == E_VIDEO_RECONFIG) {
      filter_.HandleEvent(event);
      config_ = *EventData<VideoConfig>(*event);
      ++configurations_;
    } else if (event->type == E_MEDIA_DATA) {
      std::lock_guard lock(mutex_);
      frame_ = EventData<MediaPkg>(*event);
      changed_.notify_all();
    }
  }

  /// The next picture that `accept` takes.
  template <typename Accept>
  std::optional<Picture> Next(Accept accept, std::chrono::seconds limit = 10s) {
    std::unique_lock lock(mutex_);
    const auto end = std::chrono::steady_clock::now() + limit;
    while (true) {
      if (!changed_.wait_until(lock, end, [&] { return !pictures_.empty(); })) return {};
      Picture picture = std::move(pictures_.front());
      pictures_.pop_front();
      if (accept(picture)) return picture;
    }
  }
  std::optional<Picture> Next() {
    return Next([](const Picture&) { return true; });
  }
  size_t pending() {
    std::lock_guard lock(mutex_);
    return pictures_.size();
  }
  int configurations() const { return configurations_; }

 private:
  void Run() {
    while (true) {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [this] { return stop_ || frame_; });
      if (stop_) return;
      const MediaPkg* frame = std::exchange(frame_, nullptr);
      lock.unlock();
      while (ProcessEvent()) {
      }
      Picture picture{frame->display_id,
                      frame->type,
                      static_cast<int>(config_.DstWidth),
                      static_cast<int>(config_.DstHeight),
                      config_.Csp == VIDEO_CSP_I444,
                      frame->repeated};
      const size_t size = size_t{config_.DstWidth} * config_.DstHeight;
      picture.y.resize(size);
      picture.u.resize(picture.full_colour ? size : size / 4);
      picture.v.resize(picture.u.size());
      uint8_t* planes[] = {picture.y.data(), picture.u.data(), picture.v.data()};
      ASSERT_EQ(filter_.FilterDo(32, frame->data, planes), 0);
      lock.lock();
      pictures_.push_back(std::move(picture));
      changed_.notify_all();
    }
  }

  CVideoFilterLibyuv filter_;
  VideoConfig config_;
  std::atomic<int> configurations_ = 0;
  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  const MediaPkg* frame_ = nullptr;
  std::deque<Picture> pictures_;
  bool stop_ = false;
  std::thread thread_;
};

class CaptorTest : public testing::Test {
 protected:
  void SetUp() override {
    Registry::Instance().SetPath(directory_.path() + "/global.conf");
    GLOBAL_ASIO = std::make_shared<BoostAsio>("asio", 2);
  }
  void TearDown() override {
    viewer_->Close();
    for (const auto& encoder : encoders_) encoder->Stop();
    encoders_.clear();
    captors_.clear();
    ScreenMgr::SetInstance(nullptr);
    GLOBAL_ASIO.reset();
  }

  void StartScreen(bool multi_window = false) {
    auto screen = std::make_shared<ScreenMgr>(GLOBAL_ASIO, multi_window);
    ASSERT_TRUE(screen->IsReady());
    ScreenMgr::SetInstance(screen);
    screen->Start();
    env_ = std::make_shared<CEnvData>();
    auto [host, viewer] = MemoryLink::Make();
    viewer_ = viewer;
    env_->video_stream_ = std::make_shared<socket_stream_virtual>(TLV_VIDEO1, host, true);
    env_->current_size_ = {1024, 768};  // the viewer's, unlike the screen's
  }

  template <typename Captor = CaptorVideoX11>
  TestEncoder& StartCaptor(uint32_t index = 0, bool cursor = false) {
    auto captor = std::make_shared<Captor>(nullptr);
    captor->Bind(env_, index, cursor);
    encoders_.push_back(std::make_shared<TestEncoder>(captor.get()));
    captor->Connect("VideoReconfig", encoders_.back().get());
    captor->SetSink(encoders_.back().get());
    EXPECT_EQ(captor->Init(), 0);
    EXPECT_EQ(captor->Start(), 0);
    captors_.push_back(captor);
    return *encoders_.back();
  }

  void SendToken(uint32_t token) { viewer_->SendTlvData(TLV_VIDEO1, &token, sizeof token); }
  /// The viewer asks for the next picture and gets it.
  std::optional<Picture> Fetch(TestEncoder& encoder, uint32_t token = 0x12340000) {
    SendToken(token);
    return encoder.Next();
  }

  const TestDir directory_;
  std::shared_ptr<CEnvData> env_;
  std::shared_ptr<MemoryLink> viewer_;
  std::vector<std::shared_ptr<TestEncoder>> encoders_;
  std::vector<std::shared_ptr<ScreenCaptor>> captors_;
};

TEST_F(CaptorTest, PictureIsTrueInEverySizeDepthAndColourSpace) {
  struct Case {
    int width, height, depth, profile;
  };
  for (const Case& c : {Case{1280, 720, 24, 0}, Case{1366, 768, 24, 3}, Case{1367, 769, 24, 0},
                        Case{801, 601, 24, 3}, Case{1280, 720, 30, 0}, Case{5120, 1440, 24, 0}}) {
    SCOPED_TRACE(testing::Message()
                 << c.width << "x" << c.height << " depth " << c.depth << " profile " << c.profile);
    auto server = XServer::Virtual(c.width, c.height, c.depth);
    server->Paint(0, 0, c.width / 2, c.height, 0xE02040);
    server->Paint(c.width / 2, 0, c.width / 2 + 1, c.height, 0x2060D0);
    StartScreen();
    env_->encoder_profile_ = static_cast<uint32_t>(c.profile);
    auto& encoder = StartCaptor();
    const auto picture = Fetch(encoder);
    ASSERT_TRUE(picture);
    const double scale = c.width > 4096 ? c.width / 4096.0 : 1;
    EXPECT_EQ(picture->width, static_cast<int>(c.width / scale) & ~1);
    EXPECT_EQ(picture->height, static_cast<int>(c.height / scale) & ~1);
    EXPECT_EQ(picture->type, c.profile == 3 ? 17 : 1);
    const int middle = picture->width / 2, bottom = picture->height - 1;
    EXPECT_TRUE(Shows(*picture, 0, 0, 0xE02040));
    EXPECT_TRUE(Shows(*picture, middle - 4, bottom, 0xE02040));
    EXPECT_TRUE(Shows(*picture, middle + 4, 0, 0x2060D0));
    EXPECT_TRUE(Shows(*picture, picture->width - 1, bottom, 0x2060D0));
    EXPECT_EQ(encoder.configurations(), 1);
    EXPECT_EQ(Fetch(encoder)->type, c.profile == 3 ? 16 : 0);
    EXPECT_EQ(Fetch(encoder, 0x12340011)->width, picture->width);  // full size, within the limit
    viewer_->Close();
    for (const auto& encoder : encoders_) encoder->Stop();
    encoders_.clear();
    captors_.clear();
    ScreenMgr::SetInstance(nullptr);
  }
}

TEST(VideoFilter, OddEdgesStayOutOfThePlanes) {
  CVideoFilterLibyuv filter(nullptr);
  std::vector<uint8_t> picture(5 * 3 * 4, 255), y(4 * 2), u(2), v(2);
  uint8_t* planes[] = {y.data(), u.data(), v.data()};
  EXPECT_EQ(filter.FilterDo(32, picture.data(), planes), 1);  // not configured yet
  VideoConfig config{.SrcWidth = 5, .SrcHeight = 3, .DstWidth = 4, .DstHeight = 2};
  config.ScaleRatio = 1;
  config.CfgAction = VIDEO_CFG_APPLY;
  const ObjEvent event = MakeDataEvent(E_VIDEO_RECONFIG, &config);
  filter.HandleEvent(&event);
  EXPECT_EQ(filter.FilterDo(32, picture.data(), planes), 0);
  EXPECT_EQ(y, std::vector<uint8_t>(8, 235));
  EXPECT_EQ(filter.FilterDo(24, picture.data(), planes), 1);
}

TEST_F(CaptorTest, EveryPictureIsPaidForAndFresh) {
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  auto& encoder = StartCaptor();
  for (uint32_t colour : {0xFF0000u, 0x00FF00u, 0x0000FFu}) {
    std::this_thread::sleep_for(100ms);  // the captor waits for the token meanwhile
    EXPECT_EQ(encoder.pending(), 0u);
    server->Paint(0, 0, 640, 480, colour);
    const auto picture = Fetch(encoder);
    ASSERT_TRUE(picture);
    EXPECT_TRUE(Shows(*picture, 320, 240, colour));
  }
}

TEST_F(CaptorTest, StillScreenCostsLittleAndChangesGoOutAtOnce) {
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  env_->SetFps(30, 30, 0);
  auto& encoder = StartCaptor(0, true);
  for (int i = 0; i < 2000; ++i) SendToken(0x12340000);
  std::this_thread::sleep_for(2s);
  const size_t before = encoder.pending();
  std::this_thread::sleep_for(1s);
  EXPECT_GE(encoder.pending(), before + 1);
  EXPECT_LE(encoder.pending(), before + 5);

  Xcb xcb;
  xcb.connect();
  const std::function<void(int)> changes[] = {
      [&](int i) { server->Paint(0, 0, 9, 9, i % 2 ? 0xFFFFFF : 0); },
      [&](int i) { xcb.fake_motion(static_cast<int16_t>(50 + i), 50, false); },
      [&](int) {
        ObjEvent event{.type = E_VIDEO_ENCODER_PROFILE};
        captors_[0]->PostEvent(&event, true);
      }};
  for (const auto& change : changes) {
    std::vector<double> delays;  // ms
    for (int i = 0; i < 5; ++i) {
      std::this_thread::sleep_for(500ms);
      const auto start = std::chrono::steady_clock::now();
      encoder.Next([](auto&) { return false; }, 0s);  // forgets the pictures so far
      change(i);
      ASSERT_TRUE(encoder.Next(
          [](const Picture& picture) { return !picture.repeated || picture.type == 1; }));
      delays.push_back(
          std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
              .count());
    }
    std::ranges::sort(delays);
    EXPECT_LT(delays[2], 100);
  }

  // However fast it changes, the viewer's frame rate holds.
  encoder.Next([](auto&) { return false; }, 0s);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; std::chrono::steady_clock::now() < start + 1s; ++i) changes[0](i);
  EXPECT_LE(encoder.pending(), 32u);

  // A driver that tells nothing of what it draws costs more, but is followed.
  for (const uint8_t grey : {64, 128, 192}) {
    std::this_thread::sleep_for(500ms);
    const auto drawn = std::chrono::steady_clock::now();
    server->PaintUntold(grey);
    EXPECT_TRUE(encoder.Next(
        [=](const Picture& picture) { return Shows(picture, 9, 9, grey * 0x010101u); }));
    EXPECT_LT(std::chrono::steady_clock::now() - drawn, grey == 64 ? 1500ms : 500ms);
  }
}

TEST_F(CaptorTest, StillScreenKeepsNoWishWaiting) {
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  env_->overlapping_ack_ = true;
  auto& encoder = StartCaptor();
  const auto acknowledge = [&](uint32_t token) {
    const auto picture = encoder.Next();
    SendToken(token);
    return picture ? picture->width : 0;
  };
  for (int i = 0; i < 15; ++i) acknowledge(0x12340000);
  acknowledge(0x12340013);
  const auto start = std::chrono::steady_clock::now();
  while (acknowledge(0x12340000) == 640) {
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, 600ms);  // else four pauses of 250 ms
}

TEST_F(CaptorTest, ViewerOfOneStreamSeesWhereAnotherWorksInHisWindows) {
  auto server = XServer::Dummy(2);
  StartScreen(true);
  ASSERT_TRUE(ScreenMgr::Instance()->SetActiveMonitorWithId(kMultiWindowMonitorId));
  auto& encoder = StartCaptor();
  for (uint32_t monitor : {2, 1}) {
    ScreenMgr::Instance()->SetClientActiveId(monitor);
    const auto picture = Fetch(encoder);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->display_id, static_cast<int32_t>(monitor));
  }
}

TEST_F(CaptorTest, PaidPictureComesFromAnotherStreamWhenItsOwnEnds) {
  auto server = XServer::Dummy(2);
  StartScreen(true);
  env_->multi_video_stream_ = true;
  ASSERT_TRUE(ScreenMgr::Instance()->SetActiveMonitorWithId(kMultiWindowMonitorId));
  env_->SetVideoMonitors({{1920, 1080}, {1920, 1080}});
  auto& right = StartCaptor(1);
  ASSERT_TRUE(Fetch(right));  // but the encoder here sends nothing to the viewer
  auto& left = StartCaptor(0);
  EXPECT_FALSE(left.Next([](auto&) { return true; }, 1s));
  captors_[0]->Stop();
  env_->SetVideoMonitors({{1920, 1080}});
  EXPECT_TRUE(left.Next());
  EXPECT_FALSE(left.Next([](auto&) { return true; }, 1s));
}

TEST_F(CaptorTest, WaitsForADisplayThatIsAwayAtTheStart) {
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  SetProcessEnv("DISPLAY", ":54321");
  auto& encoder = StartCaptor();
  SendToken(0x12340000);
  EXPECT_FALSE(encoder.Next([](auto&) { return true; }, 1s));
  SetProcessEnv("DISPLAY", server->display());
  EXPECT_TRUE(encoder.Next());
}

TEST_F(CaptorTest, OverlappingAcknowledgementsGiveCredit) {
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  env_->overlapping_ack_ = true;
  auto& encoder = StartCaptor();
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(encoder.Next()) << i;
  EXPECT_FALSE(encoder.Next([](auto&) { return true; }, 1s));
  ASSERT_TRUE(Fetch(encoder));
}

TEST_F(CaptorTest, ScaleTokensScaleWithoutBlockingTheSession) {
  auto server = XServer::Virtual(1280, 720);
  server->Paint(0, 0, 640, 720, 0x40C040);
  StartScreen();
  auto& encoder = StartCaptor();
  ASSERT_TRUE(Fetch(encoder));
  const auto half = Fetch(encoder, 0x12340013);
  ASSERT_TRUE(half);
  EXPECT_EQ(half->width, 640);
  EXPECT_TRUE(Shows(*half, 310, 359, 0x40C040));
  // The captor holds the hand-over while it waits for the next token.
  env_->SetFps(20, 25, 0);
  EXPECT_EQ(env_->GetVideoCfg(0).fps, 25);
  EXPECT_EQ(Fetch(encoder, 0x12340011)->width, 1280);
  EXPECT_EQ(env_->GetVideoCfg(0).fps, 20);
}

TEST_F(CaptorTest, ResolutionChangeInTheMiddleOfASession) {
  auto server = XServer::Dummy(1);
  StartScreen();
  auto& encoder = StartCaptor();
  EXPECT_EQ(Fetch(encoder)->width, 1920);
  auto screen = ScreenMgr::Instance();
  screen->SaveActiveMonitor();
  ASSERT_TRUE(screen->SetMonitorResolution(1280, 1024, false));
  server->Paint(0, 0, 1280, 1024, 0x808020);
  std::optional<Picture> picture;
  for (int i = 0; i < 200 && (!picture || picture->width != 1280); ++i) picture = Fetch(encoder);
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->width, 1280);
  EXPECT_EQ(picture->height, 1024);
  EXPECT_EQ(picture->type, 1);
  EXPECT_TRUE(Shows(*picture, 1279, 1023, 0x808020));
  MonitorInfo monitor;
  ASSERT_TRUE(screen->GetActiveMonitorInfo(&monitor));
  EXPECT_EQ(monitor.border.scale_x, 1.0f);
}

TEST_F(CaptorTest, SilentViewerNeverSeesTheFormerUsersDesktop) {
  auto first = XServer::Virtual(640, 480);
  first->Paint(0, 0, 640, 480, 0xC00000);
  StartScreen();
  auto& encoder = StartCaptor();
  ASSERT_TRUE(Fetch(encoder));
  std::this_thread::sleep_for(200ms);  // the captor waits for the next token

  auto second = XServer::Virtual(640, 480);  // DISPLAY names it from now on
  second->Paint(0, 0, 640, 480, 0x00C000);
  Systemd::ActiveSessionMonitor::Instance()(1234, 0);
  const auto end = std::chrono::steady_clock::now() + 10s;
  while (ScreenMgr::Instance()->IsPaused() && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(10ms);
  const auto picture = Fetch(encoder);
  ASSERT_TRUE(picture);
  EXPECT_TRUE(Shows(*picture, 320, 240, 0x00C000));
}

TEST_F(CaptorTest, FrozenDisplayKeepsNoPictureOfTheNextUserWaiting) {
  auto first = XServer::Virtual(640, 480);
  StartScreen();
  auto& encoder = StartCaptor(0, true);
  ASSERT_TRUE(Fetch(encoder));
  first->Freeze();
  std::this_thread::sleep_for(200ms);  // the captor asks that display for the pointer
  auto second = XServer::Virtual(800, 600);
  Systemd::ActiveSessionMonitor::Instance()(1234, 0);
  for (int i = 0; i < 3; ++i) SendToken(0x12340000);
  EXPECT_TRUE(encoder.Next([](const Picture& picture) { return picture.width == 800; }));
}

TEST_F(CaptorTest, EachMonitorHasItsOwnStream) {
  auto server = XServer::Dummy(2);
  server->Paint(0, 0, 1920, 1080, 0xC00000);
  server->Paint(1920, 0, 1920, 1080, 0x0000C0);
  StartScreen(true);
  env_->multi_video_stream_ = true;
  auto screen = ScreenMgr::Instance();
  ASSERT_TRUE(screen->SetActiveMonitorWithId(kMultiWindowMonitorId));
  env_->SetVideoMonitors({{1920, 1080}, {1920, 1080}});
  auto& left = StartCaptor(0);
  auto& right = StartCaptor(1);
  // The two share them, and one may start much later.
  for (int i = 0; i < 2000; ++i) SendToken(0x12340000);
  const auto left_picture = left.Next(), right_picture = right.Next();
  ASSERT_TRUE(left_picture && right_picture);
  EXPECT_EQ(left_picture->display_id, 1);
  EXPECT_EQ(right_picture->display_id, 2);
  EXPECT_TRUE(Shows(*left_picture, 1000, 500, 0xC00000));
  EXPECT_TRUE(Shows(*right_picture, 1000, 500, 0x0000C0));
}

/// An object as the screencast program writes them, which any number of times replaces the last.
class ShmObject {
 public:
  ShmObject(std::string name, const std::string& bytes) : name_(std::move(name)) {
    shm_unlink(name_.c_str());
    fd_ = UniqueFd(shm_open(name_.c_str(), O_RDWR | O_CREAT | O_EXCL, 0600));
    EXPECT_EQ(write(fd_.get(), bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
  }
  ~ShmObject() { shm_unlink(name_.c_str()); }
  int fd() const { return fd_.get(); }

  static std::string Frame(uint32_t width, uint32_t height, uint32_t colour) {
    std::string bytes(9, '\0');
    PutLe(bytes, width, 4);
    PutLe(bytes, height, 4);
    bytes.resize(33);
    PutLe(bytes, width * 4, 4);
    PutLe(bytes, width * height * 4, 4);
    bytes.resize(44);
    for (uint32_t i = 0; i < width * height; ++i) PutLe(bytes, colour, 4);
    return bytes;
  }

 private:
  const std::string name_;
  UniqueFd fd_;
};

TEST_F(CaptorTest, WaylandPictureOutlivesItsWriter) {
  constexpr char kName[] = "/quillmere_monitor_screen";
  shm_unlink(kName);  // of a run that died
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  auto& encoder = StartCaptor<CaptorVideoWayland>();
  SendToken(0x12340000);
  EXPECT_FALSE(encoder.Next([](auto&) { return true; }, 1s));
  const std::function<void(int)> faults[] = {
      [](int fd) { EXPECT_EQ(ftruncate(fd, 5000), 0); },                    // shrinks it
      [](int fd) { EXPECT_EQ(ftruncate(fd, 0), 0); },                       // to nothing
      [](int fd) { EXPECT_EQ(pwrite(fd, "\1", 1, 0), 1); },                 // abandons it
      [](int fd) { EXPECT_EQ(pwrite(fd, "\1", 1, 9), 1); },                 // lies about the width
      [](int fd) { EXPECT_EQ(pwrite(fd, "\xFF\xFF\xFF\x7F", 4, 33), 4); },  // about the stride
      [](int fd) { EXPECT_EQ(pwrite(fd, "\0\0\0\0", 4, 37), 4); }};         // about the size
  uint32_t colour = 0x204080;
  for (const auto& fault : faults) {
    SCOPED_TRACE(colour);
    // One that is larger than the monitor, too.
    const ShmObject frames(kName, ShmObject::Frame(colour & 0x10 ? 700 : 640, 480, colour));
    const auto picture = encoder.Next();
    ASSERT_TRUE(picture);
    EXPECT_TRUE(Shows(*picture, 639, 479, colour));
    fault(frames.fd());
    SendToken(0x12340000);
    colour += 0x100810;
  }
}

TEST_F(CaptorTest, WaylandPointerShapesReachTheViewerOnce) {
  auto server = XServer::Dummy(1);  // its monitor has another name than the test's before
  StartScreen();
  struct Shape {
    int width, height, hot_x;
    uint64_t length;
    bool operator==(const Shape&) const = default;
  };
  std::mutex mutex;
  std::vector<Shape> shapes;
  const boost::signals2::scoped_connection connection =
      ScreenMgr::Instance()->cursor_signal_.connect(
          [&](auto width, auto height, auto hot_x, auto, auto, uint64_t length, const uint32_t*) {
            std::lock_guard lock(mutex);
            shapes.push_back({width, height, hot_x, length});
          });
  const auto cursor = [](int monitor, int serial, float scale, int width, uint32_t size) {
    std::string bytes;
    for (uint64_t number : {monitor, 0, 0, serial, 0, 10, 10}) PutLe(bytes, number, 4);
    bytes.append(reinterpret_cast<const char*>(&scale), 4);
    for (uint64_t number : {0, width, 32, 0, width * 4}) PutLe(bytes, number, 4);
    PutLe(bytes, size, 4);
    return bytes + std::string(64 * 32 * 4, '\x7F');
  };
  const ShmObject frames("/quillmere_monitor_DUMMY0", ShmObject::Frame(1920, 1080, 0));
  const ShmObject shape("/quillmere_cursor", cursor(1, 1, 2, 64, 64 * 32 * 4));
  auto& encoder = StartCaptor<CaptorVideoWayland>();
  ASSERT_TRUE(Fetch(encoder));
  for (const std::string& bytes : {cursor(1, 1, 1, 64, 64 * 32 * 4),       // no new serial
                                   cursor(2, 2, 1, 64, 64 * 32 * 4),       // of another monitor
                                   cursor(1, 3, 1, 1 << 28, 64 * 32 * 4),  // lies
                                   cursor(1, 4, 1, 64, ~0u), cursor(1, 5, 0, 64, 64 * 32 * 4),
                                   cursor(1, 6, 1, 64, 64 * 32 * 4)}) {
    ASSERT_EQ(pwrite(shape.fd(), bytes.data(), bytes.size(), 0),
              static_cast<ssize_t>(bytes.size()));
    ASSERT_TRUE(Fetch(encoder));
  }
  std::lock_guard lock(mutex);
  EXPECT_EQ(shapes, (std::vector<Shape>{{32, 16, 5, 32 * 16 * 4}, {64, 32, 10, 64 * 32 * 4}}));
}

TEST_F(CaptorTest, StopsWhileItWaitsForTheViewer) {
  auto server = XServer::Virtual(640, 480);
  StartScreen();
  StartCaptor();
  std::this_thread::sleep_for(100ms);
  const auto start = std::chrono::steady_clock::now();
  captors_[0]->Stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

}  // namespace
