#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/unique_fd.h"

struct xcb_connection_t;

/// xcb_connect for displays that belong to others: a server that accepts the connection and then
/// says nothing is given up after 3 s, and so is the authority file that never ends.
///
/// `display` null: the one that DISPLAY names. XAUTHORITY names the file with the key. Never
/// null; xcb_connection_has_error tells. The caller disconnects.
xcb_connection_t* ConnectX(const char* display, int* screen = nullptr);

/// Cuts the connection, which ends whatever waits for its server, unless this object dies
/// within 3 s.
class XTimeLimit {
 public:
  explicit XTimeLimit(int socket);
  ~XTimeLimit();
  XTimeLimit(const XTimeLimit&) = delete;
  XTimeLimit& operator=(const XTimeLimit&) = delete;

 private:
  const UniqueFd socket_;  // its own descriptor, since the library may close the other one
  std::mutex mutex_;       // guards done_
  std::condition_variable changed_;
  bool done_ = false;
  std::thread thread_;
};
