#pragma once

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/base_obj.h"
#include "base/boost_asio.h"
#include "base/finite_mach.h"
#include "base/json.h"
#include "base/quit_flag.h"
#include "base/timer.h"
#include "presence/backend_machine.h"
#include "presence/presence_links.h"
#include "presence/seam.h"

class QMSZorBEState;

/// Keeps the device logged in at the back end.
///
/// The usual road: START, WAIT_LOGIN, CQMS_LOGIN (with a team code), LOGIN, PUT_SERVINFO,
/// POLICY twice, SERVICE_TOKEN; then WAIT_LOGOUT and SEND_HBEAT take turns. The thread
/// "BEFSM" moves from state to state. A state that talks to the back end does so on a
/// worker thread, which ends with one code for OnEvent; two failures in a row lead back to
/// WAIT_LOGIN and its growing back-off.
///
/// The service sets the links, calls Transition(START), then Start. At the end it calls Shutdown
/// and waits for state EXIT, after which the links are not used any more.
class QMSZorBEMach : public FiniteMach, public BackendMachine {
 public:
  using enum BackendStates::Index;
  enum Timer {
    TIMER_T2_ACCESS_TOKEN = 49,
    TIMER_T2_REFRESH_TOKEN = 50,
    TIMER_CONNECTIVITY_CHECK = 52,
    TIMER_CLEAR_NOTIFICATION = 54,
  };

  QMSZorBEMach(int state_count, std::shared_ptr<BoostAsio> pool);
  /// Waits for the machine's threads and jobs.
  ~QMSZorBEMach() override;

  void SetLinks(PresenceLinks links) { links_ = std::move(links); }
  const PresenceLinks& links() const { return links_; }

  void Shutdown();
  void Offline() override;
  /// Follows NetworkManager's "State".
  void Disconnect(unsigned network_state);
  int BackendState() const override { return CurrentIndex(); }
  void Signal(BackendSignal signal, uint64_t value = 0) override;
  /// The back end called the access token expired: leads to a new login.
  void ReportLoginExpired();
  /// Has WAIT_LOGOUT act on a signal once the machine gets there.
  void KeepForWaitLogout(MachSignal& signal);
  /// True from the request to end the service, or this machine, on.
  bool Stopping() const { return g_QuitRequested || ending_; }
  /// True once the machine is being destroyed.
  bool Ending() const { return ending_; }

  int GetRelayInfo(RelayInfo& info, const std::string& client_uuid) override;

  // For the states
  void ConnectUserChangeHandler(bool connect);
  void ConnectNetworkStateHandler();
  void StartTimer(int id, uint64_t seconds);
  void CancelTimer(int id);
  /// Runs a job on the pool, unless the service ends.
  void PostJob(std::function<void()> job);
  void PostActionJob(Json commands);
  void PostScheduleJob(Json policy);
  /// Has WAIT_LOGOUT do something that may take longer than the watchdog allows the other states.
  /// Nothing else speaks for the device meanwhile.
  void DoAtRest(std::function<void()> errand);
  /// The oldest of these, null when none waits.
  std::function<void()> TakeErrand();
  bool HasErrand();
  void Pause(int seconds) const;
  /// The id by which the back end knows this login. An enrolment while it lasts may give the device
  /// another one, which counts from the next login on.
  std::string DeviceId() const;
  /// True when the settings are of another team than that of `team_code`: a newer enrolment.
  static bool EnrolledAnew(const std::string& team_code);
  /// Has the device log in anew when the settings name another back end than its login's by now.
  /// An errand for DoAtRest: the other back end may be slow, and heartbeats must not wait for it.
  void FollowSettings(bool login_works);
  /// One login request, which also stores the tokens it brings. `renewed`: the refresh token of
  /// the login that it renews; empty for a new one. Returns the back end's result, 0 without one.
  int VerifyUser(const std::string& renewed = "");

  /// Has the authorisation token after each change, empty after a logout.
  boost::signals2::signal<void(const std::string&)> access_token_changed_;
  /// Stores the token and tells the followers.
  void SetAccessToken(const std::string& token);

  std::atomic<bool> user_changed_ = false;  // since the back end was told who sits at the desktop

  /// The length of "one second" in every wait of the machine. Tests make it shorter.
  std::chrono::nanoseconds second_ = std::chrono::seconds(1);

 private:
  class QMSZorBEEventObject : public CBaseObj {
    void HandleEvent(const ObjEvent* event) override;
  };

  void OnTimer(int id);
  void CheckConnectivity();
  void RefreshToken();
  void VerifyLogin();
  void StartTokenTimer(int id, const Json& ttl);

  std::shared_ptr<BoostAsio> asio_;
  QMSZorBEEventObject event_object_;
  PresenceLinks links_;  // unchanged while the machine runs
  /// Jobs and timers reach the machine through this; it outlives both.
  std::shared_ptr<Seam<QMSZorBEMach>> self_ = std::make_shared<Seam<QMSZorBEMach>>();
  std::vector<QMSZorBEState*> states_;  // FiniteMach owns them
  std::atomic<bool> ending_ = false;

  std::mutex errands_mutex_;  // guards errands_
  std::deque<std::function<void()>> errands_;
  std::mutex relay_info_mutex_;  // one relay look-up at a time
  std::mutex connection_mutex_;  // guards the two connections
  boost::signals2::connection user_change_conn_;
  boost::signals2::connection network_state_conn_;
  std::mutex timers_mutex_;  // guards timers_, which is empty from Shutdown on
  std::map<int, ::Timer> timers_;
};
