#include "presence/service_token.h"

#include <signal.h>
#include <unistd.h>

#include <thread>

#include "backend/backend_api.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/quit_flag.h"
#include "base/registry.h"
#include "base/text.h"
#include "dbus/service.h"
#include "pipe/pipe_table.h"
#include "presence/backend_call.h"

namespace {

constexpr int kNoServiceToken = 40409;  // the answer's messages say why
constexpr int kWindowPatience = 20;     // seconds

/// Shows the code while the edition's own window is not there. Closing it ends the service.
/// The window has no time limit, so nobody waits for this thread.
void ShowKIVShareCode(const std::string& code) {
  static std::atomic<bool> open = false;
  if (open.exchange(true)) return;
  std::thread([code] {
    if (System("command -v zenity >/dev/null") == 0) {
      SystemFull("zenity", {"--info", "--width=280", "--height=200", "--title=Quillmere KIV",
                            "--text=" + std::string(23, ' ') + code +
                                "\nShare this code with your technician"});
      EndProcess();
    }
    open = false;
  }).detach();
}

}  // namespace

int QMSZorBEStateBEServiceToken::GetServiceToken() {
  BackendCall call;
  int result = kBackendSuccess;
  std::string token = IsKivEdition() ? env_.share_code_.Get() : "";
  if (!token.empty()) {
    LogDebug(LOG_QMF, "[{}] Reuse the previously received share token: {}", kTag, "******");
  } else {
    CBackendApi(env_.access_token_)
        .CreateServiceToken(call.http_status, call.answer, IsKivEdition() ? 8 : 3, 1, 1,
                            mach_.DeviceId(), 1, "", "", "");
    result = call.Result();
    if (call.Answered()) LogInfo(LOG_QMF, "[{}] Service response: {}", kTag, result);
    call.Report(33, result);
    token = JsonToString(JsonMember(call.Data("service_token"), "token"));
    env_.share_code_gateway_ = env_.Gateway();
  }

  if (result == kBackendSuccess && !token.empty() && !mach_.Stopping()) {
    env_.share_code_ = token;
    LogInfo(LOG_QMF, "[{}] Created service token: {}", kTag, "******");
    env_.retry_count_ = 0;
    if (IsKivEdition()) PublishShareCode(token);
    return HAS_TOKEN;
  }

  const Json& messages = JsonMember(call.answer, "messages");
  if (result == kNoServiceToken && messages.is_array()) {
    LogError(LOG_QMF, "[{}] Failed to create service token, error messages: {}", kTag,
             messages.dump());
    if (IsKivEdition() && !messages.empty()) {
      bool told = g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN_ERROR, 0,
                                  JsonToString(messages[0]));
      LogInfo(LOG_QMF, "[{}] Notify GUI the error message to create share token: {}", kTag, told);
    }
  }
  if (fail_count_++ > 0 || mach_.Stopping()) {
    fail_count_ = 0;
    return FAILED;
  }
  LogError(LOG_QMF, "[{}] Failed to create service token, retry again", kTag);
  mach_.Pause(1);
  return RETRY;
}

void QMSZorBEStateBEServiceToken::PublishShareCode(const std::string& code) {
  // The edition's window starts with the service, and may be the slower one.
  for (int tries = 0; tries < 4 * kWindowPatience; ++tries) {
    if (mach_.Stopping() || g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN, 0, code))
      return;
    std::this_thread::sleep_for(mach_.second_ / 4);
  }
  ShowKIVShareCode(code);
}

int QMSZorBEStateBEServiceToken::OnEvent(int code) {
  switch (code) {
    case FAILED:
      DBus::Service::SetBackendConnected(false);
      return RetryLater();
    case RETRY:
      return QMSZorBEMach::SERVICE_TOKEN;
    case HAS_TOKEN:
      DBus::Service::SetBackendConnected(true);
      DBus::Service::SetTeamName(env_.team_name_);
      DBus::Service::SetTeamOwner(env_.team_owner_);
      env_.retry_delay_ = 0;
      env_.signed_on_ = true;
      fail_count_ = 0;
      return QMSZorBEMach::WAIT_LOGOUT;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateBEServiceToken ignore event", code,
                   QMSZorBEMach::SERVICE_TOKEN);
}

bool QMSZorBEStateBECqms::Enter() {
  env_.team_code_ = Registry::Instance().ReadString("CloudTeamCode");
  if (env_.team_code_.empty()) {
    LogError(LOG_QMF, "[{}] Team code is empty", kTag);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] Team code {}", kTag, "******");
  return QMSZorBEWorkerState::Enter();
}

int QMSZorBEStateBECqms::GetTeam() {
  BackendCall call;
  CBackendApi().GetTeam(call.http_status, call.answer, UriEscape(env_.team_code_));
  int result = call.AnsweredOk() ? call.Result() : 0;
  if (call.AnsweredOk()) LogInfo(LOG_QMF, "[{}] TEAM response: {}", kTag, result);
  call.Report(38, result);
  if (result != kBackendSuccess) return Failed("TEAM", ASK_AGAIN);

  const Json& team = call.Data("business_team");
  env_.team_name_ = JsonToString(JsonMember(team, "name"));
  env_.team_owner_ = JsonToString(JsonMember(team, "owner"));
  env_.team_id_ = JsonToUInt64(JsonMember(team, "id"));
  Registry& registry = Registry::Instance();
  registry.WriteString("CloudTeamName", env_.team_name_);
  registry.WriteString("CloudTeamOwner", env_.team_owner_);
  registry.WriteInt("CloudTeamID", static_cast<int>(env_.team_id_));
  return TEAM_FOUND;
}

int QMSZorBEStateBECqms::OnEvent(int code) {
  switch (code) {
    case FAILED:
      return RetryLater();
    case ASK_AGAIN:
      return QMSZorBEMach::CQMS_LOGIN;
    case TEAM_FOUND:
      fail_count_ = 0;
      return QMSZorBEMach::LOGIN;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateBECqms ignore event", code,
                   QMSZorBEMach::WAIT_LOGIN);
}

bool QMSZorBEStateBERemoveStreamer::Enter() {
  env_.login_ended_ = true;
  mach_.links().sessions->DisconnectAll(DISCONNECT_BY_BACKEND);
  return QMSZorBEWorkerState::Enter();
}

int QMSZorBEStateBERemoveStreamer::RemoveStreamer() {
  AwaitSessionsEnd();
  BackendCall call;
  std::string uuid = mach_.DeviceId();
  LogInfo(LOG_QMF, "[{}]  *** DELETE STREAMER *** UUID = {}", kTag, uuid);
  CBackendApi(env_.access_token_).UnlinkStreamer(call.http_status, call.answer, uuid);
  if (call.AnsweredOk()) {
    LogInfo(LOG_QMF, "[{}] RMQMS result: {}", kTag, call.Result());
  } else {
    LogInfo(LOG_QMF, "[{}] RMQMS failed", kTag);
  }
  return REMOVED;
}

int QMSZorBEStateBERemoveStreamer::OnEvent(int code) {
  switch (code) {
    case FAILED:
      return QMSZorBEMach::REMOVE_STREAMER;
    case REMOVED:
      g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_REMOVED, 0, "");
      for (SharedText* text : {&env_.share_code_, &env_.team_code_, &env_.team_owner_,
                               &env_.team_name_, &env_.access_token_, &env_.refresh_token_})
        *text = "";
      for (int timer :
           {QMSZorBEMach::TIMER_T2_ACCESS_TOKEN, QMSZorBEMach::TIMER_T2_REFRESH_TOKEN,
            QMSZorBEMach::TIMER_CONNECTIVITY_CHECK, QMSZorBEMach::TIMER_CLEAR_NOTIFICATION})
        mach_.CancelTimer(timer);
      if (!mach_.EnrolledAnew(env_.login_team_.value_or(""))) Registry::Instance().Clear();
      env_.login_team_.reset();
      DBus::Service::SetTeamName("");
      DBus::Service::SetTeamOwner("");
      env_.pending_signal_ = PROSIG_NONE;
      return QMSZorBEMach::LOGOUT;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateBERemoveStreamer ignore event", code,
                   QMSZorBEMach::EXIT);
}
