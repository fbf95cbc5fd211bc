#include "update/update_result.h"

#include "backend/reports.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/version.h"
#include "management/status_update.h"

namespace {

constexpr char kTag[] = "AutoUpdate";
constexpr char kNeedReport[] = "UpdateNeedReport";
constexpr char kTargetVersion[] = "UpdateTargetVersion";
constexpr char kReasonCode[] = "UpdateReasonCode";
constexpr char kTriggerBy[] = "UpdateTriggerBy";

}  // namespace

void UpdateResult::Save() const {
  LogDebug(LOG_QMF, "[{}] Save update result infomation into config file", kTag);
  Registry& registry = Registry::Instance();
  registry.WriteString(kTargetVersion, target_version);
  registry.WriteInt(kReasonCode, reason_code);
  registry.WriteInt(kTriggerBy, trigger_by);
  // Last: alone it would mean that a person installed something.
  registry.WriteBool(kNeedReport, true);
}

std::optional<UpdateResult> UpdateResult::Load() {
  Registry& registry = Registry::Instance();
  if (!registry.ReadBool(kNeedReport)) return std::nullopt;
  LogDebug(LOG_QMF, "[{}] REG_KEY_UPDATE_NEED_REPORT key is true", kTag);
  if (!registry.HasKey(kTargetVersion) || !registry.HasKey(kReasonCode) ||
      !registry.HasKey(kTriggerBy)) {
    LogDebug(LOG_QMF,
             "[{}] It implies that the current update report only has one reason, which is a "
             "manual installation",
             kTag);
    return UpdateResult{kProductVersion, UPDATE_NO_FAILURE, TRIGGER_PERSON};
  }
  UpdateResult result{registry.ReadString(kTargetVersion), registry.ReadInt(kReasonCode),
                      registry.ReadInt(kTriggerBy)};
  if (result.reason_code == UPDATE_NO_FAILURE && result.target_version != kProductVersion)
    result.reason_code = UPDATE_NOT_INSTALLED;
  return result;
}

void UpdateResult::Forget() {
  Registry::Instance().RemoveKeys({kNeedReport, kTargetVersion, kReasonCode, kTriggerBy});
}

void UpdateResult::Report(const std::string& access_token) const {
  LogInfo(LOG_QMF, "[{}] Report update result, target_version: {}, reason_code: {}, trigger_by: {}",
          kTag, target_version, reason_code, trigger_by);
  if (reason_code != UPDATE_NO_FAILURE) {
    const Json report = StatusUpdate("streamer_update_failure", {{"reason_code", reason_code}});
    LogDebug(LOG_QMF, "[{}] ReportStatus(streamer_update_failure): {}", kTag, report.dump());
    SendStatusUpdate(kTag, report, access_token);
  }
  if (GetTrackingCasHost().empty()) {
    LogError(LOG_QMF, "[{}] No tracking address: the update result is not tracked", kTag);
    return;
  }
  LogDebug(LOG_QMF, "[{}] Track the update result", kTag);
  constexpr int kInstalled = 1, kResult = 2;
  if (trigger_by == TRIGGER_DESKTOP_PROGRAM || trigger_by == TRIGGER_PERSON)
    ReportEvent(kInstalled, trigger_by, 0);
  ReportEvent(kResult, trigger_by, reason_code);
}
