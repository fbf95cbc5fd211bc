#include "capture/screen_mgr.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "capture/cursor_transport.h"
#include "capture/testing/x_server.h"
#include "desktop/active_session_monitor.h"
#include "envdata/env_data.h"

namespace {

using namespace std::chrono_literals;

/// A data channel that keeps the bytes of the last item.
struct TestChannel : ItemChannel {
  explicit TestChannel(uint32_t wanted) {
    features = wanted;
    push = [this](const std::string& path, std::shared_ptr<std::atomic<uint8_t>> progress) {
      std::ifstream file(path, std::ios::binary);
      std::lock_guard lock(mutex);
      item.assign(std::istreambuf_iterator<char>(file), {});
      std::filesystem::remove(path);
      if (progress) *progress = 100;
    };
  }
  std::string Item() {
    std::lock_guard lock(mutex);
    return item;
  }
  std::mutex mutex;  // guards item
  std::string item;
};

class ScreenMgrTest : public testing::Test {
 protected:
  void SetUp() override { Registry::Instance().SetPath(directory_.path() + "/global.conf"); }
  void TearDown() override {
    ScreenMgr::SetInstance(nullptr);
    GLOBAL_ASIO.reset();
    ScreenMgr::Hooks() = {};
  }

  std::shared_ptr<ScreenMgr> MakeScreen(bool multi_window = false) {
    if (!GLOBAL_ASIO) GLOBAL_ASIO = std::make_shared<BoostAsio>("asio", 2);
    auto screen = std::make_shared<ScreenMgr>(GLOBAL_ASIO, multi_window);
    ScreenMgr::SetInstance(screen);
    return screen;
  }

  static float Brightness(const char* display = nullptr, size_t monitor = 0) {
    Xcb xcb;
    xcb.connect(display);
    return xcb.update_outputs().at(monitor).brightness;
  }
  static uint32_t Width() {
    Xcb xcb;
    xcb.connect();
    return xcb.update_outputs().at(0).width;
  }

  const TestDir directory_;
};

TEST_F(ScreenMgrTest, ViewersAreToldOfTheMonitors) {
  auto server = XServer::Dummy(2);
  auto screen = MakeScreen(true);
  ASSERT_TRUE(screen->IsReady());
  std::vector<int32_t> ids;
  for (const MonitorInfo& monitor : screen->GetMonitorList()) ids.push_back(monitor.id);
  EXPECT_EQ(ids, (std::vector<int32_t>{1, 2, kAllInOneMonitorId, kMultiWindowMonitorId}));
  EXPECT_EQ(screen->GetMonitorCount(true), 2u);

  auto channel = std::make_shared<TestChannel>(FEATURE_DATA_CHANNEL | FEATURE_DATA_CHANNEL_ACK);
  auto newer = std::make_shared<TestChannel>(FEATURE_DATA_CHANNEL | FEATURE_FILE_TRANSFER_2);
  auto without = std::make_shared<TestChannel>(0);
  screen->AddDataChannel(1, without);
  screen->AddDataChannel(2, channel);
  screen->AddDataChannel(3, newer);
  EXPECT_TRUE(screen->SetActiveMonitorWithId(2));
  EXPECT_FALSE(screen->SetActiveMonitorWithId(2));
  EXPECT_FALSE(screen->SetActiveMonitorWithId(9));
  screen->SendMonitorInfoFile();

  const std::string json =
      R"x({"displays":[{"active":0,"id":1,"main":1,"name":"1 - DUMMY0"},)x"
      R"x({"active":1,"id":2,"main":0,"name":"2 - DUMMY1"},)x"
      R"x({"active":0,"id":4294967295,"main":0,"name":"3 - All Monitors (One Window)"},)x"
      R"x({"active":0,"id":4294967294,"main":0,"name":"4 - All Monitors (Multi-Window)"}]})x";
  const std::string item = channel->Item();
  ASSERT_EQ(item.size(), 72 + json.size());
  EXPECT_EQ(item.substr(72), json);
  ByteReader header(item.data(), 64);
  EXPECT_EQ(header.Text(), "1.0.0.0");
  EXPECT_EQ(header.U32Le(), 0xF8u);
  header.Skip(4);
  EXPECT_EQ(header.U32Le(), json.size());
  EXPECT_EQ(newer->Item().substr(64), json);
  EXPECT_EQ(without->Item(), "");
}

TEST_F(ScreenMgrTest, ManySwitchesSendOnlyTheNewestList) {
  auto server = XServer::Dummy(2);
  auto screen = MakeScreen();
  int sent = 0;
  std::string last;
  auto channel = std::make_shared<ItemChannel>();
  channel->features = FEATURE_DATA_CHANNEL | FEATURE_FILE_TRANSFER_2;
  channel->push = [&](const std::string& path, auto) {
    std::ifstream file(path, std::ios::binary);
    last.assign(std::istreambuf_iterator<char>(file), {});
    std::filesystem::remove(path);
    if (++sent > 1) return;
    for (int id : {2, 1, 2}) {
      screen->SetActiveMonitorWithId(id);
      screen->SendMonitorInfoFile();
    }
  };
  screen->AddDataChannel(1, channel);
  screen->SendMonitorInfoFile();
  EXPECT_EQ(sent, 2);
  EXPECT_NE(last.find(R"({"active":1,"id":2,)"), std::string::npos);
}

TEST_F(ScreenMgrTest, ListFollowsTheMonitors) {
  auto server = XServer::Dummy(2);
  std::atomic<int> switches = 0;
  ScreenMgr::Hooks().notify_switch_monitor = [&] { ++switches; };
  auto screen = MakeScreen(true);
  screen->Start();
  EXPECT_EQ(switches, 1);
  ASSERT_TRUE(screen->SetActiveMonitorWithId(2));
  MonitorBorderInfo border;
  border.scale_x = 1.5f;
  screen->SetMonitorBorderInfo(2, border);

  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY0", "--off"}), 0);
  ASSERT_TRUE(Eventually([&] { return switches == 2; }));
  MonitorInfo monitor;
  ASSERT_TRUE(screen->GetActiveMonitorInfo(&monitor));
  EXPECT_EQ(monitor.id, 1);
  EXPECT_EQ(monitor.output_name, "DUMMY1");
  EXPECT_EQ(monitor.border.scale_x, 1.5f);  // else every click would land in the corner

  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY1", "--off"}), 0);
  ASSERT_TRUE(Eventually([&] { return switches == 3; }));
  ASSERT_TRUE(screen->GetActiveMonitorInfo(&monitor));
  EXPECT_EQ(monitor.name, "Virtual Monitor");
  EXPECT_EQ(monitor.width, 1920u);
  EXPECT_FALSE(screen->SetMonitorResolution(800, 600, false));
}

TEST_F(ScreenMgrTest, OneMonitorEndsTheWindowForEach) {
  auto server = XServer::Dummy(2);
  auto screen = MakeScreen(true);
  ASSERT_TRUE(screen->SetActiveMonitorWithId(kMultiWindowMonitorId));
  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY1", "--off"}), 0);
  ASSERT_TRUE(screen->UpdateMonitorInfo());  // as after a change of resolution
  EXPECT_FALSE(screen->IsMultiWindowMode());
  EXPECT_EQ(screen->GetActiveMonitorId(), 1);
}

TEST_F(ScreenMgrTest, ResolutionIsGivenBackAfterTheLastSession) {
  auto server = XServer::Dummy(1);
  auto screen = MakeScreen();
  screen->AddDataChannel(1, std::make_shared<TestChannel>(0));
  screen->SaveActiveMonitor();
  EXPECT_FALSE(screen->SetMonitorResolution(1601, 901, false));
  EXPECT_FALSE(screen->SetMonitorResolution(1920, 1080, false));
  ASSERT_TRUE(screen->SetMonitorResolution(1280, 1024, false));
  EXPECT_EQ(Width(), 1280u);

  ASSERT_TRUE(screen->UpdateMonitorInfo());
  screen->SaveActiveMonitor();  // of a second session
  screen->RestoreMonitorResolution();
  EXPECT_EQ(Width(), 1280u);
  screen->RemoveDataChannel(1);
  screen->RestoreMonitorResolution();
  EXPECT_EQ(Width(), 1920u);

  // What the user has set himself stays.
  screen->SaveActiveMonitor();
  ASSERT_TRUE(screen->SetMonitorResolution(1280, 1024, false));
  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY0", "--mode", "1024x768"}), 0);
  screen->RestoreMonitorResolution();
  EXPECT_EQ(Width(), 1024u);
}

TEST_F(ScreenMgrTest, ResolutionIsGivenBackBeforeAnotherMonitorsIsChanged) {
  auto server = XServer::Dummy(2);
  auto screen = MakeScreen();
  for (int id : {1, 2}) {
    screen->SetActiveMonitorWithId(id);
    screen->SaveActiveMonitor();
    ASSERT_TRUE(screen->SetMonitorResolution(1280, 1024, false));
  }
  EXPECT_EQ(Width(), 1920u);
  screen->SetActiveMonitorWithId(1);
  screen->SaveActiveMonitor();  // of a viewer who then changes nothing
  EXPECT_FALSE(Registry::Instance().HasKey("SavedMonitorMode"));
  screen->RestoreMonitorResolution();
  ASSERT_TRUE(screen->UpdateMonitorInfo());
  EXPECT_EQ(screen->GetMonitorList().at(1).width, 1920u);
}

TEST_F(ScreenMgrTest, AbsentUserGetsHisScreenBackWhenHeReturns) {
  auto his = XServer::Dummy(1);
  Xcb xcb;
  xcb.connect();
  MonitorInfo monitor = xcb.update_outputs().at(0);
  const uint32_t mode = xcb.find_output_mode(0, 1280, 1024, 60);
  ASSERT_TRUE(xcb.set_monitor_mode(0, mode));
  monitor.brightness = 0;
  xcb.apply_output_gamma(&monitor);
  auto& registry = Registry::Instance();
  const auto note = [&](int uid) {
    registry.WriteInt("ScreenBrightnessModified", 1);
    registry.WriteInt("BlankedUsers", uid);
    registry.WriteString("SavedMonitorMode",
                         fmt::format("{} {} {} DUMMY0", uid, monitor.mode, mode));
  };
  note(4321);

  auto other = XServer::Dummy(1);  // DISPLAY names it from now on
  auto screen = MakeScreen();
  screen->GiveBack();
  registry.WriteInt("BlankScreen", 1);
  screen->Start();
  screen->SaveActiveMonitor();
  ASSERT_TRUE(screen->SetMonitorResolution(1280, 1024, false));
  screen->SetBlankScreen(true);
  registry.Clear();  // as when the device is given away in the middle of a session
  screen->Stop();
  EXPECT_EQ(Width(), 1920u);
  EXPECT_GT(Brightness(), 0.9f);
  EXPECT_EQ(Brightness(his->display().c_str()), 0);
  EXPECT_EQ(registry.ReadString("BlankedUsers"), "4321");
  EXPECT_TRUE(registry.ReadString("SavedMonitorMode").starts_with("4321 "));

  // He returns when no viewer is there any more, and the other's display stays.
  screen = MakeScreen();
  screen->GiveBack();
  SetProcessEnv("DISPLAY", his->display());
  note(0);  // who the active user is here
  Systemd::ActiveSessionMonitor::Instance()(0, 4321);
  EXPECT_TRUE(Eventually([] { return Width() == 1920 && Brightness() > 0.9f; }));
  EXPECT_TRUE(Eventually([&] { return !registry.HasKey("ScreenBrightnessModified"); }));
}

TEST_F(ScreenMgrTest, BlankScreenFollowsTheSetting) {
  auto server = XServer::Dummy(2);
  auto screen = MakeScreen();
  Registry::Instance().WriteInt("BlankScreen", 1);
  screen->SetRemoteControl(1, false);
  screen->Start();
  screen->OnBlankScreenTimer();
  EXPECT_GT(Brightness(), 0.9f);
  screen->SetRemoteControl(2, true);
  screen->SetRemoteControl(3, false);  // one who only watches takes nothing from the others
  screen->OnBlankScreenTimer();
  EXPECT_EQ(Brightness(), 0);
  screen->Stop();
  EXPECT_GT(Brightness(), 0.9f);
  screen->SetBlankScreen(true);  // of a timer that was under way
  EXPECT_GT(Brightness(), 0.9f);
  EXPECT_FALSE(Registry::Instance().HasKey("ScreenBrightnessModified"));
}

TEST_F(ScreenMgrTest, MonitorThatWasAwayMeanwhileIsLitToo) {
  auto server = XServer::Dummy(2);
  auto screen = MakeScreen();
  screen->SetBlankScreen(true);
  ASSERT_EQ(Brightness(nullptr, 1), 0);
  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY1", "--off"}), 0);
  ASSERT_TRUE(screen->UpdateMonitorInfo());
  screen->SetBlankScreen(false);
  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY1", "--auto", "--right-of", "DUMMY0"}), 0);
  EXPECT_GT(Brightness(nullptr, 1), 0.9f);
}

TEST_F(ScreenMgrTest, BlankScreenEndsWithoutAMonitor) {
  auto server = XServer::Dummy(1);
  auto screen = MakeScreen();
  ASSERT_EQ(SystemFull("xrandr", {"--output", "DUMMY0", "--off"}), 0);
  ASSERT_TRUE(screen->UpdateMonitorInfo());
  screen->SetBlankScreen(true);
  screen->Stop();
  EXPECT_FALSE(Registry::Instance().HasKey("ScreenBrightnessModified"));
}

TEST_F(ScreenMgrTest, KilledServiceGivesAllBackAtItsNextStart) {
  auto server = XServer::Dummy(1);
  const pid_t service = fork();
  if (service == 0) {
    auto screen = MakeScreen();
    screen->SetBlankScreen(true);
    screen->SaveActiveMonitor();
    screen->SetMonitorResolution(1280, 1024, false);
    kill(getpid(), SIGKILL);
  }
  waitpid(service, nullptr, 0);
  ASSERT_EQ(Brightness(), 0);
  ASSERT_EQ(Width(), 1280u);
  MakeScreen()->GiveBack();
  EXPECT_GT(Brightness(), 0.9f);
  EXPECT_EQ(Width(), 1920u);
  EXPECT_FALSE(Registry::Instance().HasKey("ScreenBrightnessModified"));
  EXPECT_FALSE(Registry::Instance().HasKey("SavedMonitorMode"));
}

TEST_F(ScreenMgrTest, GivesTheScreenBackOnceItCanBeReached) {
  auto server = XServer::Dummy(1);
  const std::string display = server->display();
  {
    Xcb xcb;
    xcb.connect();
    MonitorInfo monitor = xcb.update_outputs().at(0);
    monitor.brightness = 0;
    xcb.apply_output_gamma(&monitor);
  }
  Registry::Instance().WriteInt("ScreenBrightnessModified", 1);
  {
    // As the kill left it: 1280x1024 for the user's 1920x1080.
    Xcb xcb;
    xcb.connect();
    const MonitorInfo monitor = xcb.update_outputs().at(0);
    const uint32_t mode = xcb.find_output_mode(0, 1280, 1024, 60);
    ASSERT_TRUE(xcb.set_monitor_mode(0, mode));
    Registry::Instance().WriteString("SavedMonitorMode",
                                     fmt::format("0 {} {} DUMMY0", monitor.mode, mode));
  }
  SetProcessEnv("DISPLAY", ":54321");
  auto screen = MakeScreen();
  EXPECT_FALSE(screen->IsReady());
  screen->GiveBack();
  SetProcessEnv("DISPLAY", display);
  EXPECT_TRUE(Eventually([] { return Brightness() > 0.9f && Width() == 1920; }));
}

TEST_F(ScreenMgrTest, FollowsTheUserToAnotherDisplay) {
  auto first = XServer::Virtual(800, 600);
  std::mutex mutex;
  std::vector<std::string> calls;
  auto record = [&](std::string call) {
    std::lock_guard lock(mutex);
    calls.push_back(std::move(call));
  };
  ScreenMgr::Hooks() = {
      .display_pauses = [&] { record("pause"); },
      .clipboard_changed = [&] { record("clipboard"); },
      .notify_switch_monitor = [&] { record("switch"); },
      .update_file_transfer_status = [&](bool on) { record(on ? "transfer on" : "transfer off"); },
      .request_sync_keyboard_locks = [&] { record("locks"); },
  };
  auto screen = MakeScreen();
  screen->Start();
  auto second = XServer::Virtual(1024, 768);  // DISPLAY names it from now on
  Systemd::ActiveSessionMonitor::Instance()(1234, 0);
  EXPECT_TRUE(screen->IsPaused());
  ASSERT_TRUE(Eventually([&] { return !screen->IsPaused(); }));
  MonitorInfo monitor;
  ASSERT_TRUE(screen->GetActiveMonitorInfo(&monitor));
  EXPECT_EQ(monitor.width, 1024u);

  Xcb xcb;
  xcb.connect();
  xcb.set_selection_owner(xcb.create_window("owner", 0, nullptr),
                          xcb.intern_atom("CLIPBOARD", true), XCB_CURRENT_TIME);
  EXPECT_TRUE(Eventually([&] {
    std::lock_guard lock(mutex);
    return calls.back() == "clipboard";
  }));
  screen->Stop();  // or it would tell of the end of the servers
  std::lock_guard lock(mutex);
  EXPECT_EQ(calls, (std::vector<std::string>{"switch", "pause", "transfer off", "transfer on",
                                             "locks", "switch", "clipboard"}));
}

TEST_F(ScreenMgrTest, GoesOnWithTheNextServerOfTheSameUser) {
  auto server = XServer::Virtual(800, 600);
  auto screen = MakeScreen();
  screen->Start();
  server->Kill();
  ASSERT_TRUE(Eventually([&] { return screen->IsPaused(); }));
  server = XServer::Virtual(1024, 768);
  ASSERT_TRUE(Eventually([&] { return !screen->IsPaused(); }));
  MonitorInfo monitor;
  ASSERT_TRUE(screen->GetActiveMonitorInfo(&monitor));
  EXPECT_EQ(monitor.width, 1024u);
}

TEST_F(ScreenMgrTest, FollowsAUserWhoComesWhileItFollowsAnother) {
  auto first = XServer::Virtual(800, 600);
  std::unique_ptr<XServer> login_screen, last;
  ScreenMgr::Hooks().request_sync_keyboard_locks = [&] {  // it has connected to the second one
    if (last) return;
    last = XServer::Virtual(640, 480);
    Systemd::ActiveSessionMonitor::Instance()(1235, 1234);
  };
  auto screen = MakeScreen();
  screen->Start();
  login_screen = XServer::Virtual(1024, 768);
  Systemd::ActiveSessionMonitor::Instance()(1234, 0);
  ASSERT_TRUE(Eventually([&] { return !screen->IsPaused(); }));
  MonitorInfo monitor;
  ASSERT_TRUE(screen->GetActiveMonitorInfo(&monitor));
  EXPECT_EQ(monitor.width, 640u);
  screen->Stop();
}

TEST_F(ScreenMgrTest, LeavesNoEventsWithTheServerWhileNobodyReadsThem) {
  auto server = XServer::Virtual(800, 600);
  auto screen = MakeScreen();
  Xcb xcb;
  xcb.connect();
  xcb.set_selection_owner(xcb.create_window("owner", 0, nullptr),
                          xcb.intern_atom("CLIPBOARD", true), XCB_CURRENT_TIME);
  xcb.sync();
  screen->GetXcb().sync();
  EXPECT_FALSE(screen->GetXcb().poll_for_event());
  screen->Start();
  screen->Stop();
  EXPECT_TRUE(screen->GetXcb().has_error());
}

TEST_F(ScreenMgrTest, ScreenIsGivenBackToTheUserWhoLeaves) {
  auto first = XServer::Dummy(1);
  auto screen = MakeScreen();
  Registry::Instance().WriteInt("BlankScreen", 1);
  screen->Start();
  ASSERT_TRUE(Eventually([&] { return Brightness() == 0; }));
  auto second = XServer::Dummy(1);  // DISPLAY names it from now on
  Systemd::ActiveSessionMonitor::Instance()(1234, 0);
  EXPECT_TRUE(Eventually([&] { return Brightness() == 0; }));
  EXPECT_GT(Brightness(first->display().c_str()), 0.9f);
}

TEST_F(ScreenMgrTest, NewPointerShapesReachTheViewer) {
  auto server = XServer::Virtual(800, 600);
  auto screen = MakeScreen();
  screen->Start();
  auto channel = std::make_shared<TestChannel>(FEATURE_DATA_CHANNEL);
  auto transport = std::make_shared<CursorTransport>(channel);
  transport->Enable(true);
  transport->Enable(true);

  Xcb xcb;
  auto x = xcb.connect();
  ASSERT_TRUE(xcb.query_xfixes_version());
  const uint32_t font = xcb_generate_id(x.get()), cursor = xcb_generate_id(x.get());
  xcb_open_font(x.get(), font, 6, "cursor");
  xcb_create_glyph_cursor(x.get(), cursor, font, font, 34, 35, 0, 0, 0, 65535, 65535, 65535);
  xcb.change_window_attributes(xcb.get_root_window(), XCB_CW_CURSOR, &cursor);
  auto image = xcb.get_cursor_image();
  ASSERT_TRUE(image);

  ASSERT_TRUE(Eventually([&] { return !channel->Item().empty(); }));
  const std::string item = channel->Item();
  ByteReader reader(item.data(), item.size());
  reader.Skip(8);
  EXPECT_EQ(reader.U32Le(), 0xFFu);
  reader.Skip(4);
  EXPECT_EQ(reader.U32Le(), item.size() - 72);
  reader.Skip(72 - 20);
  EXPECT_EQ(reader.U32Le(), image->xhot);
  EXPECT_EQ(reader.U32Le(), image->yhot);
  reader.Skip(16);  // the PNG's signature and the head of its first chunk
  EXPECT_EQ(reader.U32Be(), image->width);
  EXPECT_EQ(reader.U32Be(), image->height);
}

}  // namespace
