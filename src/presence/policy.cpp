#include "presence/policy.h"

#include "backend/backend_api.h"
#include "base/identity.h"
#include "base/registry.h"
#include "dbus/service.h"
#include "pipe/pipe_table.h"
#include "presence/backend_call.h"
#include "presence/capabilities.h"
#include "sessiontable/session_mgr.h"

PolicyFlags g_PolicyFlags;

namespace {

constexpr uint64_t kReportIdleBit = uint64_t{1} << 28;
constexpr uint64_t kCustomHeaderBit = uint64_t{1} << 31;

OrderedJson PolicyRequest(QMSZorBEMach& mach) {
  mach.env_.computer_name_ = GetComputerName();
  OrderedJson policy = {
      {"dev_name", PolicySetting(mach.env_.computer_name_, "2")},
      {"sharing", PolicySetting(std::to_string(mach.env_.team_share_), "1")},
  };
  BuildPolicyJson(policy, g_ServiceCapabilities[0]);
  return {
      {"dev_uuid", mach.DeviceId()},
      {"read_only", !g_PolicyFlags.apply_commands},
      {"sys_info", {{"os_version", GetOSName()}, {"time_zone", GetTimeZone()}}},
      {"policy", policy},
  };
}

}  // namespace

OrderedJson PolicySetting(const std::string& setting, const char* mode) {
  return {{"setting", setting}, {"mode", mode}};
}

void BuildPolicyJson(OrderedJson& policy, uint64_t capabilities) {
  const SessionMgr& table = SessionMgr::Instance();
  policy["remote_session"] = PolicySetting(std::to_string(table.remote_limit_), "0");
  policy["cmpt_session"] = PolicySetting(std::to_string(table.component_limit_), "0");
  policy["chat_session"] = PolicySetting(std::to_string(table.chat_limit_), "0");
  policy["file_session"] = PolicySetting(std::to_string(table.file_limit_), "0");
  Registry& registry = Registry::Instance();
  if (capabilities & kReportIdleBit)
    policy["report_idle"] = PolicySetting(registry.ReadString("ReportIdle"), "0");
  if (capabilities & kCustomHeaderBit) {
    auto headers = ParseJson(registry.ReadString("CustomHttpHeader"));
    policy["custom_http_header"] = headers ? headers->dump() : "{}";
  }
}

int QMSZorBEStateBEPolicy::GetPolicy() {
  OrderedJson request = PolicyRequest(mach_);
  g_PolicyFlags.ClearOrders();
  BackendCall call;
  int curl = CBackendApi(env_.access_token_).GetPolicy(call.http_status, call.answer, request);
  int result = call.AnsweredOk() ? call.Result() : 0;
  if (call.AnsweredOk()) LogInfo(LOG_QMF, "[{}] POLICY response: {}", kTag, result);
  call.Report(29, result);

  if (curl == kCurlTimeout) return FAILED;
  if (result != kBackendSuccess) return Failed("POLICY");
  if (!ApplyServerCommands(mach_, call.answer, g_PolicyFlags)) return FAILED;
  return g_PolicyFlags.commands_applied ? CARRIED_OUT : READ;
}

int QMSZorBEStateBEPolicy::OnEvent(int code) {
  switch (code) {
    case FAILED:
      return RetryLater();
    case RETRY:
      return QMSZorBEMach::POLICY;
    case READ:
      fail_count_ = 0;
      g_PolicyFlags.BeginPass(true);
      mach_.links().relay->Reconnect();
      return env_.signed_on_ ? QMSZorBEMach::WAIT_LOGOUT : QMSZorBEMach::SERVICE_TOKEN;
    case CARRIED_OUT:
      if (g_PolicyFlags.force_logoff) return QMSZorBEMach::REMOVE_STREAMER;
      g_PolicyFlags.BeginPass(false);
      return QMSZorBEMach::POLICY;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateBEPolicy ignore event", code,
                   QMSZorBEMach::POLICY);
}

int QMSZorBEStateBERelayPolicyNotify::GetPolicyCommand() {
  g_PolicyFlags.ClearOrders();
  uint64_t bitmap = env_.policy_bitmap_.exchange(0);
  LogDebug(LOG_QMF, "[{}] Update policy with command_bitmap = {:#x}", kTag, bitmap);

  BackendCall call;
  CBackendApi api(env_.access_token_);
  if (bitmap == 0) {
    api.GetPolicy(call.http_status, call.answer, PolicyRequest(mach_));
  } else {
    api.GetPolicyCommand(call.http_status, call.answer, bitmap);
  }
  int result = call.AnsweredOk() ? call.Result() : 0;
  if (call.AnsweredOk())
    LogInfo(LOG_QMF, "[{}] {} response: {}", kTag, bitmap ? "POLICY_CMD" : "POLICY", result);
  call.Report(bitmap ? 29 : 77, result);

  if (result != kBackendSuccess) {
    LogError(LOG_QMF, "[{}] RELAY POLICY failed", kTag);
    return result == kBackendLoginExpired ? LOGIN_EXPIRED : FAILED;
  }
  if (!ApplyServerCommands(mach_, call.answer, g_PolicyFlags)) return FAILED;
  if (g_PolicyFlags.force_logoff) return FORCE_LOGOFF;
  if (g_PolicyFlags.reboot) env_.exit_process_ = true;
  if (g_PolicyFlags.infra_gen_changed) {  // on to the new servers
    env_.RequestNewLogin();
    env_.login_ended_ = true;
  }
  if (bitmap) return COMMANDS_DONE;
  return g_PolicyFlags.commands_applied ? CARRIED_OUT : READ;
}

int QMSZorBEStateBERelayPolicyNotify::OnEvent(int code) {
  switch (code) {
    case FAILED:
      DBus::Service::SetBackendConnected(false);
      g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_RETRY_CONNECTING, 0, "");
      return RetryLater();
    case LOGIN_EXPIRED:
      return LogInAgain();
    case READ:
      g_PolicyFlags.BeginPass(true);
      return QMSZorBEMach::WAIT_LOGOUT;
    case CARRIED_OUT:
      g_PolicyFlags.BeginPass(false);
      return QMSZorBEMach::UPDATE_POLICY;
    case FORCE_LOGOFF:
      return QMSZorBEMach::REMOVE_STREAMER;
    case COMMANDS_DONE:
      return QMSZorBEMach::WAIT_LOGOUT;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateBERelayPolicyNotify ignore event", code,
                   QMSZorBEMach::WAIT_LOGOUT);
}
