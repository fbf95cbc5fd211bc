#include "management/status_update.h"

#include <ctime>

#include "backend/backend_api.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "presence/backend_call.h"

namespace {
constexpr int kStatisticsId = 66;
}

Json StatusUpdate(const char* status_code, const Json& data) {
  Registry& registry = Registry::Instance();
  return {{"qzb_team_id", registry.ReadInt("CloudTeamID")},
          {"dev_uuid", registry.ReadString("ServerUUID")},
          {"email", registry.ReadString("CloudTeamOwner")},
          {"status_update", Json::array({{{"status_code", status_code},
                                          {"timestamp", FormatTime("%F %T", false, time(nullptr))},
                                          {"data", data}}})}};
}

bool SendStatusUpdate(const char* tag, const Json& report, const std::string& access_token) {
  BackendCall call;
  CBackendApi(access_token).ReportStatus(call.http_status, call.answer, report);
  call.Report(kStatisticsId, 0);
  if (call.Result() == kBackendSuccess) return true;
  LogError(LOG_QMF, "[{}] Failed to report status for {}, http_status_code = {}, api_result = {}",
           tag, JsonToString(report["status_update"][0]["status_code"]), call.http_status,
           call.Result());
  return false;
}
