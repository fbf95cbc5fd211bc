#pragma once

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>

#include "base/unique_fd.h"
#include "desktop/session.h"
#include "screencast/portal_messages.h"

/// Starts and commands the program that films a Wayland desktop, where only the desktop's own
/// portal may do that. It runs as the desktop user, in a systemd unit, listens on the abstract
/// socket named as its path, and writes pictures into shared memory (SharedMemory).
///
///   PortalManager portal;
///   portal.Disconnected.connect(...);
///   if (portal.Start()) portal.SendStart(monitor);
///
/// One object starts one program. Any thread may call; the signals fire on its reading thread,
/// where the object must not be destroyed.
class PortalManager {
 public:
  /// Without a path: QMPortal or QMPortalKIV beside this program.
  explicit PortalManager(std::string program = "");
  /// Ends the program; takes as long as systemd does.
  ~PortalManager();

  boost::signals2::signal<void()> MonitorLayoutChanged;
  /// The program has gone, or closed the connection.
  boost::signals2::signal<void()> Disconnected;

  /// Takes up to 10 s. False when the program can't be reached; it is stopped then.
  bool Start();
  /// Makes a Start under way give up.
  void Abandon() { abandoned_ = true; }

  bool connected() const { return connected_; }

  // False when the program was not told.
  bool SendStart(int32_t monitor);
  bool SendStop();
  bool SendSwitchMonitor(int32_t monitor);
  bool SendShowCursor(bool show);
  bool SendSetMonitorResolution(const PortalResolution& resolution);

  PortalLayout layout() const;

 private:
  bool RunUnit();
  /// Asks systemd about the unit, or to do something with it.
  bool Systemctl(const char* verb, bool log_output = false);
  void CleanUp();
  bool Connect();
  bool Send(PortalCmd command, int32_t number, const std::string& argument = "");
  /// Ends the connection; the reading thread notices.
  void Disconnect();
  /// Sleeps; false when the start was abandoned.
  bool Pause(std::chrono::milliseconds time) const;

  void Read();
  bool Receive(void* data, size_t size);
  /// False for a message that no sound program sends.
  bool OnMessage(uint16_t news, const std::string& argument);
  /// Each user has a token of his own in the settings.
  const char* TokenGroup() const;
  void SaveToken(const std::string& token);

  const std::string program_;
  const std::string unit_;
  const Systemd::Session session_;
  bool started_ = false;  // there may be a unit to stop
  std::atomic<bool> abandoned_ = false;

  std::mutex send_mutex_;  // one message at a time
  UniqueFd socket_;        // closed by the destructor alone, shut down by Disconnect
  std::atomic<bool> connected_ = false;
  std::thread reader_;

  mutable std::mutex layout_mutex_;  // guards layout_
  PortalLayout layout_;
};
