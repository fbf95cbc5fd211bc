#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "base/unique_fd.h"
#include "base/user_rights.h"

struct xcb_connection_t;

/// xcb_connect for displays that belong to others: a server that accepts the connection and then
/// says nothing is given up after 3 s, and so is the authority file that never ends.
///
/// `display` null: the one that DISPLAY names. XAUTHORITY names the file with the key. Never
/// null; xcb_connection_has_error tells. The caller disconnects.
xcb_connection_t* ConnectX(const char* display, int* screen = nullptr);

/// How far DISPLAY and XAUTHORITY are believed. A user chooses what they say on his desktop, and
/// any program can listen where a display would.
struct DisplayLimits {
  std::optional<uid_t> server;        // only he or root may run the server; empty: anybody
  std::optional<UserAccount> reader;  // with whose rights the key is read; empty: one's own
};
/// For all later connections. To be set before those variables.
void SetDisplayLimits(DisplayLimits limits);

/// Cuts the connection, which ends whatever waits for its server, unless this object dies
/// within `limit`.
class XTimeLimit {
 public:
  explicit XTimeLimit(int socket, std::chrono::seconds limit = std::chrono::seconds(3));
  ~XTimeLimit();
  XTimeLimit(const XTimeLimit&) = delete;
  XTimeLimit& operator=(const XTimeLimit&) = delete;

 private:
  UniqueFd socket_;   // its own descriptor, since the library may close the other one; the thread's
  std::mutex mutex_;  // guards done_
  std::condition_variable changed_;
  bool done_ = false;
  std::thread thread_;
};
