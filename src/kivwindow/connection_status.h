#pragma once

#include <string>

#include "kivwindow/main_window.h"

/// What is known of the connection and of who uses it.
struct Situation {
  bool connected = false;  // to the back end and the relay
  bool late = false;       // the service has had its time to connect
  bool has_code = false;
  bool accessed = false;  // by viewers
  std::string refusal;    // why the back end gives no code; else empty
};

/// How the main window tells it.
struct ConnectionStatus {
  MainWindow::Status status;
  std::string text;
  bool waiting = false;  // for a code that works
};

/// Viewers come first: whatever happens to the connection, the user must know that he isn't alone.
ConnectionStatus Describe(const Situation& now);
