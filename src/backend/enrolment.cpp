#include "backend/enrolment.h"

#include <unistd.h>

#include <cstdio>
#include <utility>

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

enum Result { ENROLLED = 0, UNREACHABLE = 1, REFUSED = 2, INVALID = 3 };

int Fail(Result result, const std::string& text, bool print) {
  LogError(LOG_OBJ, "[{}] {}", kTag, text);
  if (print) fprintf(stderr, "%s\n", text.c_str());
  return result;
}

bool IsAlphanumeric(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

/// Where the device belongs. Sending a code moves it to the code's region, and a refused code
/// must not leave it there.
class Home {
 public:
  void Restore() const {
    for (const auto& [key, value] : before_) {
      if (value.empty())
        Registry::Instance().RemoveKey(key);
      else
        Registry::Instance().WriteString(key, value);
    }
    unlink(GetRegionTablePath().c_str());  // came with the code; the next look-up gets a new one
  }

 private:
  static std::pair<const char*, std::string> Read(const char* key) {
    return {key, Registry::Instance().ReadString(key)};
  }
  const std::pair<const char*, std::string> before_[2] = {Read("CloudRegion"),
                                                          Read("InfraGenStatus")};
};

std::string RegionOf(const std::string& code) {
  std::string region = "US";
  if (code.size() > kDeployCodeLength + 1) {
    const std::string candidate = code.substr(kDeployCodeLength);
    std::vector<RegionFqdn> regions;
    CRegionInfo table(LoadRegionTable(GetRegionTablePath()));
    if (table.IsParsed() && table.QueryRegions(regions, candidate) > 0)
      region = candidate;
    else
      LogWarning(LOG_OBJ, "[{}] Deploy code region: {} doesn't exist in local region table", kTag,
                 candidate);
  }
  LogInfo(LOG_OBJ, "[{}] region = {}", kTag, region);
  return region;
}

/// Takes over the generations that came with the answer. False when the device must not work
/// with the one that it can reach.
bool UpdateInfraGen(const Json& settings, bool print) {
  Registry& registry = Registry::Instance();
  auto status = static_cast<uint32_t>(
      registry.ReadInt("InfraGenStatus", static_cast<int>(kDefaultInfraGenStatus)));
  LogInfo(LOG_OBJ, "[{}] Current infra_gen_status = 0x{:x}", kTag, status);
  const uint32_t given = JsonToUInt(JsonMember(settings, "infra_gen_status"));
  LogInfo(LOG_OBJ, "[{}] Deployment infra_gen_status = 0x{:x}", kTag, given);
  if (IsValidInfraGenStatus(given) && InfraGenStatusChanged(status, given)) {
    const auto server_id = static_cast<uint32_t>(registry.ReadInt("CloudServerID"));
    status = (given & ~0xFFU) | DetectInfraGen(server_id, static_cast<uint8_t>(given >> 16),
                                               static_cast<uint8_t>(given >> 24));
    LogDebug(LOG_OBJ, "[{}] Update infra_gen_status to {} (0x{:x})", kTag, status, status);
    registry.WriteInt("InfraGenStatus", static_cast<int>(status));
  }
  const uint32_t newest = status >> 24, oldest = status >> 16 & 0xFF, enforced = status >> 8 & 0xFF;
  if (oldest > enforced || enforced > newest || (status & 0xFF) >= enforced) return true;
  Fail(UNREACHABLE, "Failed to connect servers, infra_gen enforced = " + std::to_string(enforced),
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
  return JsonToString(JsonMember(name, "prefix")) == "1" ? given + " - " + current : given;
}

void StoreSettings(const Json& data, const Json& settings, const std::string& code, bool print) {
  Registry& registry = Registry::Instance();
  auto setting = [&settings](const char* name) -> const Json& {
    return JsonMember(JsonMember(settings, name), "setting");
  };
  auto store = [&registry](const char* key, const Json& value) {
    std::string text = JsonToString(value);
    if (!text.empty()) registry.WriteString(key, text);
    return !text.empty();
  };

  const Json& member = JsonMember(settings, "team_member_id");
  store("CloudTeamTag", setting("tag_id"));
  store("CloudTeamOwner", JsonMember(member, "email"));
  store("CloudTeamMember", JsonMember(member, "setting"));
  if (!store("CloudTeamShare", setting("sharing"))) registry.RemoveKey("CloudTeamShare");
  store("AutoStart", setting("auto_launch"));
  store("HideTrayIcon", setting("hide_tray_icon"));
  const Json& audio = setting("audio");
  if (const int value = JsonToInt(audio); audio.is_null() || (value >= 0 && value <= 2)) {
    registry.WriteInt("NoAudioToClient", audio.is_null() || value != 0 ? 1 : 0);
    registry.WriteInt("MuteServerAudio", 0);
  }
  store("LockScreenOnConnect", setting("lock_screen_conn"));
  store("LockScreenOnDisconnect", setting("lock_screen"));
  store("BlankScreen", setting("blank_screen"));
  store("LockKBMS", setting("lock_km"));
  registry.WriteInt("ReqPassword", JsonToString(setting("osc_auth")) == "0" ? 16 : 24);
  registry.WriteInt("ReqPermission", RequestPermission(JsonMember(settings, "conn_perm")));
  registry.WriteString("CloudComputerName", ComputerName(JsonMember(settings, "dev_name")));
  if (JsonToString(setting("sw_gen_uuid")) == "1") CreateServerUUID();
  registry.WriteString("CloudTeamCode", JsonToString(JsonMember(data, "team_code")));
  registry.WriteString("CloudDCode", code);
  registry.WriteInt("UnlockUI", JsonToInt(setting("admin_only")));
  const int fips = JsonToInt(setting("fips"));
  registry.WriteInt("EnableFips", fips);
  if (fips != 0 && !print) LIB_CRYPTO::InitFIPS();
  if (const Json& header = JsonMember(settings, "custom_http_header"); !header.is_null())
    registry.WriteString("CustomHttpHeader",
                         header.dump(-1, ' ', false, Json::error_handler_t::replace));
  registry.WriteUint64("IdleSessionTimeout", JsonToUInt64(setting("idle_session_timeout")));
}

/// Sends the code. ENROLLED comes with the settings of the team. `messages` receives the back end's
/// own words.
int SendCode(const std::string& code, bool print, bool reset, std::vector<std::string>& messages,
             Json& answer) {
  uint32_t http_status = 0;
  CBackendApi().Deploy(http_status, answer, code, reset);
  if (http_status != 200)
    return Fail(UNREACHABLE, "Failed to deploy, http_status_code = " + std::to_string(http_status),
                print);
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
  if (RegionOf(code) != "US" && HasRmmCode()) {
    messages.push_back(
        "This streamer is registered to your RMM software and cannot accept an additional login. "
        "Please contact Quillmere support for details.");
    return Fail(INVALID, messages.back(), print);
  }

  const Home home;
  Json answer;
  if (const int result = SendCode(code, print, reset, messages, answer); result != ENROLLED) {
    home.Restore();
    return result;
  }

  // What another team or another region left behind.
  Registry::Instance().RemoveKeys({"InfraGenStatus", "CloudTeamID", "CloudTeamCode",
                                   "CloudTeamName", "CloudTeamOwner", "CloudTeamTag",
                                   "CloudTeamMember", "CloudTeamShare", "CloudRelayZone",
                                   "CloudRelayZoneTimeStamp", "CustomHttpHeader"});
  const Json& data = JsonMember(answer, "data");
  const Json& settings = JsonMember(data, "deployment_settings");
  if (!UpdateInfraGen(settings, print)) return UNREACHABLE;
  StoreSettings(data, settings, code, print);
  return ENROLLED;
}
