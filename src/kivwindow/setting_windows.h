#pragma once

#include <functional>
#include <optional>
#include <string>

#include "gui/widgets.h"

/// The windows of the menu "Settings". Each hides when it is closed.

class AboutWindow {
 public:
  explicit AboutWindow(GtkWindow* parent);
  void Present() { gtk_window_present(ui_.Get<GtkWindow>("window_about")); }

 private:
  const WindowDescription ui_;
};

/// Where the back end's gateway is, for computers that have one.
class GatewayWindow {
 public:
  /// `connect`: a new address is stored, and the service is to use it.
  GatewayWindow(GtkWindow* parent, std::function<void()> connect);
  void Present() { gtk_window_present(ui_.Get<GtkWindow>("window_gateway_address")); }
  void Hide();
  /// Changes the text only, whether or not the window is open.
  void ShowFailure();

 private:
  void Connect();
  void ShowMessage(const char* text, bool error, bool may_connect);

  const WindowDescription ui_;
  const std::function<void()> connect_;
};

struct GatewayAddress {
  std::string server;
  int port = 443;
};
/// "host", "host:port", either behind "https://". Empty for anything else.
std::optional<GatewayAddress> ParseGatewayAddress(std::string text);

class DebugLogWindow {
 public:
  /// `send` asks the service for an upload; false when that failed.
  DebugLogWindow(GtkWindow* parent, bool gateway, std::function<bool()> send);
  void Present() { gtk_window_present(ui_.Get<GtkWindow>("window_send_debug_logs")); }
  /// How the upload ended. `log_id` may be empty.
  void ShowResult(bool sent, const std::string& log_id);

 private:
  void SetSending(bool sending);
  void ShowMessage(const char* text, bool error);

  const WindowDescription ui_;
};
