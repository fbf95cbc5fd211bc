#include "desktop/x_probe.h"

#include <xcb/screensaver.h>
#include <xcb/xcb.h>

#include <cstdlib>

#include "base/logger.h"
#include "base/process.h"
#include "desktop/x_connect.h"

void XProbe::Closer::operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }

bool XProbe::Connect(const std::string& display) {
  std::lock_guard lock(mutex_);
  connection_.reset();
  connection_.reset(ConnectX(display.empty() ? nullptr : display.c_str()));
  if (!xcb_connection_has_error(connection_.get())) return true;
  connection_.reset();
  LogTrace(LOG_QMF,
           "[Systemd] Unable to connect to X server (display = {}, DISPLAY = {}, XAUTHORITY = {})",
           display, GetProcessEnv("DISPLAY").value_or(""),
           GetProcessEnv("XAUTHORITY").value_or(""));
  return false;
}

void XProbe::Disconnect() {
  std::lock_guard lock(mutex_);
  connection_.reset();
}

bool XProbe::Connected() {
  std::lock_guard lock(mutex_);
  return connection_ && !xcb_connection_has_error(connection_.get());
}

unsigned XProbe::IdleSeconds() {
  std::lock_guard lock(mutex_);
  if (!connection_ || xcb_connection_has_error(connection_.get())) return 0;
  xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection_.get())).data->root;
  const XTimeLimit limit(xcb_get_file_descriptor(connection_.get()));
  auto cookie = xcb_screensaver_query_info(connection_.get(), root);
  std::unique_ptr<xcb_screensaver_query_info_reply_t, decltype(&free)> reply(
      xcb_screensaver_query_info_reply(connection_.get(), cookie, nullptr), &free);
  return reply ? reply->ms_since_user_input / 1000 : 0;
}
