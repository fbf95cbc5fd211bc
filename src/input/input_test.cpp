// The viewer's mouse and the coming and going of displays, viewers and their rights.
#include "input/input.h"

#include <fcntl.h>

#include <thread>

#include "desktop/active_session_monitor.h"
#include "input/testing/input_fixture.h"

namespace {

TEST_F(InputTest, PointerReachesEveryEdge) {
  MonitorInfo monitor;
  monitor.x = 1920;
  monitor.width = 1280;
  monitor.height = 1024;
  monitor.border = {.border_x = 10, .scale_x = 2, .scale_y = 1};
  struct Case {
    uint32_t packed;
    PointerPosition screen;
  };
  for (const Case& c :
       std::initializer_list<Case>{{0x0064006E, {2120, 100}},
                                   {0x00000000, {1920, 0}},
                                   {0xFFFBFFFB, {1920, 0}},  // dragged past the corner
                                   {0x7FFF7FFF, {3199, 1023}}})
    EXPECT_EQ(ToScreen(c.packed, monitor), c.screen) << c.packed;
  monitor.border = {};  // no picture yet
  EXPECT_EQ(ToScreen(0x00640064, monitor), (PointerPosition{1920, 0}));

  monitor.border = {.scale_x = 0.5, .scale_y = 1};
  RelativePointer pointer;
  pointer.SetAnchor({2000, 500});
  EXPECT_EQ(pointer.Move(1, -9, monitor), (PointerPosition{2000, 491}));
  EXPECT_EQ(pointer.Move(1, 0, monitor), (PointerPosition{2001, 491}));
  EXPECT_EQ(pointer.Move(-32768, 32767, monitor), (PointerPosition{1920, 1023}));
  EXPECT_EQ(pointer.Move(20, -1, monitor), (PointerPosition{1930, 1022}));
}

TEST(PointerPosition, FollowsTheCompositorsScale) {
  struct Case {
    uint32_t on_screen, packed;
    PointerPosition screen;
  };
  for (const Case& c : {Case{800, 900, {820, 0}}, Case{2000, 300, {700, 0}}, Case{0, 300, {400, 0}},
                        Case{2000, 9999, {2099, 0}}}) {
    MonitorInfo monitor;
    monitor.x = 100;
    monitor.width = monitor.height = 1000;
    monitor.randr_width = monitor.randr_height = c.on_screen;
    monitor.border = {.scale_x = 1, .scale_y = 1};
    UseScreenPixels(&monitor);
    EXPECT_EQ(ToScreen(c.packed, monitor), c.screen) << c.packed;
  }
}

TEST_F(InputTest, MouseActsOnTheActiveMonitor) {
  Connect(XServer::Dummy(2));
  ASSERT_TRUE(ScreenMgr::Instance()->SetActiveMonitorWithId(2));
  auto pointer_at = [&](int16_t x, int16_t y) {
    return Eventually([&] { return field_->Pointer() == PointerPosition{x, y}; });
  };
  Send(10, 0, 0x00C80064);
  EXPECT_TRUE(pointer_at(2020, 200));
  Send(10, 0, 0xFFFBFFFB);
  EXPECT_TRUE(pointer_at(1920, 0));
  Send(139, 0, 0);
  EXPECT_TRUE(pointer_at(1920, 0));  // never onto the neighbour

  Send(5, 0, 0x00C80064);
  Send(6, 0, 0x00C80064);
  EXPECT_TRUE(pointer_at(2020, 200));
  Send(139, 0, 0xFFFF0005);
  EXPECT_TRUE(pointer_at(2025, 199));
  Send(8, 0, 0x00C80000);  // an unknown position: where the pointer is
  Send(9, 0, 0x00C80000);
  Send(14, 0, 0x00C80064);
  Send(15, 0, 0x00C80064);
  for (uint32_t which : {1, 2, 3}) {
    Send(24, which << 16, 0);
    Send(25, which << 16, 0);
  }
  // Down, up, right, left; both; -1 counts as none.
  for (uint32_t wheel :
       {0x00010000u, 0xFF880000u, 0x0000FFFFu, 0x00000001u, 0x00010001u, 0xFFFF0000u})
    Send(11, wheel, 0);
  const std::string events =
      "b1+ b1- b3+ b3- b2+ b2- b8+ b8- b9+ b9- "
      "b5+ b5- b4+ b4- b7+ b7- b6+ b6- b6+ b6- b5+ b5-";
  EXPECT_EQ(field_->ReadEvents(events), events);
}

TEST_F(InputTest, EachViewerWorksInAWindowOfHisOwn) {
  Connect(XServer::Dummy(2));
  env_data_->multi_video_stream_ = true;
  const auto screen = ScreenMgr::Instance();
  ASSERT_TRUE(screen->SetActiveMonitorWithId(kMultiWindowMonitorId));
  env_data_->active_display_ = 2;
  screen->SetClientActiveId(1);  // another viewer, who changed windows later
  screen->SetClientActiveId(9);
  EXPECT_EQ(screen->GetClientActiveId(), 1u);
  Send(10, 0, 0x00C80064);
  EXPECT_TRUE(Eventually([&] { return field_->Pointer() == PointerPosition{2020, 200}; }));
  env_data_->active_display_ = 0;  // he hasn't turned to any yet
  screen->SetClientActiveId(2);
  Send(10, 0, 0x00C80064);
  EXPECT_TRUE(Eventually([&] { return field_->Pointer() == PointerPosition{100, 200}; }));
}

TEST_F(InputTest, NothingStaysDownWithoutAViewer) {
  Connect(XServer::Virtual(800, 600));
  auto press = [&] {
    Send(1, 160, 0x2A0000);
    Send(5, 0, 0);
  };
  press();
  std::string events = "k50+ b1+";
  EXPECT_EQ(field_->ReadEvents(events), events);
  env_data_->remote_control_ = false;
  input_->ReleaseAll();
  events = "b1- k50-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  const auto last_input = input_->last_input_time();
  press();
  ASSERT_TRUE(Eventually([&] { return link_.first->tlv_size(TLV_CONTROL) == 0; }));
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(input_->last_input_time(), last_input);
  env_data_->remote_control_ = true;
  press();
  events = "k50+ b1+";
  EXPECT_EQ(field_->ReadEvents(events), events);
  link_.second->Close();
  events = "b1- k50-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  EXPECT_TRUE(Eventually([&] { return session_->exits == 1; }));
}

TEST_F(InputTest, InputWaitsForTheViewersRights) {
  Connect(XServer::Virtual(800, 600));
  const auto type = [this] {
    for (const uint32_t key : {0x41'1E, 0x42'30}) {
      Send(1, key >> 8, (key & 0xFF) << 16);
      Send(2, key >> 8, (key & 0xFF) << 16);
    }
  };
  env_data_->rights_known_ = false;
  type();
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(input_->last_input_time(), CInput::Clock::time_point::min());
  env_data_->rights_known_ = true;
  const std::string events = "k38+ k38- k56+ k56-";
  EXPECT_EQ(field_->ReadEvents(events), events);

  env_data_->rights_known_ = false;
  const auto last_input = input_->last_input_time();
  type();
  link_.second->Close();  // nothing happens either when he leaves before that
  EXPECT_TRUE(Eventually([&] { return session_->exits == 1; }));
  EXPECT_EQ(input_->last_input_time(), last_input);
}

TEST_F(InputTest, VirtualMiceServeUnlessTheSettingsSayNo) {
  std::atomic<int> events = 0;
  UInput mice({
      .open = [](const char*) { return ::open("/dev/null", O_WRONLY | O_CLOEXEC); },
      .ioctl = [](int, unsigned long, void*) { return 0; },
      .write = [&](int, const void*, size_t size) -> ssize_t {
        if (size == sizeof(input_event)) ++events;
        return static_cast<ssize_t>(size);
      },
  });
  mice.Create(800, 600);
  Connect(XServer::Virtual(800, 600), 5, mice);
  Send(1, 65, 0x1E0000);
  EXPECT_TRUE(Eventually([&] { return events == 2; }));
  Disconnect();
  EXPECT_EQ(events, 4);  // the key is released
  Registry::Instance().WriteInt("XTestInput", 1);
  Connect(XServer::Virtual(800, 600), 5, mice);
  Send(1, 65, 0x1E0000);
  EXPECT_EQ(field_->ReadEvents("k38+"), "k38+");
  EXPECT_EQ(events, 4);
}

TEST_F(InputTest, NothingStaysDownOnADisplayThatIsLeft) {
  Connect(XServer::Virtual(800, 600));
  Send(1, 160, 0x2A0000);
  EXPECT_EQ(field_->ReadEvents("k50+"), "k50+");
  const auto next = XServer::Virtual(800, 600);  // DISPLAY names it from now on
  TextField next_field;
  Systemd::ActiveSessionMonitor::Instance()(1234, 0);
  Send(1, 65, 0x1E0000), Send(2, 65, 0x1E0000);  // for the next user
  EXPECT_EQ(field_->ReadEvents("k50-"), "k50-");
  EXPECT_EQ(next_field.ReadEvents("k38+ k38-"), "k38+ k38-");
  EXPECT_EQ(field_->ReadEvents(""), "");
}

TEST_F(InputTest, InputWaitsWhileTheDisplayIsAway) {
  Connect(XServer::Virtual(800, 600));
  Send(1, 65, 0x1E0000);
  EXPECT_EQ(field_->ReadEvents("k38+"), "k38+");
  server_->Kill();
  Send(2, 65, 0x1E0000);
  Send(1, 65, 0x1E0000);
  Disconnect();  // ends in spite of it
  EXPECT_TRUE(Eventually([&] { return session_->exits == 1; }));
}

}  // namespace
