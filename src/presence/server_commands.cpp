#include <charconv>
#include <sstream>

#include "backend/mask_secrets.h"
#include "backend/region_lookup.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "desktop/active_session_monitor.h"
#include "pipe/pipe_table.h"
#include "presence/backend_call.h"
#include "presence/policy.h"
#include "sessiontable/session_mgr.h"

namespace {

void LogCommand(const char* name) { LogInfo(LOG_QMF, "[{}] [COMMAND] {}", kTag, name); }
template <typename T>
void LogCommand(const char* name, const T& value) {
  LogInfo(LOG_QMF, "[{}] [COMMAND] {}: {}", kTag, name, value);
}

void UpdateInfraGen(const Json& value, PolicyFlags& flags) {
  uint32_t status = JsonToUInt(value);
  LogInfo(LOG_QMF, "[{}] [COMMAND] {}: {} (0x{:x})", kTag, "update_infra_gen", status, status);
  if (!IsValidInfraGenStatus(status)) return;
  Registry& registry = Registry::Instance();
  uint8_t generation =
      DetectInfraGen(static_cast<uint32_t>(registry.ReadInt("CloudServerID")),
                     static_cast<uint8_t>(status >> 16), static_cast<uint8_t>(status >> 24));
  status = (status & ~0xFFu) | generation;
  LogInfo(LOG_QMF, "[{}] Update infra_gen_status to {} (0x{:x})", kTag, status, status);
  registry.WriteInt("InfraGenStatus", static_cast<int>(status));
  flags.infra_gen_changed = true;
}

void DisconnectSessions(QMSZorBEMach& mach, const std::string& list) {
  if (list.empty()) return;
  LogCommand("disconn_sessions", list);
  std::vector<int64_t> ids;
  std::istringstream pieces(list);
  for (std::string piece; std::getline(pieces, piece, ',');) {
    std::istringstream number(piece);
    int64_t id = 0;
    if (number >> id && id != 0) ids.push_back(id);
  }
  mach.links().sessions->DisconnectSessions(ids, DISCONNECT_BY_BACKEND);
}

void Reboot(QMSZorBEMach& mach, uint32_t kind, PolicyFlags& flags) {
  if (kind == 0) return;
  LogCommand("reboot", kind);
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_LOGOFF, 0, "");
  g_PipeMgrs.Stop(PIPE_GUI);
  flags.reboot = true;
  if ((kind == 2 || kind == 3) &&
      (!IsKivEdition() || mach.links().sessions->IsRemoteControlEnabledForAll()))
    SystemFull("reboot", {"-f"});
}

void WakeUp(QMSZorBEMach& mach, const Json& targets) {
  if (!targets.is_array()) return;
  auto& sender = mach.env_.wol_thread_;
  if (sender && (!sender->running() || sender->stop_requested())) mach.env_.StopWakeOnLan();
  if (!sender) {
    if (const auto& make = mach.links().make_wake_on_lan) sender = make();
    if (!sender) return;
    sender->Init(0);
    sender->Start();
  }
  for (const Json& target : targets) {
    std::string ip = JsonToString(JsonMember(target, "ip_addr"));
    std::string mac = JsonToString(JsonMember(target, "mac_addr"));
    int port = JsonToInt(JsonMember(target, "port"));
    LogInfo(LOG_QMF, "[{}] [COMMAND] Wakeup ip_addr = {}, port = {}, mac_addr = {}", kTag, ip, port,
            mac);
    sender->AddRequest(ip, port, mac, "255.255.255.0");
  }
}

void Redeploy(QMSZorBEMach& mach, const Json& order) {
  if (mach.EnrolledAnew(mach.env_.team_code_)) {
    LogWarning(LOG_QMF, "[{}] [COMMAND] {} skip by a newer enrolment", kTag, "redeploy");
    return;
  }
  if (int sessions = SessionMgr::Instance().CountActiveSessions(); sessions != 0) {
    LogWarning(LOG_QMF, "[{}] [COMMAND] {} skip by some sessions are in use, session count: {}",
               kTag, "redeploy", sessions);
    return;
  }
  mach.links().sessions->Redeploy(JsonToString(JsonMember(order, "code")),
                                  JsonToBool(JsonMember(order, "reset")),
                                  JsonToInt64(JsonMember(order, "team_id")));
}

/// False when the device has to go: nothing else of the answer counts then.
bool RunCommands(QMSZorBEMach& mach, const Json& commands, PolicyFlags& flags) {
  auto given = [&](const char* name) { return !JsonMember(commands, name).is_null(); };
  auto on = [&](const char* name) { return JsonToBool(JsonMember(commands, name)); };

  if (given("auto_update")) {
    LogCommand("auto_update", on("auto_update"));
    if (on("auto_update"))
      mach.PostJob([&mach] {
        if (auto& updates = mach.links().updates) updates->CheckAndDownload(true, true, false);
      });
  }
  if (given("update_infra_gen")) UpdateInfraGen(JsonMember(commands, "update_infra_gen"), flags);
  if (given("force_logoff")) {
    LogCommand("force_logoff", on("force_logoff"));
    flags.force_logoff = on("force_logoff");
    if (flags.force_logoff) return false;
  }
  if (on("force_disconn")) {
    LogCommand("force_disconn");
    mach.links().sessions->DisconnectAll(DISCONNECT_BY_BACKEND);
  }
  DisconnectSessions(mach, JsonToString(JsonMember(commands, "disconn_sessions")));
  Reboot(mach, JsonToUInt(JsonMember(commands, "reboot")), flags);
  if (on("upload_log")) {
    LogCommand("upload_log");
    mach.links().sessions->UploadLogs();
  }
  WakeUp(mach, JsonMember(commands, "wake_up"));
  if (on("reset_relay")) {
    LogCommand("reset_relay");
    flags.reset_relay = true;
    mach.links().relay->Stop(true);
  }
  if (given("redeploy"))
    mach.DoAtRest([&mach, order = JsonMember(commands, "redeploy")] { Redeploy(mach, order); });
  return true;
}

void TakeSessionLimits(const Json& policy) {
  auto take = [&](const char* name, std::atomic<uint32_t>& limit) {
    const Json& setting = JsonMember(JsonMember(policy, name), "setting");
    if (setting.is_null()) return;
    limit = JsonToUInt(setting);
    LogDebug(LOG_QMF, "[{}] [POLICY] {} limit: {}", kTag, name, limit.load());
  };
  SessionMgr& table = SessionMgr::Instance();
  take("remote_session", table.remote_limit_);
  take("cmpt_session", table.component_limit_);
  take("chat_session", table.chat_limit_);
  take("file_session", table.file_limit_);
}

void TakePolicy(QMSZorBEMach& mach, const Json& policy) {
  Registry& registry = Registry::Instance();
  auto given = [&](const char* name) { return !JsonMember(policy, name).is_null(); };
  auto setting = [&](const char* name) -> const Json& {
    return JsonMember(JsonMember(policy, name), "setting");
  };

  if (given("sharing")) {
    uint16_t sharing = static_cast<uint16_t>(JsonToInt(setting("sharing")));
    mach.env_.team_share_ = sharing;
    registry.WriteInt("CloudTeamShare", sharing);
    LogInfo(LOG_QMF, "[{}] [POLICY] {}: {}", kTag, "sharing", sharing);
  }
  if (std::string name = JsonToString(setting("dev_name")); !name.empty()) {
    mach.env_.computer_name_ = name;
    registry.WriteString("CloudComputerName", name);
    g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_COMPUTER_NAME, 0, name);
    LogInfo(LOG_QMF, "[{}] [POLICY] {}: {}", kTag, "dev_name", name);
  }
  TakeSessionLimits(policy);
  if (given("report_idle")) {
    uint64_t seconds = JsonToUInt64(setting("report_idle"));
    registry.WriteUint64("ReportIdle", seconds);
    Systemd::ActiveSessionMonitor::Instance().SetReportIdle(seconds);
    LogDebug(LOG_QMF, "[{}] [POLICY] {}: {}", kTag, "report_idle", seconds);
  }
  if (given("custom_http_header")) {
    std::string headers = JsonMember(policy, "custom_http_header").dump();
    registry.WriteString("CustomHttpHeader", headers);
    LogDebug(LOG_QMF, "[{}] [POLICY] {}: {}", kTag, "custom_http_header", MaskSecrets(headers));
  }
}

}  // namespace

bool ApplyServerCommands(QMSZorBEMach& mach, const Json& answer, PolicyFlags& flags) {
  if (!answer.is_object()) return false;
  if (ShouldLog(LOG_QMF, spdlog::level::debug))
    LogDebug(LOG_QMF, "[{}] Parse policy response: {}", kTag, MaskSecrets(answer.dump()));
  if (JsonToInt(JsonMember(answer, "result")) != kBackendSuccess) return false;
  if (!flags.apply_commands) return true;

  mach.CountStep();
  flags.commands_applied = true;
  const Json& commands = JsonMember(answer, "commands");
  mach.PostActionJob(commands);
  if (!RunCommands(mach, commands, flags)) return true;
  const Json& policy = JsonMember(JsonMember(answer, "data"), "policy");
  if (policy.is_null()) return true;
  TakePolicy(mach, policy);
  mach.PostScheduleJob(policy);
  return true;
}
