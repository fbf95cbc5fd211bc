#include "capture/xcb.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "capture/testing/false_server.h"
#include "capture/testing/x_server.h"

namespace {

TEST(Xcb, UseWhileAnotherThreadReconnects) {
  auto server = XServer::Virtual(800, 600);
  Xcb xcb;
  ASSERT_TRUE(xcb.connect());
  std::atomic<bool> stop = false;
  std::thread user([&] {
    while (!stop) {
      xcb.fake_motion(10, 10, false);
      xcb.get_keysym(50, 0);
      xcb.update_outputs();
    }
  });
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(xcb.connect());
  stop = true;
  user.join();
  EXPECT_EQ(xcb.get_root_depth(), 24);
  EXPECT_EQ(xcb.get_root_bits_per_pixel(), 32);
}

TEST(Xcb, EverythingIsEmptyWithoutAServer) {
  auto server = XServer::Virtual(800, 600);
  Xcb xcb;
  EXPECT_TRUE(xcb.has_error());
  EXPECT_FALSE(xcb.connect(":54321"));
  ASSERT_TRUE(xcb.connect());
  server->Kill();
  xcb.sync();  // notices
  EXPECT_TRUE(xcb.has_error());
  EXPECT_EQ(xcb.get_root_window(), 0u);
  EXPECT_FALSE(xcb.fake_key(50, XCB_KEY_PRESS));
  EXPECT_FALSE(xcb.get_cursor_image());
  EXPECT_TRUE(xcb.update_outputs().empty());
  EXPECT_EQ(xcb.get_root_depth(), 0);
}

TEST(Xcb, BelievesNoSizeThatTheServerOnlyTells) {
  FalseServer server;
  Xcb xcb;
  ASSERT_TRUE(xcb.connect(FalseServer::display().c_str()));
  std::vector<uint16_t> ramps;
  EXPECT_FALSE(xcb.get_cursor_image());
  EXPECT_FALSE(xcb.get_crtc_gamma(1, &ramps));
  EXPECT_EQ(xcb.get_atom_name(1), "");
  EXPECT_FALSE(xcb.get_property(1, false, 1, 1, 0, 1000));
  EXPECT_FALSE(xcb.get_output_info(1));
  EXPECT_TRUE(xcb.update_outputs().empty());
  EXPECT_EQ(xcb.get_repeat_interval(), 0);
  EXPECT_FALSE(xcb.has_error());
  xcb.disconnect();
}

TEST(Xcb, WindowsPropertiesAndSelections) {
  auto server = XServer::Virtual(800, 600);
  Xcb xcb;
  ASSERT_TRUE(xcb.connect());
  const xcb_window_t window = xcb.create_window("terminal", 0, nullptr);
  ASSERT_NE(window, 0u);
  EXPECT_EQ(xcb.get_window_name(window), "terminal");
  const xcb_atom_t utf8 = xcb.intern_atom("UTF8_STRING", true);
  EXPECT_TRUE(xcb.change_property(XCB_PROP_MODE_REPLACE, window,
                                  xcb.intern_atom("_NET_WM_NAME", true), utf8, 8, 5, "shell"));
  EXPECT_EQ(xcb.get_window_name(window), "shell");

  const xcb_atom_t clipboard = xcb.intern_atom("CLIPBOARD", true);
  EXPECT_EQ(xcb.get_atom_name(clipboard), "CLIPBOARD");
  EXPECT_TRUE(xcb.set_selection_owner(window, clipboard, XCB_CURRENT_TIME));
  EXPECT_EQ(xcb.get_selection_owner(clipboard), window);
  EXPECT_TRUE(xcb.destroy_window(window));
  EXPECT_FALSE(xcb.destroy_window(window));
}

TEST(Xcb, RemappedKeycodeGivesItsKeysym) {
  auto server = XServer::Virtual(800, 600);
  Xcb xcb;
  ASSERT_TRUE(xcb.connect());
  constexpr xcb_keysym_t kEuro = 0x20ac;
  EXPECT_FALSE(xcb.remap_keycode(7, kEuro));
  ASSERT_TRUE(xcb.remap_keycode(248, kEuro));
  int column = -1;
  EXPECT_EQ(xcb.get_keycode(kEuro, &column), 248);
  EXPECT_EQ(column, 0);
  EXPECT_EQ(xcb.get_keysym(248, 1), kEuro);
}

TEST(Xcb, KeysHeldThroughXTestAreReleased) {
  auto server = XServer::Virtual(800, 600);
  Xcb xcb;
  ASSERT_TRUE(xcb.connect());
  auto down = [&](int keycode) {
    auto x = xcb.get_connection();
    XReply<xcb_query_keymap_reply_t> keys(
        xcb_query_keymap_reply(x.get(), xcb_query_keymap(x.get()), nullptr));
    return (keys->keys[keycode / 8] >> (keycode % 8) & 1) != 0;
  };
  ASSERT_TRUE(xcb.fake_key(50, XCB_KEY_PRESS));
  ASSERT_TRUE(down(50));
  Xcb().release_stuck_keys();  // not connected: harmless
  xcb.release_stuck_keys();
  EXPECT_FALSE(down(50));
}

TEST(Xcb, RefreshRateCountsTheLinesDrawn) {
  xcb_randr_mode_info_t mode{};
  mode.htotal = 2200;
  mode.vtotal = 1125;
  mode.dot_clock = 2200 * 1125 * 60;
  EXPECT_DOUBLE_EQ(Xcb::get_refresh_rate(&mode), 60);
  mode.mode_flags = XCB_RANDR_MODE_FLAG_INTERLACE;
  EXPECT_DOUBLE_EQ(Xcb::get_refresh_rate(&mode), 120);
  mode.mode_flags = XCB_RANDR_MODE_FLAG_DOUBLE_SCAN;
  EXPECT_DOUBLE_EQ(Xcb::get_refresh_rate(&mode), 30);
  mode.htotal = 0;
  EXPECT_EQ(Xcb::get_refresh_rate(&mode), 0);
}

TEST(XcbOutputs, ModesAreFoundAndSet) {
  auto server = XServer::Dummy(2);
  Xcb xcb;
  ASSERT_TRUE(xcb.connect());
  auto monitors = xcb.update_outputs();
  ASSERT_EQ(monitors.size(), 2u);
  EXPECT_EQ(monitors[1].output_name, "DUMMY1");
  EXPECT_EQ(monitors[1].x, 1920);

  EXPECT_EQ(xcb.find_output_mode(0, 1601, 900, 60), 0u);
  uint32_t width = 1500, height = 1125;  // 4:3
  const uint32_t mode = xcb.find_nearest_output_mode(0, &width, &height, 60);
  ASSERT_NE(mode, 0u);
  EXPECT_EQ(width * 3, height * 4);
  EXPECT_GE(width, 1280u);
  ASSERT_TRUE(xcb.set_monitor_mode(1, mode));
  monitors = xcb.update_outputs();
  EXPECT_EQ(monitors[0].width, 1920u);
  EXPECT_EQ(monitors[1].width, width);
  EXPECT_EQ(monitors[1].mode, mode);
  EXPECT_FALSE(xcb.set_monitor_mode(1, 0x7777));
  EXPECT_FALSE(xcb.set_monitor_mode(5, mode));
}

TEST(XcbGamma, RampsAreReadBackAsTheyWereMade) {
  auto server = XServer::Dummy(1);
  Xcb xcb;
  ASSERT_TRUE(xcb.connect());
  MonitorInfo monitor = xcb.update_outputs().at(0);
  struct Case {
    float red, green, blue, brightness;
  };
  for (const Case& c : {Case{1, 1, 1, 1}, Case{1, 1, 1, 0}, Case{1.2f, 1, 0.8f, 0.7f}}) {
    monitor.gamma_red = c.red;
    monitor.gamma_green = c.green;
    monitor.gamma_blue = c.blue;
    monitor.brightness = c.brightness;
    ASSERT_TRUE(xcb.apply_output_gamma(&monitor));
    ASSERT_TRUE(xcb.read_output_gamma(&monitor));
    EXPECT_NEAR(monitor.gamma_red, c.red, 0.03);
    EXPECT_NEAR(monitor.gamma_blue, c.blue, 0.03);
    EXPECT_NEAR(monitor.brightness, c.brightness, 0.03);
  }
  const auto neutral = Xcb::make_gamma_ramps(256, 1, 1, 1, 1);
  EXPECT_EQ(neutral[1], 257);
  EXPECT_EQ(neutral[767], 65535);
}

}  // namespace
