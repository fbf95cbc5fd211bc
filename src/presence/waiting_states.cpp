#include "presence/waiting_states.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <random>

#include "backend/backend_host.h"
#include "base/identity.h"
#include "base/paths.h"
#include "base/quit_flag.h"
#include "base/registry.h"
#include "base/version.h"
#include "dbus/service.h"
#include "pipe/pipe_table.h"
#include "presence/capabilities.h"

namespace {

using std::chrono::steady_clock;

constexpr char kKivTeamCode[] = "QuillmereKIV";
constexpr int kMaxBackOff = 3600;  // seconds
constexpr int kShortLogin = 60;

const char* Masked(const std::string& secret) { return secret.empty() ? "" : "******"; }

/// 30 s, doubled with each retry up to an hour, give or take 10 s so that the devices of an
/// office do not all come back at once.
int BackOffSeconds(uint32_t retries) {
  static thread_local std::mt19937_64 random{std::random_device{}()};
  int base = std::min(30 << std::min(retries, 7u), kMaxBackOff);
  return base + std::uniform_int_distribution(-10, 10)(random);
}

/// Waits until the configuration can be read. While another program keeps the file locked, all
/// keys read as missing, which at face value would cost the device its codes and its identity.
/// False when it still can't be.
bool AwaitConfig(QMSZorBEMach& mach, int tries = INT32_MAX) {
  while (GetServerUUID().empty()) {
    mach.CountStep();  // each look may take ten seconds
    if (--tries <= 0 || mach.Stopping()) return false;
    mach.Pause(1);
  }
  return true;
}

}  // namespace

bool QMSZorBEStateStart::Enter() {
  if (AwaitConfig(mach_, 5)) {  // else WAIT_LOGIN finds the back end
    uint32_t id;
    uint16_t port;
    std::string host;
    if (!ResolveBackendHost(id, host, port))
      LogWarning(LOG_QMF, "[{}] Failed to lookup region", kTag);
    env_.server_id_ = id;
    env_.server_host_ = host;
    env_.server_port_ = port;
  }

  Registry& registry = Registry::Instance();
  if (registry.ReadString("CloudVersion") != kProductVersion)
    registry.WriteString("CloudVersion", kProductVersion);
  env_.listen_port_ = static_cast<uint16_t>(registry.ReadInt("Port", 6783) + 1688);
  AdjustServiceCapabilities(IsKivEdition(), IsArmArch());
  mach_.PostEvent(READY);
  return true;
}

int QMSZorBEStateStart::OnEvent(int code) {
  if (code == READY) return QMSZorBEMach::WAIT_LOGIN;
  return Unhandled(spdlog::level::info, "QMSZorBEStateStart ignore event", code,
                   QMSZorBEMach::EXIT);
}

bool QMSZorBEStateBEWaitLogin::Leaving() const {
  return env_.pending_signal_ == PROSIG_SYS2BE_EXIT || mach_.Stopping();
}

void QMSZorBEStateBEWaitLogin::ReadCodes() {
  AwaitConfig(mach_);
  Registry& registry = Registry::Instance();
  env_.team_code_ = IsKivEdition() ? kKivTeamCode : registry.ReadString("CloudTeamCode");
  env_.rmm_code_ = registry.ReadString("rmm_code", "", "RMM");
}

void QMSZorBEStateBEWaitLogin::WaitForLoginSignal() {
  LogInfo(LOG_QMF,
          "[{}] Wait online signal, status:{} team_code:{} rmm_code:{} exit:{} auto_start:{}", kTag,
          env_.retry_delay_.load(), Masked(env_.team_code_), Masked(env_.rmm_code_),
          env_.user_offline_.load(), env_.auto_start_.load());
  DBus::Service::SetBackendConnected(false);
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return Leaving() || env_.login_requested_.exchange(false); });
  env_.retry_delay_ = 0;  // whoever asked wants it now
  env_.login_ended_ = false;
}

int QMSZorBEStateBEWaitLogin::Redirect(int to) {
  env_.offline_requested_ = false;
  env_.signed_on_ = false;
  const bool login_requested = env_.login_requested_.exchange(false) && !env_.user_offline_;
  // A failure can lead here without a logout, before the user or the service's end asks for it.
  if (!env_.listed_id_.empty() && (env_.user_offline_ || g_QuitRequested))
    return QMSZorBEMach::LOGOUT;
  if (Leaving()) {
    env_.pending_signal_ = PROSIG_NONE;
    return QMSZorBEMach::EXIT;
  }
  // What was meant for the login before must not end the next one.
  if (int former = env_.pending_signal_; former != PROSIG_SYS2BE_EXIT)
    env_.pending_signal_.compare_exchange_strong(former, PROSIG_NONE);
  ReadCodes();
  env_.req_password_ = Registry::Instance().ReadInt("ReqPassword", 16);
  env_.auto_start_ = Registry::Instance().ReadInt("AutoStart", 1) != 0;
  env_.code_login_ = !env_.team_code_.empty() || !env_.rmm_code_.empty();
  bool by_itself = env_.code_login_ && !env_.user_offline_ && env_.auto_start_;
  if (env_.retry_delay_ == 30 && !env_.user_offline_) by_itself = true;
  if (login_requested)
    env_.retry_delay_ = 0;
  else if (!by_itself)
    WaitForLoginSignal();
  if (Leaving()) {
    LogInfo(LOG_QMF, "[{}] skip online signal", kTag);
    return Redirect(to);
  }

  if (!ResolveServer()) {
    g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_ID_CHANGED, 0, "");
    g_PipeMgrs.Stop(PIPE_GUI);
    Registry::Instance().Clear();
    env_.exit_process_ = true;  // the next one begins with the other back end
    return QMSZorBEMach::EXIT;
  }

  const bool same_gateway = env_.share_code_gateway_.Get() == env_.Gateway();
  if (IsKivEdition() && !env_.share_code_.empty() && same_gateway) {
    LogDebug(LOG_QMF,
             "[{}] In AQMS, the previously received share code will be retained. Share code: {}",
             kTag, Masked(env_.share_code_));
  } else {
    env_.share_code_ = "";
  }
  Pace();
  if (env_.retry_delay_ == 30 && !BackOff()) return Redirect(to);  // it may have to log out
  if (env_.login_requested_) return Redirect(to);  // whoever asked may have changed the settings
  env_.offline_requested_ = false;  // by somebody who did not see that the device waits here
  if (env_.user_offline_) return QMSZorBEMach::START;

  if (IsKivEdition()) return QMSZorBEMach::LOGIN;
  ReadCodes();
  if (!env_.team_code_.empty()) return QMSZorBEMach::CQMS_LOGIN;
  if (!env_.rmm_code_.empty()) return QMSZorBEMach::LOGIN;
  // Nothing to log in with: the next pass waits for a new signal instead of coming back here.
  env_.retry_delay_ = 0;
  return QMSZorBEMach::START;
}

bool QMSZorBEStateBEWaitLogin::ResolveServer() {
  uint32_t id;
  uint16_t port;
  std::string host;
  if (!ResolveBackendHost(id, host, port))
    LogWarning(LOG_QMF, "[{}] Failed to lookup region", kTag);
  if (id != env_.server_id_) {
    // What follows wipes the device's settings, so look twice.
    AwaitConfig(mach_);
    ResolveBackendHost(id, host, port);
  }
  env_.server_host_ = host;
  env_.server_port_ = port;
  // Only a login ties the settings to its back end: before, and after a new enrolment, they are
  // already meant for the other one.
  const auto& team = env_.login_team_;
  if (!team || mach_.EnrolledAnew(*team)) env_.server_id_ = id;
  if (id == env_.server_id_) {
    LogInfo(LOG_QMF, "[{}] URL: {}", kTag, host);
    return true;
  }
  LogError(LOG_QMF, "[{}] Server ID changed to {:x} from {:x}", kTag, id, env_.server_id_.load());
  return false;
}

void QMSZorBEStateBEWaitLogin::Pace() {
  if (!env_.login_ended_.exchange(false)) return;
  const auto now = steady_clock::now();
  if (env_.retry_count_ > 0 || (last_end_ && now - *last_end_ < kShortLogin * mach_.second_))
    env_.retry_delay_ = 30;
  last_end_ = now;
}

bool QMSZorBEStateBEWaitLogin::BackOff() {
  DBus::Service::SetBackendConnected(false);
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_RETRY_CONNECTING, 0, "");
  env_.internet_reachable_ = false;
  env_.retry_countdown_ =
      IsKivEdition() && IsCloudServerID245() ? 5 : BackOffSeconds(env_.retry_count_);
  LogInfo(LOG_QMF, "[{}] Auto retry connection in {} second(s)", kTag,
          env_.retry_countdown_.load());
  if (env_.retry_count_ >= 2 && env_.retry_count_ <= 4)
    mach_.StartTimer(QMSZorBEMach::TIMER_CONNECTIVITY_CHECK, 60);

  do {
    if (Leaving()) {
      LogInfo(LOG_QMF, "[{}] Auto retry skip", kTag);
      return false;
    }
    mach_.Pause(1);
  } while (--env_.retry_countdown_ > 0 && !env_.internet_reachable_ && !env_.user_offline_ &&
           !env_.login_requested_);
  ++env_.retry_count_;
  return true;
}

int QMSZorBEStateBEWaitLogin::OnEvent(int code) {
  return Unhandled(spdlog::level::info, "QMSZorBEStateBEWaitLogin ignore event", code,
                   QMSZorBEMach::EXIT);
}

void QMSZorBEStateBEWaitLogin::OnSignal(MachSignal* signal) {
  // Whoever asks for a login, by the desktop program or a new RMM code, wants the device online.
  if (signal->type == PROSIG_SYS2BE_LOGIN) {
    env_.user_offline_ = false;
    env_.login_requested_ = true;
    return DoCleanUp();  // wakes it
  }
  if (signal->type == PROSIG_SYS2BE_EXIT || mach_.Stopping()) {
    Accept(*signal);
  } else {
    LogIgnored(*signal);
  }
}

bool QMSZorBEStateWaitLogout::SignalPending() const {
  int signal = env_.pending_signal_;
  return (signal >= PROSIG_SYS2BE_LOGOUT && signal <= PROSIG_SYS2BE_FORCE_DISCONNECT_LOGOFF) ||
         signal == PROSIG_SYS2BE_DISCONNECT_NOTIFY;
}

int QMSZorBEStateWaitLogout::Redirect(int to) {
  const auto heartbeat = steady_clock::now() + env_.next_wait_.load() * mach_.second_;
  while (true) {
    if (mach_.Ending()) return QMSZorBEMach::EXIT;
    if (mach_.Stopping() || env_.offline_requested_ || env_.exit_process_)
      return QMSZorBEMach::LOGOUT;
    if (env_.login_expired_.exchange(false)) {
      LogInAgain();
      return QMSZorBEMach::START;  // WAIT_LOGIN can't be entered from here without its wait
    }
    // Even if there is always another errand.
    if (steady_clock::now() >= heartbeat) return QMSZorBEMach::SEND_HBEAT;
    if (const auto errand = mach_.TakeErrand()) {
      try {
        errand();
      } catch (const std::exception& e) {
        LogError(LOG_QMF, "[{}] {} caught exception: {}", kTag, name(), e.what());
      }
      continue;
    }

    bool event = WaitUntil(heartbeat);
    LogDebug(LOG_QMF, "[{}] StateWaitLogout has_event({}) sig({})", kTag, event,
             env_.pending_signal_.load());
    int next = event ? NextState() : QMSZorBEMach::SEND_HBEAT;
    if (next != to) return next;
  }
}

/// True for a signal or a request to leave, false when the heartbeat is due.
bool QMSZorBEStateWaitLogout::WaitUntil(steady_clock::time_point heartbeat) {
  std::unique_lock lock(mutex_);
  return changed_.wait_until(lock, heartbeat, [this] {
    return SignalPending() || !policy_updates_.empty() || env_.offline_requested_ ||
           env_.login_expired_ || mach_.HasErrand() || mach_.Stopping();
  });
}

int QMSZorBEStateWaitLogout::NextState() {
  int signal;
  {
    std::lock_guard lock(mutex_);
    signal = env_.pending_signal_;
    // It stays pending: WAIT_LOGIN ends the machine when it finds it.
    if (signal == PROSIG_SYS2BE_EXIT) return QMSZorBEMach::LOGOUT;
    env_.pending_signal_ = PROSIG_NONE;
  }
  if (env_.offline_requested_ || signal == PROSIG_SYS2BE_LOGOUT) return QMSZorBEMach::LOGOUT;

  switch (signal) {
    case PROSIG_SYS2BE_DISCONNECT:
      env_.retry_delay_ = 30;
      DBus::Service::SetBackendConnected(false);
      return QMSZorBEMach::START;
    case PROSIG_SYS2BE_INITHB_UPDATE:
      return QMSZorBEMach::PUT_SERVINFO;
    case PROSIG_SYS2BE_FORCE_RESTART:
      return QMSZorBEMach::REMOVE_STREAMER;
    case PROSIG_SYS2BE_FORCE_DISCONNECT_LOGOFF:
      DBus::Service::SetBackendConnected(false);
      g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_LOGOFF, 0, "");
      g_PipeMgrs.Stop(PIPE_GUI);
      return QMSZorBEMach::EXIT;
    case PROSIG_SYS2BE_DISCONNECT_NOTIFY:
      LogInfo(LOG_QMF, "[{}] Wait logout: received disconnect notify", kTag);
      return QMSZorBEMach::REMOVE_STREAMER;  // ends the sessions
    default:
      if (mach_.Stopping()) return QMSZorBEMach::LOGOUT;
      return TakePolicyUpdate() ? QMSZorBEMach::UPDATE_POLICY : QMSZorBEMach::WAIT_LOGOUT;
  }
}

bool QMSZorBEStateWaitLogout::TakePolicyUpdate() {
  std::lock_guard lock(mutex_);
  if (policy_updates_.empty()) return false;
  env_.policy_bitmap_ = policy_updates_.front();
  policy_updates_.pop_front();
  return true;
}

int QMSZorBEStateWaitLogout::OnEvent(int code) {
  return Unhandled(spdlog::level::info, "QMSZorBEStateWaitLogout ignore event", code,
                   QMSZorBEMach::WAIT_LOGIN);
}

void QMSZorBEStateWaitLogout::OnSignal(MachSignal* signal) {
  if (signal->type == PROSIG_SYS2BE_POLICY_UPDATE) {
    std::lock_guard lock(mutex_);
    if (std::ranges::find(policy_updates_, signal->value) == policy_updates_.end())
      policy_updates_.push_back(signal->value);
    return changed_.notify_one();
  }
  bool known = (signal->type >= PROSIG_SYS2BE_LOGOUT &&
                signal->type <= PROSIG_SYS2BE_FORCE_DISCONNECT_LOGOFF) ||
               signal->type == PROSIG_SYS2BE_DISCONNECT_NOTIFY;
  if (known || env_.offline_requested_ || mach_.Stopping()) {
    Accept(*signal);
  } else {
    LogIgnored(*signal);
  }
}

bool QMSZorBEStateExit::Enter() {
  LogInfo(LOG_QMF, "[{}] Exit", kTag);
  if (env_.exit_process_) EndProcess(SIGINT);
  return true;
}

int QMSZorBEStateExit::OnEvent(int code) {
  LogError(LOG_QMF, "[{}] QMSZorBEStateExit receive event {}", kTag, code);
  return -1;
}
