#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <xkbcommon/xkbcommon-compose.h>
#include <xkbcommon/xkbcommon-x11.h>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "input/input.h"
#include "input/xkb_common.h"
#include "transport/socket_stream_virtual.h"
#include "transport/testing/memory_link.h"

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
    xkb_keysym_t keysym = xkb_state_key_get_one_sym(state, keycode);
    if (modifiers & XCB_MOD_MASK_LOCK) {  // where it chooses no other letter, GTK makes a capital
      xkb_state_update_mask(state, modifiers & 0xFF & ~XCB_MOD_MASK_LOCK, 0, 0, 0, 0,
                            modifiers >> 13 & 3);
      if (xkb_state_key_get_one_sym(state, keycode) == keysym) keysym = xkb_keysym_to_upper(keysym);
    }
    char utf8[16] = "";
    xkb_compose_state_feed(compose_, keysym);
    switch (xkb_compose_state_get_status(compose_)) {
      case XKB_COMPOSE_NOTHING:
        xkb_keysym_to_utf8(keysym, utf8, sizeof utf8);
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
    env_data_->rights_known_ = true;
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
