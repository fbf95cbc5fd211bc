#include "presence/heartbeat.h"

#include <ctime>

#include "backend/backend_api.h"
#include "base/identity.h"
#include "base/registry.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "presence/backend_call.h"
#include "sessiontable/session_mgr.h"

namespace {

constexpr int kShortestInterval = 60;  // seconds
constexpr int kLongestInterval = 86400;
constexpr int kUsualInterval = 7200;

/// "2030-01-31 18:00:00", UTC. False when the text is no such time.
bool ParseUtc(const std::string& text, time_t& result) {
  tm parts = {};
  const char* end = strptime(text.c_str(), "%Y-%m-%d %H:%M:%S", &parts);
  if (!end || *end) return false;
  result = timegm(&parts);
  return true;
}

}  // namespace

int QMSZorBEStateBESendHBeat::SendHeartbeat() {
  auto online = std::chrono::steady_clock::now() - env_.online_since_.load();
  int64_t uptime = std::max<int64_t>(1, online / std::chrono::seconds(1));
  uint64_t idle = Systemd::ActiveSessionMonitor::Instance().GetIdleTime();
  env_.hbeat_interval_ = env_.next_wait_.load();

  BackendCall call;
  int curl = CBackendApi(env_.access_token_)
                 .SendHeartbeat(call.http_status, call.answer, mach_.DeviceId(),
                                static_cast<uint64_t>(uptime), env_.sub_uuid_, idle, 0);
  const bool reached = call.http_status != 0;
  mach_.DoAtRest([&mach = mach_, reached] { mach.FollowSettings(reached); });
  int result = call.Result();
  if (call.Answered())
    LogInfo(LOG_QMF, "[{}] HBEAT uptime = {}, idle_time = {}, response: {}", kTag, uptime, idle,
            result);
  call.Report(3, result);

  int code = RETRY;
  if (result == kBackendSuccess) {
    ShowNotification(call.Data("notifications"));
    TakeInterval(JsonMember(call.Data("intervals"), "default_interval"));
    code = TAKEN;
    if (JsonToBool(call.Command("update_policy"))) {
      LogInfo(LOG_QMF, "[{}] Command POLICY UPDATE", kTag);
      code = POLICY_CHANGED;
    }
    if (JsonToBool(call.Command("auto_update"))) UpdateWhenIdle();
    if (JsonToBool(call.Command("change_uuid"))) {
      LogInfo(LOG_QMF, "[{}] COMMAND {}, server UUID = {}", kTag, "change_uuid", mach_.DeviceId());
      if (const std::string id = CreateServerUUID(); !id.empty()) {  // else the old one serves on
        LogInfo(LOG_QMF, "[{}] New server UUID = {}", kTag, id);
        env_.share_code_ = "";  // it was for the old one
        env_.RequestNewLogin();
        env_.login_ended_ = true;
        code = NEW_LOGIN;
      }
    }
  } else if (result == kBackendLoginExpired) {
    code = LOGIN_EXPIRED;
  } else if (curl == kCurlTimeout) {
    code = FAILED;
  }
  if (JsonToBool(call.Command("rm_rmm"))) {
    ForgetRmm();
    code = NEW_LOGIN;
  }
  return code;
}

void QMSZorBEStateBESendHBeat::ShowNotification(const Json& notifications) {
  if (!notifications.is_array()) return;
  for (const Json& notification : notifications) {
    std::string text = JsonToString(JsonMember(notification, "text"));
    if (text.empty()) continue;
    std::string until = JsonToString(JsonMember(notification, "until"));
    LogTrace(LOG_QMF, "[{}] ({}:{}) Notification text = {}, until = {}", kTag, "heartbeat.cpp",
             __LINE__, text, until);
    time_t end = 0;
    time_t now = time(nullptr);
    if (!until.empty() && (!ParseUtc(until, end) || now > end)) {
      LogDebug(LOG_QMF, "[{}] Notification is outdated!", kTag);
      continue;
    }
    // Before the timer, which may expire at once.
    DBus::Service::SetNotification(text);
    if (!until.empty()) {
      time_t ttl = end - now;
      mach_.StartTimer(QMSZorBEMach::TIMER_CLEAR_NOTIFICATION, static_cast<uint64_t>(ttl));
      LogTrace(LOG_QMF,
               "[{}] ({}:{}) TIMER_CLEAR_NOTIFICATION TTL = {} hours, {} minutes, {} seconds", kTag,
               "heartbeat.cpp", __LINE__, ttl / 3600, ttl / 60 % 60, ttl % 60);
    }
    return;
  }
}

void QMSZorBEStateBESendHBeat::TakeInterval(const Json& interval) {
  if (interval.is_null()) return;
  int seconds = JsonToInt(interval);
  if (seconds < kShortestInterval || seconds > kLongestInterval) {
    LogWarning(LOG_QMF, "[{}] HBEAT default_interval {} is out of ranage, use default value", kTag,
               seconds);
    seconds = kUsualInterval;
  }
  LogInfo(LOG_QMF, "[{}] HBEAT interval = {} secs", kTag, seconds);
  env_.default_interval_ = seconds;
  env_.next_wait_ = seconds;
  if (env_.hbeat_interval_ == 0) env_.hbeat_interval_ = seconds;
}

void QMSZorBEStateBESendHBeat::UpdateWhenIdle() {
  if (SessionMgr::Instance().CountRemoteSessions() == 0 &&
      SessionMgr::Instance().CountFileSessions() == 0 &&
      SessionMgr::Instance().CountChatSessions() == 0 && env_.command_session_client_.empty()) {
    mach_.PostJob([&mach = mach_] {
      if (auto& updates = mach.links().updates) updates->CheckAndDownload(true, true, true);
    });
  } else {
    LogInfo(LOG_QMF, "[{}] Skip auto update when user connected", kTag);
  }
}

int QMSZorBEStateBESendHBeat::OnEvent(int code) {
  LogDebug(LOG_QMF, "[{}] HBEAT receive event({})", kTag, code);
  switch (code) {
    case FAILED:
    case RETRY:
      LogError(LOG_QMF, "[{}] HBEAT failed({})", kTag, env_.hbeat_interval_.load());
      DBus::Service::SetBackendConnected(false);
      if (env_.hbeat_interval_ == 0) env_.hbeat_interval_ = env_.default_interval_.load();
      env_.next_wait_ = env_.hbeat_interval_.load();
      return QMSZorBEMach::WAIT_LOGOUT;
    case LOGIN_EXPIRED:
      return LogInAgain();
    case TAKEN:
    case NEW_LOGIN:
    case POLICY_CHANGED:
      // An answer that names no interval must not cause the next heartbeat at once.
      if (env_.next_wait_ == 0) env_.next_wait_ = env_.default_interval_.load();
      if (code != NEW_LOGIN) DBus::Service::SetBackendConnected(true);
      return code == POLICY_CHANGED ? QMSZorBEMach::UPDATE_POLICY : QMSZorBEMach::WAIT_LOGOUT;
  }
  return Unhandled(spdlog::level::warn, "QMSZorBEStateBESendHBeat ignore event", code,
                   QMSZorBEMach::WAIT_LOGIN);
}
