// What the viewer types, as a client of a real X server reads it.
#define explicit explicit_  // a field name in this C header
#include <xcb/xkb.h>
#undef explicit

#include "input/testing/input_fixture.h"

namespace {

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

TEST_F(InputTest, EveryKeyIsFoundByItsMeaningOrItsPlace) {
  Connect(XServer::Virtual(800, 600), 0);
  struct Case {
    const char* layout;
    uint32_t vkey, data;
    const char* events;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"us,ru", 37, 0x034B0000, "k113+ k113-"},  // arrow: its scan code is the number pad's
           {"us,ru", 37, 0x004B0000, "k83+ k83-"},
           {"us,ru", 13, 0x011C0000, "k104+ k104-"},
           {"us,ru", 65, 0x02100000, "k24+ k24-"},
           {"us,ru", 186, 0x00270000, "k47+ k47-"},
           {"us", kCtrl, kCtrlData, "k37+ k37-"},   // nothing is held back for other viewers
           {"us", 44, 0x03370000, "k107+ k107-"},   // Print
           {"us", 111, 0x03350000, "k106+ k106-"},  // the number pad's /
           {"us", 19, 0x02450000, "k127+ k127-"},   // Pause: its scan code is that of Num Lock
           {"us", 161, 0x03360000, "k62+ k62-"},
           {"us", 178, 0x01240000, "k174+ k174-"},  // Media Stop
           {"us", 124, 0x00640000, "k191+ k191-"},  // F13
           {"kr", 21, 0x00F20000, "k130+ k130-"},   // Hangul
           {"jp", 21, 0x00700000, "k98+ k98-"},     // Katakana
       }) {
    SetLayout(c.layout);
    Send(1, c.vkey, c.data);
    Send(2, c.vkey, c.data);
    EXPECT_EQ(field_->ReadEvents(c.events), c.events);
  }
  Send(1, 255, 0x00100000);  // unknown: dropped
  Send(1, 95, 0x015F0000);   // Sleep is meant for the viewer's own computer
  Send(1, 65, 0);
  Send(2, 65, 0);
  EXPECT_EQ(field_->ReadEvents("k38+ k38-"), "k38+ k38-");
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

}  // namespace
