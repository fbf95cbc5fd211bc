#pragma once

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "base/logger.h"
#include "desktop/session.h"
#include "desktop/x_probe.h"

namespace Systemd {

/// Follows the user who sits at the machine.
///
/// The object is itself the signal (new uid, previous uid) of a user change. It fires on
/// the monitor's thread "DetActivSession" with the new session's logind data in place; the
/// session's environment (display, bus, runtime directory) follows about a second later.
/// While a display is reachable, DISPLAY and XAUTHORITY of this process name it.
///
/// Running as root it looks once a second; otherwise the record is filled once, on first
/// use, and tells of this process's own user. Never destroyed; ServiceProcess calls Start, Stop and
/// Join.
class ActiveSessionMonitor : public boost::signals2::signal<void(unsigned int, unsigned int)> {
 public:
  /// One report of the idle state to the back end.
  struct IdleReport {
    int result = 0;           // what the request returned
    int http_status = 0;      // 200: accepted
    int back_end_result = 0;  // the answer's "result"
    std::string answer;       // for the log
  };
  using IdleReporter = std::function<IdleReport(const std::string& token, uint64_t idle_seconds)>;

  static ActiveSessionMonitor& Instance();

  void Start();
  void Stop();
  /// Waits for the thread after Stop; false when it is still busy after that time.
  bool Join(std::chrono::milliseconds limit);

  /// A copy of the followed session, empty while there never was one. May block for
  /// seconds while the session's environment is being looked up.
  Session GetActiveSession();
  /// The followed session's user without ever blocking; 0 while there never was one.
  uint32_t ActiveUid() const { return uid_; }

  /// Gives up the monitor's own X connection, so that a display can go away.
  void DisconnectX();
  /// Somebody waits for the user's display: looks for it some time longer.
  void SearchDisplay() { display_wanted_ = true; }

  /// Seconds without input, measured about once a minute.
  uint64_t GetIdleTime() const { return idle_time_; }
  /// Idle time above which the back end is told; below 300 s it never is.
  void SetReportIdle(uint64_t seconds) { report_idle_ = seconds; }
  /// Connected to the back-end machine's access_token_changed_.
  void OnAccessToken(const std::string& token);
  /// How to reach the back end; set before Start. Without it nothing is reported.
  void SetIdleReporter(IdleReporter reporter) { idle_reporter_ = std::move(reporter); }

 private:
  ActiveSessionMonitor();
  ~ActiveSessionMonitor() override = default;

  void Run();
  void FollowActiveUser();
  void PostIdleCheck();

  // The callers of these hold mutex_.
  bool SetupSessionEnv();
  void SearchEnvFromCgroups();
  /// No display is tried after the deadline.
  bool SearchEnvFromProcesses(const std::string& path,
                              std::chrono::steady_clock::time_point deadline);
  /// Connects, and keeps the display for the session and this process.
  bool TryDisplay(const std::string& display, std::string xauthority);
  void AllowLocalRootConnectXServer(const std::string& display, const std::string& xauthority);

  void CheckIdle();
  uint64_t GetMutterIdleTime(const Session& session);
  void ReportIdleState(bool idle);

  std::mutex mutex_;  // guards session_; held through a whole look-up of its environment
  Session session_;
  std::atomic<uint32_t> uid_ = 0;
  XProbe xcb_;
  /// Of the messages about a search: a user's display is looked for every second until it is
  /// there, and only the first time tells something new. With mutex_.
  spdlog::level::level_enum search_level_ = spdlog::level::info;
  std::chrono::steady_clock::time_point search_begin_;  // monitor thread only
  std::atomic<bool> display_wanted_ = false;
  unsigned ended_calls_ = 0;  // of GivenUpCall, when last asked; monitor thread only

  std::mutex idle_mutex_;  // one idle check at a time; guards idle_reported_
  bool idle_reported_ = false;
  std::atomic<uint64_t> report_idle_ = 0;
  std::atomic<uint64_t> idle_time_ = 0;
  std::atomic<int> mutter_failures_ = 0;
  std::atomic<std::chrono::steady_clock::time_point> last_idle_check_{};
  IdleReporter idle_reporter_;

  std::mutex token_mutex_;  // guards access_token_; never held during a request
  std::string access_token_;

  std::mutex run_mutex_;  // guards stop_ and ended_
  std::condition_variable run_changed_;
  bool stop_ = false;
  bool ended_ = true;
  std::thread thread_;
};

}  // namespace Systemd
