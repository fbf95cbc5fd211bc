#include "files/icon_theme_name.h"

#include <gtest/gtest.h>
#include <xcb/xcb.h>

#include "base/byte_reader.h"
#include "base/owned.h"
#include "base/process.h"
#include "capture/testing/false_server.h"
#include "capture/testing/x_server.h"

namespace {

void PutSetting(std::string& out, uint8_t type, const std::string& name, const std::string& value) {
  out.push_back(static_cast<char>(type));
  out.push_back('\0');
  PutLe(out, name.size(), 2);
  out += name;
  out.resize((out.size() + 3) / 4 * 4);
  PutLe(out, 0, 4);
  out += value;
  out.resize((out.size() + 3) / 4 * 4);
}

std::string Text(const std::string& text) {
  std::string value;
  PutLe(value, text.size(), 4);
  return value + text;
}

/// Owns the settings of a display, as the daemon of a desktop does.
class Settings {
 public:
  Settings() : x_(xcb_connect(nullptr, nullptr)), window_(xcb_generate_id(x_.get())) {
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(x_.get())).data->root;
    xcb_create_window(x_.get(), 0, window_, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0,
                      nullptr);
    xcb_set_selection_owner(x_.get(), window_, Atom("_XSETTINGS_S0"), XCB_CURRENT_TIME);
  }
  void Set(const std::string& value) {
    const xcb_atom_t property = Atom("_XSETTINGS_SETTINGS");
    xcb_change_property(x_.get(), XCB_PROP_MODE_REPLACE, window_, property, property, 8,
                        static_cast<uint32_t>(value.size()), value.data());
    Atom("_XSETTINGS_SETTINGS");  // waits until it is there
  }

 private:
  xcb_atom_t Atom(const std::string& name) {
    const auto request =
        xcb_intern_atom(x_.get(), false, static_cast<uint16_t>(name.size()), name.c_str());
    const Owned<xcb_intern_atom_reply_t, free> reply(
        xcb_intern_atom_reply(x_.get(), request, nullptr));
    return reply->atom;
  }

  const Owned<xcb_connection_t, xcb_disconnect> x_;
  const xcb_window_t window_;
};

TEST(IconThemeName, IsTheDesktopsButNoPath) {
  const auto server = XServer::Virtual(640, 480);
  SetProcessEnv("DISPLAY", server->display());
  EXPECT_EQ(GetIconThemeName(), "");

  Settings settings;
  const std::pair<std::string, std::string> themes[] = {
      {"Papirus-Dark", "Papirus-Dark"}, {"../../home/ann/own", ""}, {"..", ""}, {"", ""}};
  for (const auto& [set, used] : themes) {
    std::string value(8, '\0');
    PutLe(value, 3, 4);
    PutSetting(value, 0, "Gtk/CursorSize", std::string(4, 'x'));
    PutSetting(value, 2, "Net/Colour", std::string(8, 'x'));
    PutSetting(value, 1, "Net/IconThemeName", Text(set));
    settings.Set(value);
    EXPECT_EQ(GetIconThemeName(), used);
    settings.Set(value.substr(0, 60));
    EXPECT_EQ(GetIconThemeName(), "");
  }
}

TEST(IconThemeName, BelievesNoSizeThatTheServerOnlyTells) {
  FalseServer server;
  SetProcessEnv("DISPLAY", FalseServer::display());
  EXPECT_EQ(GetIconThemeName(), "");
}

}  // namespace
