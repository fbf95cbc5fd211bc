/*
 * Builds the states of the login machine and brings it what comes from other threads: signals,
 * timers, pool jobs, user switches and network changes. Callbacks hold self_ instead of the
 * machine and ask Use() for it, which gives null once the destructor has cleared it.
 * ReportLoginExpired and DoAtRest first store their news, then wake WAIT_LOGOUT through its
 * DoCleanUp.
 */
#include "presence/be_mach.h"

#include <algorithm>
#include <array>
#include <boost/asio/post.hpp>
#include <thread>

#include "backend/curl_command.h"
#include "base/identity.h"
#include "base/paths.h"
#include "base/registry.h"
#include "dbus/network_manager_client.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "pipe/pipe_table.h"
#include "presence/be_state.h"
#include "presence/heartbeat.h"
#include "presence/login.h"
#include "presence/policy.h"
#include "presence/server_info.h"
#include "presence/service_token.h"
#include "presence/waiting_states.h"

namespace {

constexpr unsigned kNetworkAsleep = 10;
// 100,000,000 s are 10^17 ns; a signed 64-bit count ends near 9.2 * 10^18.
constexpr uint64_t kLongestTimer = 100'000'000;  // seconds; nanoseconds must fit their type

// Signal uses its number as the index here, so the order must follow BackendSignal.
constexpr std::array kSignalNames = {
    "NONE",
    "SYS2BE_LOGIN",
    "SYS2BE_LOGOUT",
    "SYS2BE_DISCONNECT",
    "SYS2BE_EXIT",
    "SYS2BE_POLICY_UPDATE",
    "SYS2BE_INITHB_UPDATE",
    "SYS2BE_FORCE_RESTART",
    "SYS2BE_FORCE_DISCONNECT_LOGOFF",
    "BE2RELAY_CONNECT",
    "BE2RELAY_DISCONNECT",
    "BE2RELAY_EXIT",
    "RELAY2BE_DISCONNECTED",
    "RELAY2BE_EXITED",
};

}  // namespace

QMSZorBEEnvData::~QMSZorBEEnvData() { StopWakeOnLan(); }

void QMSZorBEEnvData::StopWakeOnLan() {
  // Empties the member first, so a later call, such as the destructor's, finds nothing to stop.
  auto thread = std::exchange(wol_thread_, nullptr);
  if (!thread) return;
  thread->Stop();
  thread->Join(2000);
  thread->Uninit();
}

void QMSZorBEMach::QMSZorBEEventObject::HandleEvent(const ObjEvent* event) {
  LogInfo(LOG_OBJ, "[Cloud] QMSZorBEEventObject receive event type {}", event->type);
}

QMSZorBEMach::QMSZorBEMach(int state_count, std::shared_ptr<BoostAsio> pool)
    : FiniteMach(state_count, "BEFSM"), asio_(std::move(pool)) {
  // Other methods look a state up by position, as in states_[WAIT_LOGOUT], so the calls of add
  // must follow the order of the indexes, from 0 and without gaps. The type_identity argument only
  // carries the state's type.
  auto add = [this]<class State>(std::type_identity<State>, int index, const char* name,
                                 int fallback) {
    auto state = std::make_unique<State>(name, *this, fallback);
    states_.push_back(state.get());
    RegisterState(index, std::move(state));
  };
  using std::type_identity;
  add(type_identity<QMSZorBEStateExit>(), EXIT, "EXIT", -1);
  add(type_identity<QMSZorBEStateStart>(), START, "START", EXIT);
  add(type_identity<QMSZorBEStateBEWaitLogin>(), WAIT_LOGIN, "WAIT_LOGIN", EXIT);
  add(type_identity<QMSZorBEStateBELogin>(), LOGIN, "LOGIN", LOGIN);
  add(type_identity<QMSZorBEStateBEPutServInfo>(), PUT_SERVINFO, "PUT_SERVINFO", PUT_SERVINFO);
  add(type_identity<QMSZorBEStateWaitLogout>(), WAIT_LOGOUT, "WAIT_LOGOUT", WAIT_LOGIN);
  add(type_identity<QMSZorBEStateBESendHBeat>(), SEND_HBEAT, "SEND_HBEAT", WAIT_LOGIN);
  add(type_identity<QMSZorBEStateLogout>(), LOGOUT, "LOGOUT", WAIT_LOGIN);
  add(type_identity<QMSZorBEStateBECqms>(), CQMS_LOGIN, "CQMS_LOGIN", WAIT_LOGIN);
  add(type_identity<QMSZorBEStateBEPolicy>(), POLICY, "POLICY", POLICY);
  add(type_identity<QMSZorBEStateBEServiceToken>(), SERVICE_TOKEN, "SERVICE_TOKEN", SERVICE_TOKEN);
  add(type_identity<QMSZorBEStateBERelayPolicyNotify>(), UPDATE_POLICY, "UPDATE_POLICY",
      UPDATE_POLICY);
  add(type_identity<QMSZorBEStateBERemoveStreamer>(), REMOVE_STREAMER, "REMOVE_STREAMER", EXIT);

  self_->Set(this);
  for (int id : {TIMER_T2_ACCESS_TOKEN, TIMER_T2_REFRESH_TOKEN, TIMER_CLEAR_NOTIFICATION,
                 TIMER_CONNECTIVITY_CHECK})
    timers_.try_emplace(id, *asio_);
}

QMSZorBEMach::~QMSZorBEMach() {
  // Must come before the clean-up: from here on PostJob takes no more work, and a woken state that
  // asks Stopping() gets true.
  ending_ = true;
  for (auto* state : states_) {
    if (auto* waiting = dynamic_cast<QMSZorBEWaitingState*>(state)) waiting->DoCleanUp();
  }
  Stop();
  for (auto* state : states_) state->DoCleanUp();
  {
    // disconnect() doesn't wait for a handler that is already running; such a one still goes
    // through self_, which is cleared last.
    std::lock_guard lock(connection_mutex_);
    user_change_conn_.disconnect();
    network_state_conn_.disconnect();
  }
  {
    std::lock_guard lock(timers_mutex_);
    timers_.clear();
  }
  self_->Set(nullptr);
}

void QMSZorBEMach::Shutdown() {
  DBus::Service::SetBackendConnected(false);
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_EXIT, 0, "");
  if (int state = CurrentIndex(); state == WAIT_LOGOUT || state == WAIT_LOGIN)
    Signal(PROSIG_SYS2BE_EXIT);
  std::lock_guard lock(timers_mutex_);
  // StartTimer ignores an id that isn't in the map, so no timer can be armed after this.
  timers_.clear();
}

void QMSZorBEMach::Offline() {
  LogInfo(LOG_QMF, "[{}] Received offline signal", kTag);
  links().sessions->DisconnectAll(DISCONNECT_SHUTDOWN);
  if (env_.user_offline_) {
    DBus::Service::SetBackendConnected(false);
    DBus::Service::SetTeamName("");
    DBus::Service::SetTeamOwner("");
    env_.share_code_ = "";
    env_.team_code_ = "";
    env_.team_owner_ = "";
    env_.team_name_ = "";
    env_.offline_requested_ = true;
    Signal(PROSIG_SYS2BE_LOGOUT);
    LogInfo(LOG_QMF, "[{}] Streamer offline", kTag);
  }
  env_.auto_start_ = Registry::Instance().ReadBool("AutoStart", true);
}

void QMSZorBEMach::Disconnect(unsigned network_state) {
  if (network_state != kNetworkAsleep) return;
  LogInfo(LOG_QMF, "[{}] Signal self PROSIG_SYS2BE_DISCONNECT", kTag);
  Signal(PROSIG_SYS2BE_DISCONNECT);
}

void QMSZorBEMach::Signal(BackendSignal signal, uint64_t value) {
  const char* name = signal < std::ssize(kSignalNames) ? kSignalNames[signal] : nullptr;
  MachSignal record(signal, name, value);
  DeliverSignal(&record);
}

void QMSZorBEMach::ReportLoginExpired() {
  // The flag comes before the wake-up; the other way round the state could look, find nothing and
  // wait again.
  env_.login_expired_ = true;
  states_[WAIT_LOGOUT]->DoCleanUp();  // wakes it, if it waits
}

void QMSZorBEMach::KeepForWaitLogout(MachSignal& signal) {
  states_[WAIT_LOGOUT]->OnSignal(&signal);
}

void QMSZorBEMach::ConnectUserChangeHandler(bool connect) {
  std::lock_guard lock(connection_mutex_);
  // Asking twice for the same thing changes nothing; a second connection would run the handler
  // twice for each switch.
  if (connect == user_change_conn_.connected()) return;
  if (!connect) {
    user_change_conn_.disconnect();
    return;
  }
  user_change_conn_ = Systemd::ActiveSessionMonitor::Instance().connect([self = self_](uid_t,
                                                                                       uid_t) {
    auto mach = self->Use();
    // Switches that come while the flag is set add no further errand: two in a row lead to one
    // Republish.
    if (!mach || mach->user_changed_.exchange(true)) return;
    // The errand waits in the machine's own queue, so a plain pointer will do.
    mach->DoAtRest([mach = mach.operator->()] { QMSZorBEStateBEPutServInfo::Republish(*mach); });
  });
}

void QMSZorBEMach::ConnectNetworkStateHandler() {
  std::lock_guard lock(connection_mutex_);
  if (network_state_conn_.connected()) return;
  network_state_conn_ =
      DBus::NetworkManagerClient::Instance().StateChanged().connect([self = self_](unsigned state) {
        if (auto mach = self->Use()) mach->Disconnect(state);
      });
}

void QMSZorBEMach::StartTimer(int id, uint64_t seconds) {
  std::lock_guard lock(timers_mutex_);
  auto timer = timers_.find(id);
  if (timer == timers_.end()) return;
  // second_ scales the wait: 60 with a second_ of 1 ms fires after 60 ms.
  timer->second.Arm(std::min(seconds, kLongestTimer) * second_, [id, self = self_] {
    if (auto mach = self->Use()) mach->OnTimer(id);
  });
}

void QMSZorBEMach::CancelTimer(int id) {
  std::lock_guard lock(timers_mutex_);
  if (auto timer = timers_.find(id); timer != timers_.end()) timer->second.Cancel();
}

void QMSZorBEMach::OnTimer(int id) {
  switch (id) {
    case TIMER_T2_ACCESS_TOKEN:
      RefreshToken();
      break;
    case TIMER_T2_REFRESH_TOKEN:
      VerifyLogin();
      break;
    case TIMER_CONNECTIVITY_CHECK:
      CheckConnectivity();
      break;
    case TIMER_CLEAR_NOTIFICATION:
      DBus::Service::SetNotification("");
      break;
  }
}

/// Lets a long back-off end as soon as the network is back.
void QMSZorBEMach::CheckConnectivity() {
  if (env_.internet_reachable_) return;
  bool reachable = CheckInternetConnectivity();
  env_.internet_reachable_ = reachable;
  // Looks again every 60 seconds while the retry count is 2 to 4; at 1 or 5 the timer isn't armed
  // again from here.
  if (!reachable && env_.retry_count_ >= 2 && env_.retry_count_ <= 4)
    StartTimer(TIMER_CONNECTIVITY_CHECK, 60);
}

void QMSZorBEMach::PostJob(std::function<void()> job) {
  // Checked on posting only; a queued job still runs if Use() gets the machine. Holding `mach`
  // during the job is what lets jobs capture `this`.
  if (Stopping()) return;
  boost::asio::post(asio_->context(), [self = self_, job = std::move(job)] {
    if (auto mach = self->Use()) job();
  });
}

void QMSZorBEMach::PostActionJob(Json commands) {
  PostJob([this, commands = std::move(commands)] {
    if (links_.orders) links_.orders->HandleAction(commands);
  });
}

void QMSZorBEMach::PostScheduleJob(Json policy) {
  PostJob([this, policy = std::move(policy)] {
    if (links_.orders) links_.orders->HandleSchedule(policy);
  });
}

void QMSZorBEMach::DoAtRest(std::function<void()> errand) {
  {
    std::lock_guard lock(errands_mutex_);
    errands_.push_back(std::move(errand));
  }
  states_[WAIT_LOGOUT]->DoCleanUp();  // wakes it, if it waits
}

// The errand is run by the caller, outside the lock, so it may itself call DoAtRest.
std::function<void()> QMSZorBEMach::TakeErrand() {
  std::lock_guard lock(errands_mutex_);
  if (errands_.empty()) return nullptr;
  auto errand = std::move(errands_.front());
  errands_.pop_front();
  return errand;
}

bool QMSZorBEMach::HasErrand() {
  std::lock_guard lock(errands_mutex_);
  return !errands_.empty();
}

// Sleeps to the end, even when Stopping() turns true meanwhile.
void QMSZorBEMach::Pause(int seconds) const { std::this_thread::sleep_for(seconds * second_); }

std::string QMSZorBEMach::DeviceId() const {
  // One copy serves both the test and the result, as another thread may change listed_id_ between
  // two reads.
  const std::string listed = env_.listed_id_;
  return listed.empty() ? GetServerUUID() : listed;
}

// With "B" in the settings, a login of team "A" gives true; in the KIV edition the answer is false
// whatever the settings say.
bool QMSZorBEMach::EnrolledAnew(const std::string& team_code) {
  return !IsKivEdition() && Registry::Instance().ReadString("CloudTeamCode") != team_code;
}
