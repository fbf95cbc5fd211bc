#include "management/one_to_many.h"

#include <unistd.h>

#include <ctime>

#include "backend/backend_api.h"
#include "backend/mask_secrets.h"
#include "base/base_thread.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "management/credentials.h"
#include "management/run_program.h"
#include "management/script_order.h"
#include "management/status_update.h"
#include "presence/backend_call.h"

namespace {

constexpr char kTag[] = "OneToMany";
constexpr int kFileAction = 12;  // "action_kind"
constexpr int kProgramAction = 13;
constexpr int kReportStatisticsId = 68;
constexpr int kConfirmStatisticsId = 69;
constexpr int kLongestWait = 600;  // seconds
constexpr std::chrono::milliseconds kHeldPause{100};

Json DownloadResult(const std::string& action_id, const std::string& action_log_id,
                    const std::string& domain, const FilesResult& files) {
  Json outcomes = Json::array();
  for (const auto& [path, outcome] : files.outcomes)
    outcomes.push_back({{"dest_path", path}, {"result", outcome}});
  Json report = {{"dev_uuid", GetServerUUID()},
                 {"action_kind", kFileAction},
                 {"action_id", action_id},
                 {"result", files.result},
                 {"domain", Base64Encode(domain)},
                 {"user", Base64Encode(files.user)},
                 {"data", {{"download_result", outcomes}}}};
  if (!action_log_id.empty()) report["action_log_id"] = action_log_id;
  return report;
}

Json ExecutableResult(const std::string& action_id, const std::string& action_log_id,
                      const ScriptResult& script) {
  return {{"qzb_team_id", Registry::Instance().ReadUint64("CloudTeamID")},
          {"dev_uuid", GetServerUUID()},
          {"action_kind", kProgramAction},
          {"action_id", action_id},
          {"action_log_id", action_log_id},
          {"result", script.result},
          {"log_file", script.log_uploaded},
          {"data", nullptr}};
}

/// Both ids become part of file names.
bool IsId(const Json& id) {
  const std::string text = JsonToString(id);
  return !text.empty() && text.find_first_of(std::string_view("/\0", 2)) == text.npos;
}

}  // namespace

void OneToMany::HandleAction(const Json& commands) {
  if (geteuid() == 0) start_job_([this, commands] { CarryOut(commands); });
}
void OneToMany::HandleSchedule(const Json& policy) {
  if (geteuid() == 0) start_job_([this, policy] { Confirm(policy); });
}
void OneToMany::ReportUnfinished() {
  if (geteuid() == 0) start_job_([this] { SendUnfinished(); });
}

void OneToMany::CarryOut(const Json& commands) {
  const struct {
    const char* name;
    void (OneToMany::*carry_out)(const Json&);
  } orders[] = {{"check_credential", &OneToMany::ReportStatus},
                {"action_file_linux", &OneToMany::FileDispatch},
                {"action_executable_linux", &OneToMany::ScriptOrExecutable}};
  for (const auto& order : orders) {
    const Json& value = JsonMember(commands, order.name);
    if (!value.is_object()) continue;
    LogInfo(LOG_QMF, "[{}] {}: {}", kTag, order.name, MaskSecrets(value.dump()));
    (this->*order.carry_out)(value);
  }
}

void OneToMany::ReportStatus(const Json& order) {
  std::string user;
  bool complete = false;
  const int accepted = CheckAccount(order, user, complete);
  if (ThreadInterrupted()) return;  // the check was cut off and tells nothing
  const Json report =
      StatusUpdate("credential_check",
                   {{"check_session_id", JsonToString(JsonMember(order, "check_session_id"))},
                    {"result", accepted}});
  LogDebug(LOG_QMF, "[{}] ReportStatus(check_credential): {}", kTag, report.dump());
  SendStatusUpdate(kTag, report, access_token_());
}

void OneToMany::FileDispatch(const Json& order) {
  const std::string id = JsonToString(JsonMember(order, "action_id"));
  const std::string log_id = JsonToString(JsonMember(order, "action_log_id"));
  const std::string domain = Base64Decode(JsonToString(JsonMember(order, "domain")));
  auto report = [&](const FilesResult& files) { return DownloadResult(id, log_id, domain, files); };
  const auto work = Begin("FileDispatch", report({}), order);
  if (!work) return;
  const FilesResult files = RunFileOrder(
      order, second_, [&](const FilesResult& state) { journal_.Update(report(state)); });
  LogInfo(LOG_QMF,
          "[{}] FileDispatch(): Finished, action_id = {}, action_log_id = {}, action_result = {}",
          kTag, id, log_id, files.result);
  Finish(report(files));
}

void OneToMany::ScriptOrExecutable(const Json& order) {
  const std::string id = JsonToString(JsonMember(order, "action_id"));
  const std::string log_id = JsonToString(JsonMember(order, "action_log_id"));
  const auto work = Begin("ScriptOrExecutable", ExecutableResult(id, log_id, {}), order);
  if (!work) return;
  const ScriptResult script = RunScriptOrder(order, second_);
  LogInfo(LOG_QMF,
          "[{}] ScriptOrExecutable(): Finished, action_kind = {}, action_id = {}, "
          "action_log_id = {}, action_result = {}, log_file_uploaded = {}",
          kTag, kProgramAction, id, log_id, script.result, script.log_uploaded);
  Finish(ExecutableResult(id, log_id, script));
}

/// Empty when the order is not to be carried out. `report`: that it was not.
std::shared_lock<std::shared_mutex> OneToMany::Begin(const char* order_name, const Json& report,
                                                     const Json& order) {
  std::shared_lock work(at_work_, std::defer_lock);
  if (!IsId(JsonMember(report, "action_id")) || !IsId(JsonMember(report, "action_log_id"))) {
    LogError(LOG_QMF, "[{}] {}(): action_id or action_log_id is empty", kTag, order_name);
    ScheduleResult(report);
    return work;
  }
  if (journal_.Begin(report, order)) {
    // When the service is ending, the next one tells that nothing was done.
    while (!ThreadInterrupted() && !work.try_lock()) Pause(kHeldPause);
    return work;
  }
  LogInfo(LOG_QMF, "[{}] {}(): This order is known already, or cannot be noted", kTag, order_name);
  SendUnfinished();
  return work;
}

std::unique_lock<std::shared_mutex> OneToMany::HoldOrders() {
  std::unique_lock lock(at_work_, std::defer_lock);
  const auto end = std::chrono::steady_clock::now() + kLongestWait * second_;
  while (!lock.try_lock() && !ThreadInterrupted() && std::chrono::steady_clock::now() < end)
    Pause(kHeldPause);
  return lock;
}

void OneToMany::Finish(const Json& report) {
  // Of an order that was cut off only a success is sure: the program may have restarted the
  // computer. For the rest the journal has what is true.
  const bool cut_off = ThreadInterrupted();
  if (!cut_off || JsonToInt(JsonMember(report, "result")) == 1) journal_.Update(report);
  if (!cut_off) journal_.End(report, ScheduleResult(report));
}

void OneToMany::SendUnfinished() {
  for (const Json& report : journal_.TakeOpen()) {
    const std::string id = JsonToString(JsonMember(report, "action_id"));
    const std::string log_id = JsonToString(JsonMember(report, "action_log_id"));
    RemoveScriptFolders(id, log_id);
    for (const Json& file : JsonMember(JsonMember(report, "data"), "download_result"))
      RemovePartialFile(JsonToString(JsonMember(file, "dest_path")), id, log_id,
                        Base64Decode(JsonToString(JsonMember(report, "user"))));
    journal_.End(report, ScheduleResult(report));
  }
}

/// Sends the report of an order. False when it is to be sent again: without an answer, or after the
/// next login.
bool OneToMany::ScheduleResult(Json report) {
  report["schedule"] = FormatTime("%F %T %z", true, time(nullptr));
  LogDebug(LOG_QMF, "[{}] ScheduleResult(): {}", kTag, report.dump());
  BackendCall call;
  CBackendApi(access_token_()).ReportScheduleResult(call.http_status, call.answer, report);
  if (JsonToInt(report["action_kind"]) == kProgramAction) call.Report(kReportStatisticsId, 0);
  if (call.Result() != kBackendSuccess)
    LogError(LOG_QMF, "[{}] schedule_result failed, http_status_code = {}, api_result = {}", kTag,
             call.http_status, call.Result());
  return call.Answered() && call.Result() != kBackendLoginExpired;
}

void OneToMany::Confirm(const Json& policy) {
  const struct {
    const char* name;
    std::function<Json(const std::string&)> report;  // the first one of an action
  } schedules[] = {
      {"scheduled_file_linux", [](const auto& id) { return DownloadResult(id, "", "", {}); }},
      {"scheduled_executable_linux", [](const auto& id) { return ExecutableResult(id, "", {}); }}};
  for (const auto& schedule : schedules) {
    const Json& list = JsonMember(policy, schedule.name);
    if (!list.is_object()) continue;
    LogInfo(LOG_QMF, "[{}] {}: {}", kTag, schedule.name, MaskSecrets(list.dump()));
    ConfirmSchedule(JsonMember(list, "schedule"), schedule.report);
  }
}

void OneToMany::ConfirmSchedule(const Json& entries,
                                const std::function<Json(const std::string&)>& report) {
  if (!entries.is_array()) return;
  CBackendApi api(access_token_());
  for (const Json& entry : entries) {
    if (ThreadInterrupted()) return;
    const std::string id = JsonToString(JsonMember(entry, "action_id"));
    BackendCall call;
    api.ConfirmSchedule(call.http_status, call.answer, GetServerUUID(), id,
                        FormatTime("%F %T", true, time(nullptr)),
                        Registry::Instance().ReadUint64("CloudTeamID"));
    call.Report(kConfirmStatisticsId, call.Result());
    if (call.Result() == kBackendSuccess)
      ScheduleResult(report(id));
    else
      LogError(LOG_QMF, "[{}] confirm_schedule(action_id = {}) failed with {}, skip", kTag, id,
               call.Result());
  }
}
