// A viewer's messages go in at one end; a client of a real X server reads what comes out.
#include "input/input.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#define explicit explicit_  // a field name in this C header
#include <xcb/xkb.h>
#undef explicit
#include <xkbcommon/xkbcommon-compose.h>
#include <xkbcommon/xkbcommon-x11.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "desktop/active_session_monitor.h"
#include "input/xkb_common.h"
#include "transport/socket_stream_virtual.h"
#include "transport/testing/memory_link.h"

namespace {

using namespace std::chrono_literals;

/// A text field as toolkits make it: a window over the whole screen that turns key events into
/// text with the keymap, the modifiers of the event and the compose table.
class TextField {
 public:
  TextField() {
    x_ = xcb_.connect();
    const uint32_t values[] = {1, XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE |
                                      XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE};
    window_ = xcb_generate_id(x_.get());
    xcb_create_window(x_.get(), XCB_COPY_FROM_PARENT, window_, xcb_.get_root_window(), 0, 0, 3840,
                      2160, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
    xcb_map_window(x_.get(), window_);
    xcb_set_input_focus(x_.get(), XCB_INPUT_FOCUS_POINTER_ROOT, window_, XCB_CURRENT_TIME);
    xkb_x11_setup_xkb_extension(x_.get(), 1, 0, XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr,
                                nullptr, nullptr, nullptr);
    xcb_.sync();
    context_ = xkb_context_new(XKB_CONTEXT_NO_FLAGS);
    auto* table =
        xkb_compose_table_new_from_locale(context_, "en_US.UTF-8", XKB_COMPOSE_COMPILE_NO_FLAGS);
    compose_ = xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS);
    xkb_compose_table_unref(table);
  }
  ~TextField() {
    xkb_compose_state_unref(compose_);
    xkb_context_unref(context_);
  }

  /// What has been typed since the last call, as soon as it is as long as `wanted`.
  std::string Read(const std::string& wanted) {
    Eventually([&] { return Poll(), text_.size() >= wanted.size(); }, 5s);
    return std::exchange(text_, "");
  }
  /// The raw events, "k38+ k38- b1+ b1-", as soon as they are as many as `wanted`.
  std::string ReadEvents(const std::string& wanted) {
    Eventually([&] { return Poll(), events_.size() >= wanted.size(); }, 5s);
    return std::exchange(events_, "");
  }
  PointerPosition Pointer() {
    XReply<xcb_query_pointer_reply_t> reply(
        xcb_query_pointer_reply(x_.get(), xcb_query_pointer(x_.get(), window_), nullptr));
    return {reply->root_x, reply->root_y};
  }

 private:
  void Poll() {
    while (auto event = xcb_.poll_for_event()) {
      const uint8_t type = event->response_type & 0x7F;
      if (type < XCB_KEY_PRESS || type > XCB_BUTTON_RELEASE) continue;
      const auto* key = reinterpret_cast<const xcb_key_press_event_t*>(event.get());
      events_ +=
          fmt::format("{}{}{}{}", events_.empty() ? "" : " ", type <= XCB_KEY_RELEASE ? 'k' : 'b',
                      key->detail, type % 2 == 0 ? '+' : '-');
      if (type == XCB_KEY_PRESS) Type(key->detail, key->state);
    }
  }

  void Type(xkb_keycode_t keycode, uint32_t modifiers) {
    auto* keymap = xkb_x11_keymap_new_from_device(context_, x_.get(),
                                                  xkb_x11_get_core_keyboard_device_id(x_.get()),
                                                  XKB_KEYMAP_COMPILE_NO_FLAGS);
    auto* state = xkb_state_new(keymap);
    xkb_state_update_mask(state, modifiers & 0xFF, 0, 0, 0, 0, modifiers >> 13 & 3);
    const xkb_keysym_t keysym = xkb_state_key_get_one_sym(state, keycode);
    char utf8[16] = "";
    xkb_compose_state_feed(compose_, keysym);
    switch (xkb_compose_state_get_status(compose_)) {
      case XKB_COMPOSE_NOTHING:
        xkb_state_key_get_utf8(state, keycode, utf8, sizeof utf8);
        break;
      case XKB_COMPOSE_COMPOSED:
        xkb_compose_state_get_utf8(compose_, utf8, sizeof utf8);
        xkb_compose_state_reset(compose_);
        break;
      default:
        break;
    }
    text_ += utf8;
    xkb_state_unref(state);
    xkb_keymap_unref(keymap);
  }

  Xcb xcb_;
  std::shared_ptr<xcb_connection_t> x_;
  xcb_window_t window_ = 0;
  xkb_context* context_ = nullptr;
  xkb_compose_state* compose_ = nullptr;
  std::string text_;
  std::string events_;
};

/// The session that owns the input.
struct Session : CBaseObj {
  void HandleEvent(const ObjEvent* event) override {
    if (event->type == 0) ++exits;
  }
  std::atomic<int> exits = 0;
};

class InputTest : public testing::Test {
 protected:
  void SetUp() override {
    Registry::Instance().SetPath(directory_.path() + "/global.conf");
    GLOBAL_ASIO = std::make_shared<BoostAsio>("asio", 2);
    ScreenMgr::Hooks().make_keyboard_map = [] { return std::make_shared<XkbCommon>(); };
  }
  void TearDown() override {
    Disconnect();
    field_.reset();
    ScreenMgr::SetInstance(nullptr);
    GLOBAL_ASIO.reset();
  }

  void Connect(std::unique_ptr<XServer> server, uint16_t platform = 5,
               UInput& mice = UInput::Instance()) {
    server_ = std::move(server);
    field_ = std::make_unique<TextField>();
    auto screen = std::make_shared<ScreenMgr>(GLOBAL_ASIO, true);
    ScreenMgr::SetInstance(screen);
    screen->Start();
    for (const MonitorInfo& monitor : screen->GetMonitorList())
      screen->SetMonitorBorderInfo(monitor.id, {.scale_x = 1, .scale_y = 1});

    env_data_ = std::make_shared<CEnvData>();
    env_data_->client_platform_ = platform;
    env_data_->client_unicode_key_ = true;
    link_ = MemoryLink::Make();
    env_data_->control_stream_ =
        std::make_shared<socket_stream_virtual>(TLV_CONTROL, link_.first, false);
    input_ = std::make_shared<CInput>(session_.get(), GLOBAL_ASIO, env_data_, 10ms, mice);
    ASSERT_EQ(input_->Init(), 0);
    ASSERT_EQ(input_->Start(), 0);
  }
  void Disconnect() {
    if (link_.second) link_.second->Close();
    if (input_) input_->Join(-1);
    input_.reset();
  }

  void Send(uint32_t type, uint32_t wparam, uint32_t lparam) {
    std::string bytes;
    for (uint32_t value : {type, wparam, lparam}) PutLe(bytes, value, 4);
    link_.second->SendTlvData(TLV_CONTROL, bytes.data(), bytes.size());
  }
  void SetLayout(const std::string& layout) {
    ASSERT_EQ(SystemFull("setxkbmap",
                         {"-display", server_->display(), "-model", "pc105", "-layout", layout}),
              0);
  }

  const TestDir directory_;
  std::unique_ptr<XServer> server_;
  std::unique_ptr<TextField> field_;
  std::shared_ptr<CEnvData> env_data_;
  MemoryLink::Pair link_;
  // Shared, since the dispatcher may still hold it when the test ends.
  const std::shared_ptr<Session> session_ = std::make_shared<Session>();
  std::shared_ptr<CInput> input_;
};

struct Press {
  uint16_t vkey;
  uint8_t scan;
  enum { kExtended = 1, kByPlace = 2 };
  uint8_t flags = 0;
};
constexpr Press kShift = {160, 0x2A};
constexpr Press kCapsLock = {20, 0x3A};
constexpr Press kNumLock = {144, 0x45, Press::kExtended};

struct Typing {
  const char* layout;
  const char* text;
  std::vector<std::vector<Press>> chords;  // each pressed in order, then released
};

class LayoutTest : public InputTest {
 protected:
  void Type(const std::vector<Press>& chord) {
    for (const Press& key : chord) Send(1, key.vkey, Data(key));
    for (size_t i = chord.size(); i-- > 0;) Send(2, chord[i].vkey, Data(chord[i]));
  }
  static uint32_t Data(const Press& key) {
    return uint32_t{key.scan} << 16 | uint32_t{key.flags} << 24;
  }
};

TEST_F(LayoutTest, ClientReadsWhatTheViewerTypes) {
  const Press ctrl_of_alt_gr = {162, 0x1D, Press::kByPlace};
  const Press alt_gr = {165, 0x38, Press::kExtended};
  auto with_alt_gr = [&](Press key) { return std::vector<Press>{ctrl_of_alt_gr, alt_gr, key}; };
  const std::vector<Typing> typings = {
      {"us",
       "aZ1!;",
       {{{65, 0x1E}}, {kShift, {90, 0x2C}}, {{49, 2}}, {kShift, {49, 2}}, {{186, 0x27}}}},
      {"us",
       "AbaB",
       {{kCapsLock},
        {{65, 0x1E}},
        {kShift, {66, 0x30}},
        {kCapsLock},
        {{65, 0x1E}},
        {kShift, {66, 0x30}}}},
      {"us",
       "17\r",
       {{kNumLock}, {{97, 0x4F}}, {{103, 0x47}}, {kNumLock}, {{103, 0x47}}, {{13, 0x1C}}}},
      {"hr(us)", "zy", {{{90, 0x2C}}, {{89, 0x15}}}},  // AltGr and y give z too
      {"us", "a", {{{81, 0x1E, Press::kByPlace}}}},
      {"de",
       "zyZ\u00DF\u00FC",
       {{{90, 0x15}}, {{89, 0x2C}}, {kShift, {90, 0x15}}, {{219, 0x0C}}, {{186, 0x1A}}}},
      {"de",
       "@\u20AC{\\",
       {with_alt_gr({81, 0x10}), with_alt_gr({69, 0x12}), with_alt_gr({55, 8}),
        with_alt_gr({219, 0x0C})}},
      {"de", "\u00EA\u00E9", {{{220, 0x29}}, {{69, 0x12}}, {{221, 0x0D}}, {{69, 0x12}}}},
      {"fr",
       "aqzwm&1\u00E9,",
       {{{65, 0x10}},
        {{81, 0x1E}},
        {{90, 0x11}},
        {{87, 0x2C}},
        {{77, 0x27}},
        {{49, 2}},
        {kShift, {49, 2}},
        {{50, 3}},
        {{188, 0x32}}}},
      {"fr",
       "@\u00EE\u00CF",
       {with_alt_gr({48, 0x0B}),
        {{221, 0x1A}},
        {{73, 0x17}},
        {kShift, {221, 0x1A}},
        {kShift, {73, 0x17}}}},
      {"de", "1,", {{kNumLock}, {{97, 0x4F}}, {{110, 0x53}}, {kNumLock}}},
      {"tr", "\u0131Iia", {{{73, 0x17}}, {kShift, {73, 0x17}}, {{222, 0x28}}, {{65, 0x1E}}}},
      {"br", "/?", {{{193, 0x73}}, {kShift, {193, 0x73}}}},
      {"jp",
       "a@:\\_",
       {{{65, 0x1E}}, {{192, 0x1A}}, {{186, 0x28}}, {{220, 0x7D}}, {kShift, {226, 0x73}}}},
  };
  Connect(XServer::Virtual(800, 600));
  for (const Typing& typing : typings) {
    SCOPED_TRACE(typing.layout);
    SetLayout(typing.layout);
    for (const auto& chord : typing.chords) Type(chord);
    EXPECT_EQ(field_->Read(typing.text), typing.text);
  }
}

TEST_F(LayoutTest, LettersDoNotDependOnTheLayout) {
  const std::string letters = "abcdefghijklmnopqrstuvwxyz";
  Connect(XServer::Virtual(800, 600));
  for (const char* layout : {"us", "de", "fr", "jp", "us(dvorak)", "tr"}) {
    SetLayout(layout);
    for (uint16_t vkey = 'A'; vkey <= 'Z'; ++vkey) Type({{vkey, 0}});
    EXPECT_EQ(field_->Read(letters), letters) << layout;
  }
}

TEST_F(LayoutTest, SecondLayoutCountsWhileItIsActive) {
  Connect(XServer::Virtual(800, 600));
  SetLayout("us,de");
  auto connection = ScreenMgr::Instance()->GetXcb().get_connection();
  for (uint8_t group : {1, 0}) {
    xcb_xkb_latch_lock_state(connection.get(), XCB_XKB_ID_USE_CORE_KBD, 0, 0, true, group, 0, 0, 0);
    xcb_flush(connection.get());
    Type({{90, 0}});
    Type({{13, 0x1C}});
    EXPECT_EQ(field_->ReadEvents("k00+ k00- k36+ k36-"),
              group == 1 ? "k29+ k29- k36+ k36-" : "k52+ k52- k36+ k36-");
    EXPECT_EQ(field_->Read("z\r"), "z\r");
  }
}

TEST_F(InputTest, KeyboardMapFollowsTheServersEvents) {
  Connect(XServer::Virtual(800, 600));
  auto screen = ScreenMgr::Instance();
  auto keyboard = std::dynamic_pointer_cast<XkbCommon>(screen->GetXkbCommon());
  ASSERT_TRUE(keyboard);
  EXPECT_GE(keyboard->GetDeviceId(), 0);
  auto connection = screen->GetXcb().get_connection();
  constexpr uint16_t kEvents = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY |
                               XCB_XKB_EVENT_TYPE_MAP_NOTIFY | XCB_XKB_EVENT_TYPE_STATE_NOTIFY;
  xcb_xkb_select_events(connection.get(), XCB_XKB_ID_USE_CORE_KBD, kEvents, 0, kEvents, 0xFF, 0xFF,
                        nullptr);
  screen->GetXcb().sync();
  SetLayout("fr,de");
  EXPECT_TRUE(Eventually([&] { return keyboard->GetLayoutName(1) == "German"; }));
  EXPECT_EQ(keyboard->GetLayoutCount(), 2u);
  EXPECT_FALSE(keyboard->IsCapsLockOn());
  xcb_xkb_latch_lock_state(connection.get(), XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK,
                           XCB_MOD_MASK_LOCK, false, 0, 0, 0, 0);
  xcb_flush(connection.get());
  EXPECT_TRUE(Eventually([&] { return keyboard->IsCapsLockOn(); }));

  XkbCommon unbound;
  EXPECT_EQ(unbound.GetDeviceId(), -1);
  EXPECT_EQ(unbound.GetLayoutName(0), "");
  EXPECT_FALSE(unbound.IsCapsLockOn());
  EXPECT_FALSE(unbound.get_x11_keymap_and_state());
}

TEST_F(InputTest, UnicodeCharactersArriveWhateverTheLayout) {
  Connect(XServer::Virtual(800, 600));
  for (bool caps : {false, true}) {
    input_->SyncKeyboardLocks(caps, false, false);
    for (const char* layout : {"us", "fr"}) {
      SetLayout(layout);
      // The lone high half is dropped.
      for (uint32_t unit : {0x20ACu, 0x61u, 0x5Au, 0x3042u, 0xD83Du, 0xDE00u, 0xD83Du, 0xE9u})
        Send(64, 0, unit);
      const std::string text = "\u20ACaZ\u3042\U0001F600\u00E9";
      EXPECT_EQ(field_->Read(text), text) << layout << " caps " << caps;
    }
  }
}

TEST_F(InputTest, ATypedCharacterStandsInNobodysWay) {
  Connect(XServer::Virtual(800, 600));
  SetLayout("fr");
  Send(64, 0, '1');
  Send(1, '1', 0);
  Send(2, '1', 0);
  EXPECT_EQ(field_->Read("1&"), "1&");

  auto shortest = std::chrono::steady_clock::duration::max();
  for (uint32_t x = 100; x < 105; ++x) {
    Send(64, 0, 'a');
    field_->Read("a");
    const auto start = std::chrono::steady_clock::now();
    Send(10, 0, x);
    const PointerPosition target{static_cast<int16_t>(x), 0};
    ASSERT_TRUE(Eventually([&] { return field_->Pointer() == target; }));
    shortest = std::min(shortest, std::chrono::steady_clock::now() - start);
  }
  EXPECT_LT(shortest, std::chrono::milliseconds(75));
}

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
    int factor;
    float fraction;
    bool scales_legacy_apps;
    uint32_t packed;
    PointerPosition screen;
  };
  for (const Case& c : {Case{1, 1.5f, false, 900, {700, 0}}, Case{2, 1, true, 300, {700, 0}},
                        Case{2, 0, false, 300, {400, 0}}, Case{2, 1, true, 9999, {2099, 0}}}) {
    MonitorInfo monitor;
    monitor.x = 100;
    monitor.width = monitor.height = 1000;
    monitor.border = {.scale_x = 1, .scale_y = 1};
    monitor.scale_factor = c.factor;
    monitor.fractal_scale_factor = c.fraction;
    AdaptToXWayland(&monitor, c.scales_legacy_apps);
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

constexpr uint32_t kCtrl = 162, kCtrlData = 0x021D0000, kAltGr = 165, kAltGrData = 0x01380000;

TEST_F(InputTest, OnlyTheCtrlOfAltGrIsTakenOut) {
  Connect(XServer::Virtual(800, 600));
  auto ctrl = [&](bool down) { Send(down ? 1 : 2, kCtrl, kCtrlData); };
  auto alt_gr = [&](bool down) { Send(down ? 1 : 2, kAltGr, kAltGrData); };
  for (int repeat = 0; repeat < 2; ++repeat) ctrl(true), alt_gr(true);
  ctrl(false), alt_gr(false);
  std::string events = "k108+ k108-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  ctrl(true);
  Send(1, 67, 0x2E0000), Send(2, 67, 0x2E0000), ctrl(false);
  events = "k37+ k54+ k54- k37-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  // A Ctrl click comes without another key.
  ctrl(true);
  Send(5, 0, 0), Send(6, 0, 0), ctrl(false);
  events = "k37+ b1+ b1- k37-";
  EXPECT_EQ(field_->ReadEvents(events), events);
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
  input_->SetRemoteControlEnabled(false);
  events = "b1- k50-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  const auto last_input = input_->last_input_time();
  press();
  ASSERT_TRUE(Eventually([&] { return link_.first->tlv_size(TLV_CONTROL) == 0; }));
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(input_->last_input_time(), last_input);
  input_->SetRemoteControlEnabled(true);
  press();
  events = "k50+ b1+";
  EXPECT_EQ(field_->ReadEvents(events), events);
  link_.second->Close();
  events = "b1- k50-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  EXPECT_TRUE(Eventually([&] { return session_->exits == 1; }));
}

TEST_F(InputTest, KeysThatNoLayoutHasGoByTheirPlace) {
  Connect(XServer::Virtual(800, 600), 0);
  SetLayout("us,ru");
  struct Case {
    uint32_t vkey, data;
    const char* events;
  };
  for (const Case& c : std::initializer_list<Case>{
           {37, 0x034B0000, "k113+ k113-"},  // arrow: its scan code is that of the number pad
           {37, 0x004B0000, "k83+ k83-"},
           {13, 0x011C0000, "k104+ k104-"},
           {65, 0x02100000, "k24+ k24-"},
           {186, 0x00270000, "k47+ k47-"},
           {kCtrl, kCtrlData, "k37+ k37-"},  // nothing is held back for other viewers
       }) {
    Send(1, c.vkey, c.data);
    Send(2, c.vkey, c.data);
    EXPECT_EQ(field_->ReadEvents(c.events), c.events);
  }
  Send(1, 255, 0x00100000);  // unknown: dropped
  Send(1, 65, 0);
  Send(2, 65, 0);
  EXPECT_EQ(field_->ReadEvents("k38+ k38-"), "k38+ k38-");
}

TEST_F(InputTest, KeysOfAllKindsKeepTheirMeaning) {
  Connect(XServer::Virtual(800, 600));
  struct Case {
    const char* layout;
    uint32_t vkey, data;
    const char* events;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"us", 44, 0x03370000, "k107+ k107-"},   // Print, by place; plain it is the keypad's *
           {"us", 111, 0x03350000, "k106+ k106-"},  // the keypad's /
           {"us", 19, 0x02450000, "k127+ k127-"},   // Pause; Num Lock has its code
           {"us", 161, 0x03360000, "k62+ k62-"},
           {"us", 178, 0x01240000, "k174+ k174-"},  // Media Stop
           {"us", 124, 0x00640000, "k191+ k191-"},  // F13
           {"kr", 21, 0x00F20000, "k130+ k130-"},   // Hangul
           {"jp", 21, 0x00700000, "k98+ k98-"},     // Katakana
       }) {
    SetLayout(c.layout);
    Send(1, 95, 0x015F0000), Send(2, 95, 0x015F0000);  // Sleep is for the viewer's computer
    Send(1, c.vkey, c.data), Send(2, c.vkey, c.data);
    EXPECT_EQ(field_->ReadEvents(c.events), c.events);
  }
}

TEST_F(InputTest, TheKeyThatWasPressedIsReleased) {
  Connect(XServer::Virtual(800, 600));
  SetLayout("us");
  Send(1, 'Y', 0x150000);
  EXPECT_EQ(field_->ReadEvents("k29+"), "k29+");
  SetLayout("de");
  Send(2, 'Y', 0x150000);
  EXPECT_EQ(field_->ReadEvents("k29-"), "k29-");
  // The same while it repeats, and when the viewer has switched his own layout.
  Send(1, 'Y', 0x150000);
  EXPECT_EQ(field_->ReadEvents("k52+"), "k52+");
  SetLayout("us");
  Send(1, 'Y', 0x150000), Send(2, 'Z', 0x150000);
  const std::string events = "k52- k29+ k29-";
  EXPECT_EQ(field_->ReadEvents(events), events);
}

TEST_F(InputTest, JapaneseModeKeysAreReleasedForTheViewer) {
  Connect(XServer::Virtual(800, 600));
  SetLayout("jp");
  Send(1, 243, 0x00290000);
  const std::string events = "k49+ k49-";
  EXPECT_EQ(field_->ReadEvents(events), events);
}

TEST_F(InputTest, DelayedReleaseJoinsRepeatedKeys) {
  Registry::Instance().WriteInt("DetectKeyAutoRepeat", 1);
  Registry::Instance().WriteInt("KeyAutoRepeatInterval", 200);
  Connect(XServer::Virtual(800, 600));
  for (int i = 0; i < 3; ++i) {
    Send(1, 160, 0x2A0000);
    Send(2, 160, 0x2A0000);
  }
  std::string events = "k50+ k50-";
  EXPECT_EQ(field_->ReadEvents(events), events);
  // The viewer goes before the release is due.
  Send(1, 160, 0x2A0000);
  Send(2, 160, 0x2A0000);
  EXPECT_EQ(field_->ReadEvents("k50+"), "k50+");
  Disconnect();
  EXPECT_EQ(field_->ReadEvents("k50-"), "k50-");
}

TEST_F(InputTest, LockKeysFollowTheViewer) {
  Connect(XServer::Virtual(800, 600));
  auto keyboard = std::dynamic_pointer_cast<XkbCommon>(ScreenMgr::Instance()->GetXkbCommon());
  ASSERT_TRUE(keyboard);
  for (auto [caps, num] : {std::pair(true, true), {true, false}, {false, false}}) {
    input_->SyncKeyboardLocks(caps, num, false);
    ASSERT_TRUE(keyboard->get_x11_keymap_and_state());
    EXPECT_EQ(keyboard->IsCapsLockOn(), caps);
    EXPECT_EQ(keyboard->IsNumLockOn(), num);
  }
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
