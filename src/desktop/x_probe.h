#pragma once

#include <memory>
#include <mutex>
#include <string>

struct xcb_connection_t;

/// A bare connection to an X server that shows whether the display can be reached and how
/// long nobody has touched the keyboard or mouse. Used from any thread.
class XProbe {
 public:
  /// Connects to `display`, or to DISPLAY when it is empty, with the authority file that
  /// XAUTHORITY names. Gives up an earlier connection first.
  bool Connect(const std::string& display = "");
  void Disconnect();
  /// False without a connection and when the server has gone.
  bool Connected();
  /// 0 when the server gives no answer.
  unsigned IdleSeconds();

 private:
  struct Closer {
    void operator()(xcb_connection_t* connection) const;
  };
  std::mutex mutex_;  // guards connection_, also during its requests
  std::unique_ptr<xcb_connection_t, Closer> connection_;
};
