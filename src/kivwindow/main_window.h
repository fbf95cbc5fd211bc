#pragma once

#include <functional>
#include <string>
#include <vector>

#include "gui/widgets.h"

constexpr char kAssets[] = "/com/quillmere/kiv/assets/";

/// The on-demand edition's main window: share code, state of the connection, connected viewers.
class MainWindow {
 public:
  struct Actions {
    std::function<void()> disconnect;
    std::function<void()> about;
    std::function<void()> gateway_address;
    std::function<void()> upload_debug_log;
    std::function<void()> exit;  // also when the window is closed
  };
  enum class Status { kReady, kOff, kBeingAccessed };

  /// Hidden at first. `gateway`: this computer reaches the back end through a gateway.
  MainWindow(bool gateway, Actions actions);

  /// Shows nine characters in groups of three; any other text leaves the code as it is.
  void ShowShareCode(const std::string& code);
  /// While it waits, a spinner turns and the code is dim and can't be copied.
  void SetWaiting(bool waiting);
  void ShowStatus(Status status, const std::string& text);
  void ShowUsers(const std::vector<std::string>& users);

  GtkWindow* window() const { return ui_.Get<GtkWindow>("window_main"); }
  const WindowDescription& ui() const { return ui_; }

 private:
  void AddActions();
  void Copy();
  void ShowCopyPicture();
  void ShowDisconnectPicture();

  const WindowDescription ui_{std::string(kAssets) + "QuillmereKIV.ui"};
  const Actions actions_;
  std::string code_;
  bool copied_ = false;  // a moment ago
};
