#include "backend/enrolment.h"

#include <cstdio>

#include "backend/backend_api.h"
#include "backend/mask_secrets.h"
#include "backend/region_lookup.h"
#include "backend/results.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "crypto/lib_crypto.h"

namespace {

constexpr char kTag[] = "VerifyDeployCode";

enum Result { ENROLLED = 0, FAILED = 1, REFUSED = 2, INVALID = 3 };

int Fail(Result result, const std::string& text, bool print) {
  LogError(LOG_OBJ, "[{}] {}", kTag, text);
  if (print) fprintf(stderr, "%s\n", text.c_str());
  return result;
}

bool IsAlphanumeric(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

std::string KnownRegionOf(const std::string& code) {
  std::string region = RegionOfCode(code);
  if (region.empty()) region = kMainRegion;
  std::vector<RegionFqdn> regions;
  if (region != kMainRegion &&
      CRegionInfo(LoadRegionTable(GetRegionTablePath())).QueryRegions(regions, region) == 0) {
    LogWarning(LOG_OBJ, "[{}] Deploy code region: {} doesn't exist in local region table", kTag,
               region);
    region = kMainRegion;
  }
  LogInfo(LOG_OBJ, "[{}] region = {}", kTag, region);
  return region;
}

/// Takes over the generations that came with the answer. False when the device must not work
/// with the one that it can reach.
bool UpdateInfraGen(const Json& settings, SettingChanges& changes, bool print) {
  uint32_t status = kDefaultInfraGenStatus;
  LogInfo(LOG_OBJ, "[{}] Current infra_gen_status = 0x{:x}", kTag, status);
  const uint32_t given = JsonToUInt(JsonMember(settings, "infra_gen_status"));
  LogInfo(LOG_OBJ, "[{}] Deployment infra_gen_status = 0x{:x}", kTag, given);
  if (IsValidInfraGenStatus(given) && InfraGenStatusChanged(status, given)) {
    const auto server_id = static_cast<uint32_t>(Registry::Instance().ReadInt("CloudServerID"));
    status = (given & ~0xFFU) | DetectInfraGen(server_id, static_cast<uint8_t>(given >> 16),
                                               static_cast<uint8_t>(given >> 24));
    LogDebug(LOG_OBJ, "[{}] Update infra_gen_status to {} (0x{:x})", kTag, status, status);
    changes["InfraGenStatus"] = std::to_string(static_cast<int>(status));
  }
  const uint32_t newest = status >> 24, oldest = status >> 16 & 0xFF, enforced = status >> 8 & 0xFF;
  if (oldest > enforced || enforced > newest || (status & 0xFF) >= enforced) return true;
  Fail(FAILED, "Failed to connect servers, infra_gen enforced = " + std::to_string(enforced),
       print);
  return false;
}

int RequestPermission(const Json& permission) {
  const int setting = JsonToInt(JsonMember(permission, "setting"));
  if (setting == 1) return JsonToInt(JsonMember(permission, "option")) == 2 ? 3 : 2;
  return setting == 2 ? 1 : 0;
}

std::string ComputerName(const Json& name) {
  const std::string current = GetComputerName();
  const std::string given = JsonToString(JsonMember(name, "setting"));
  if (given.empty()) return current;
  if (JsonToString(JsonMember(name, "prefix")) != "1") return given;
  const std::string prefix = given + " - ";
  return current.starts_with(prefix) ? current : prefix + current;  // it may be enrolled again
}

void TakeSettings(const Json& settings, SettingChanges& changes) {
  auto setting = [&settings](const char* name) -> const Json& {
    return JsonMember(JsonMember(settings, name), "setting");
  };
  auto take = [&changes](const char* key, const Json& value) {
    if (std::string text = JsonToString(value); !text.empty()) changes[key] = std::move(text);
  };

  const Json& member = JsonMember(settings, "team_member_id");
  take("CloudTeamTag", setting("tag_id"));
  take("CloudTeamOwner", JsonMember(member, "email"));
  take("CloudTeamMember", JsonMember(member, "setting"));
  take("CloudTeamShare", setting("sharing"));
  take("AutoStart", setting("auto_launch"));
  take("HideTrayIcon", setting("hide_tray_icon"));
  const Json& audio = setting("audio");
  if (const int value = JsonToInt(audio); audio.is_null() || (value >= 0 && value <= 2)) {
    changes["NoAudioToClient"] = audio.is_null() || value != 0 ? "1" : "0";
    changes["MuteServerAudio"] = "0";
  }
  take("LockScreenOnConnect", setting("lock_screen_conn"));
  take("LockScreenOnDisconnect", setting("lock_screen"));
  take("BlankScreen", setting("blank_screen"));
  take("LockKBMS", setting("lock_km"));
  changes["ReqPassword"] = JsonToString(setting("osc_auth")) == "0" ? "16" : "24";
  changes["ReqPermission"] = std::to_string(RequestPermission(JsonMember(settings, "conn_perm")));
  changes["CloudComputerName"] = ComputerName(JsonMember(settings, "dev_name"));
  if (JsonToString(setting("sw_gen_uuid")) == "1") changes["ServerUUID"] = RandomUuid();
  changes["UnlockUI"] = std::to_string(JsonToInt(setting("admin_only")));
  changes["EnableFips"] = std::to_string(JsonToInt(setting("fips")));
  if (const Json& header = JsonMember(settings, "custom_http_header"); !header.is_null())
    changes["CustomHttpHeader"] = header.dump(-1, ' ', false, Json::error_handler_t::replace);
  changes["IdleSessionTimeout"] = std::to_string(JsonToUInt64(setting("idle_session_timeout")));
}

/// Sends the code. ENROLLED comes with the settings of the team. `messages` receives the back end's
/// own words.
int SendCode(CBackendApi& api, const std::string& code, bool print, bool reset,
             std::vector<std::string>& messages, Json& answer) {
  uint32_t http_status = 0;
  api.Deploy(http_status, answer, code, reset);
  if (http_status != 200) {
    Fail(FAILED, "Failed to deploy, http_status_code = " + std::to_string(http_status), print);
    if (http_status == 0 && print)
      fputs("The servers can't be reached. Check the network and the proxy.\n", stderr);
    return FAILED;
  }
  if (!answer.is_discarded())
    LogInfo(LOG_OBJ, "[{}] Deployment response = \n{}", kTag, MaskSecrets(answer.dump()));
  if (const Json& texts = JsonMember(answer, "messages"); texts.is_array()) {
    for (const Json& element : texts) {
      const std::string text = JsonToString(element);
      if (text.empty()) continue;
      messages.push_back(text);
      LogDebug(LOG_OBJ, "[{}] {}", kTag, text);
      if (print) fprintf(stderr, "%s\n", text.c_str());
    }
  }
  if (const int result = JsonToInt(JsonMember(answer, "result")); result != kBackendSuccess)
    return Fail(REFUSED,
                "Failed to initialize with the deployment code, result = " + std::to_string(result),
                print);
  const Json& data = JsonMember(answer, "data");
  if (data.is_null()) return Fail(REFUSED, "Response has no data", print);
  if (JsonMember(data, "deployment_settings").is_null())
    return Fail(REFUSED, "Response has no deployment_settings", print);
  return ENROLLED;
}

}  // namespace

int VerifyDeployCode(std::string code, bool print, std::vector<std::string>& messages, bool reset) {
  messages.clear();
  if (code.empty()) return Fail(INVALID, "Deployment code is empty", print);
  std::string strange;
  for (char c : code)
    if (!IsAlphanumeric(c)) strange += std::string(" '") + c + "'";
  code = UpperCase(std::move(code));
  if (!strange.empty())
    return Fail(INVALID, "Deployment code contains non-alphanumeric characters:" + strange, print);
  if (KnownRegionOf(code) != kMainRegion && HasRmmCode()) {
    messages.push_back(
        "This streamer is registered to your RMM software and cannot accept an additional login. "
        "Please contact Quillmere support for details.");
    return Fail(INVALID, messages.back(), print);
  }

  CBackendApi api;
  Json answer;
  if (const int result = SendCode(api, code, print, reset, messages, answer); result != ENROLLED)
    return result;

  SettingChanges changes;
  // What another team or another region left behind.
  for (const char* key : {"InfraGenStatus", "CloudTeamID", "CloudTeamName", "CloudTeamOwner",
                          "CloudTeamTag", "CloudTeamMember", "CloudTeamShare", "CloudRelayZone",
                          "CloudRelayZoneTimeStamp", "CustomHttpHeader"})
    changes[key] = std::nullopt;
  const Json& data = JsonMember(answer, "data");
  const Json& settings = JsonMember(data, "deployment_settings");
  if (!UpdateInfraGen(settings, changes, print)) return FAILED;
  TakeSettings(settings, changes);
  changes["CloudTeamCode"] = JsonToString(JsonMember(data, "team_code"));
  changes["CloudDCode"] = code;
  if (!api.deploy_region().empty()) changes["CloudRegion"] = api.deploy_region();
  if (!Registry::Instance().Change(changes)) {
    messages.insert(messages.begin(), "Failed to store the deployment settings");
    return Fail(FAILED, messages.front(), print);
  }
  ForgetRegionTable();  // of the region before
  if (changes["EnableFips"] != "0" && !print) LIB_CRYPTO::InitFIPS();
  return ENROLLED;
}
