#include "session/reenrolment.h"

#include <vector>

#include "backend/backend_api.h"
#include "backend/enrolment.h"
#include "backend/region_lookup.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/registry.h"
#include "presence/be_mach.h"

namespace {

constexpr char kTag[] = "Control";

/// The back end's result, 0 without an answer.
int UnlinkStreamer(const std::string& device, uint32_t* http_status) {
  Json answer;
  CBackendApi().UnlinkStreamer(*http_status, answer, device);
  return *http_status == 200 ? JsonToInt(JsonMember(answer, "result")) : 0;
}

}  // namespace

void UpdateRmmCode(ControllerLinks& links) {
  Registry& registry = Registry::Instance();
  const std::string device = GetServerUUID();  // before it is cleared with the rest
  // While the settings cannot be read, no code seems to be there, and all of its group would go.
  if (device.empty()) return LogError(LOG_QMF, "[{}] UpdateRmmCode(): no settings", kTag);
  const bool has_code = HasRmmCode(), deployed = IsTeamDeployment();
  const std::string region = registry.ReadString("CloudRegion", kMainRegion);
  LogInfo(LOG_QMF, "[{}] UpdateRmmCode(): rmm_code = {}, cqms_deployed = {}, cloud_region = {}",
          kTag, has_code ? "set" : "", deployed, region);

  const int state = links.BackendState();
  const bool waiting = state == QMSZorBEMach::WAIT_LOGIN;
  const bool online = state > QMSZorBEMach::WAIT_LOGIN;
  const bool moves = has_code && deployed && region != kMainRegion;

  if (!has_code) registry.RemoveGroup("RMM");
  if (moves && !registry.Clear())
    return LogError(LOG_QMF, "[{}] UpdateRmmCode(): the settings can't be written", kTag);
  if (has_code && waiting && !moves) {  // after a move the restarted service does it
    LogInfo(LOG_QMF, "[{}] UpdateRmmCode(): login", kTag);
    links.SignalBackend(PROSIG_SYS2BE_LOGIN);
  }
  if (moves) {
    uint32_t http_status = 0;
    const int result = UnlinkStreamer(device, &http_status);
    LogInfo(LOG_QMF, "[{}] UpdateRmmCode(): unlink streamer result: {}, http_status_code = {}",
            kTag, result, http_status);
  }
  if (online) {
    LogInfo(LOG_QMF, "[{}] UpdateRmmCode(): logout", kTag);
    links.RequestNewLogin();
    links.SignalBackend(PROSIG_SYS2BE_LOGOUT);
  }
  if (moves) {
    LogInfo(LOG_QMF, "[{}] UpdateRmmCode(): switch to region ({})", kTag, kMainRegion);
    registry.WriteString("CloudRegion", kMainRegion);
  }
  if (moves || (has_code ? !waiting && !online : !online)) {
    LogInfo(LOG_QMF, "[{}] UpdateRmmCode(): restart", kTag);
    links.RestartService();
  }
}

void Redeploy(ControllerLinks& links, const std::string& code, bool reset, int64_t team_id) {
  LogInfo(LOG_QMF, "[{}] Redeploy(), reset: {}, team id: {}", kTag, reset, team_id);
  if (code.empty()) return LogError(LOG_QMF, "[{}] Redeploy cmd skip by empty code", kTag);
  const int64_t own_team = links.TeamId();
  if (team_id != 0 && team_id != own_team) {
    return LogError(LOG_QMF, "[{}] Redeploy cmd skip by diff team id, {} vs {}", kTag, team_id,
                    own_team);
  }
  if (reset) {
    uint32_t http_status = 0;
    const int result = UnlinkStreamer(GetServerUUID(), &http_status);
    LogInfo(LOG_QMF, "[{}] Redeploy cmd with reset flag true, unlink result: {}, http code: {}",
            kTag, result, http_status);
  }
  std::vector<std::string> messages;
  const int result = VerifyDeployCode(code, false, messages, reset);
  LogInfo(LOG_QMF, "[{}] Verify deploy code result: {}", kTag, result);
  if (result != 0) return LogError(LOG_QMF, "[{}] Verify deploy code failed", kTag);
  LogInfo(LOG_QMF, "[{}] Redeploy(): restart", kTag);
  links.RestartService();
}
