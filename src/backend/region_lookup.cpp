#include "backend/region_lookup.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "backend/backend_host.h"
#include "backend/curl_command.h"
#include "backend/mask_secrets.h"
#include "backend/results.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "base/version.h"

namespace {

constexpr char kTag[] = "LookupRegion";
constexpr uint16_t kLookupPort = 443;
constexpr size_t kDeployCodeLength = 12;  // what follows is the region
// Two echoes, a download and the request that waits for them stay below the minute after which
// the watchdog ends a back-end machine that does not move.
constexpr char kEchoLimit[] = "--max-time 10";
constexpr char kDownloadLimit[] = "--max-time 12";

struct InfraGen {
  explicit InfraGen(uint32_t status)
      : newest(status >> 24), oldest(status >> 16), enforced(status >> 8), current(status) {}
  uint32_t Status() const {
    return uint32_t{newest} << 24 | uint32_t{oldest} << 16 | uint32_t{enforced} << 8 | current;
  }
  bool Allows(uint8_t generation) const { return oldest <= generation && generation <= newest; }

  uint8_t newest, oldest, enforced, current;
};

std::vector<std::string> LookupHeaders() {
  return {"User-Agent: " + GetUserAgent(),
          "Date: " + FormatTime("%a, %d %b %Y %T %Z", false, time(nullptr)),
          "X-QL-DevUUID: " + GetServerUUID()};
}

void StoreInfraGen(const InfraGen& infra) {
  const uint32_t status = infra.Status();
  LogDebug(LOG_OBJ, "[{}] Update infra_gen_status to {} (0x{:x})", kTag, status, status);
  Registry::Instance().WriteInt("InfraGenStatus", static_cast<int>(status));
}

/// Moved into place whole: other threads look their region up at the same time.
void StoreRegionTable(const std::string& text) {
  const std::string path = GetRegionTablePath();
  std::string temporary = path + ".XXXXXX";
  UniqueFd file(mkostemp(temporary.data(), O_CLOEXEC));
  if (!file) return;
  if (write(file.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size()) ||
      fchmod(file.get(), 0664) != 0 || rename(temporary.c_str(), path.c_str()) != 0)
    unlink(temporary.c_str());
}

std::string OwnRegion() {
  Registry& registry = Registry::Instance();
  std::string region = registry.ReadString("CloudRegion");
  if (region.empty()) region = registry.ReadOrStoreString("CloudRegion", kMainRegion);
  // Still unknown: the file is locked or damaged. Another region would not know the device.
  if (region.empty())
    LogError(LOG_OBJ, "[{}] Failed to write {} to {}", kTag, "CloudRegion", kMainRegion);
  return region;
}

/// Finds the generation to use. Returns a host name that resolves nowhere when none may be
/// used, else an empty text.
std::string ChooseGeneration(uint32_t server_id, InfraGen& infra, bool save,
                             const ProxyInfo& proxy) {
  std::string marker;
  const bool in_range = infra.Allows(infra.current);
  if (!in_range) {
    infra.current = DetectInfraGen(server_id, infra.oldest, infra.newest, proxy);
    LogInfo(LOG_OBJ, "[{}] Infra_gen probed = {}", kTag, infra.current);
    if (!infra.Allows(infra.current)) {
      LogError(LOG_OBJ, "[{}] Failed to probe infra_gen value", kTag);
      marker = "infra.gen.probe.failed";
    }
  }
  const bool fake = server_id == 241 && infra.current != infra.newest;
  if (fake) {
    LogDebug(LOG_OBJ, "[{}] Fake BE-QA current = {}", kTag, infra.newest);
    infra.current = infra.newest;
  }
  if (save && (!in_range || fake)) StoreInfraGen(infra);

  if (infra.Allows(infra.enforced) && infra.current < infra.enforced) {
    LogError(LOG_OBJ, "[{}] Failed to connect servers with enforced infra_gen = {}!", kTag,
             infra.enforced);
    marker = "lower.than.infra.gen.enforced" + std::to_string(infra.enforced);
  }
  return marker;
}

/// The region table out of the look-up service's answer, stamped with this program's version.
std::string TakeRegionTable(const std::string& answer) {
  auto document = ParseJson(answer);
  if (!document) {
    LogError(LOG_OBJ, "[{}] Fail to load region JSON", kTag);
    return "";
  }
  if (JsonToUInt(JsonMember(*document, "result")) != kBackendSuccess) {
    LogError(LOG_OBJ, "[{}] Fail to fetch your region", kTag);
    const Json& messages = JsonMember(*document, "messages");
    if (messages.is_array() && !messages.empty())
      LogError(LOG_OBJ, "[{}] {}", kTag, JsonToString(messages.front()));
    return "";
  }
  Json table = JsonMember(*document, "data");
  if (!table.is_object()) {
    LogError(LOG_OBJ, "[{}] Fail to fetch your region data", kTag);
    return "";
  }
  table["app_version"] = kProductVersion;
  return table.dump(-1, ' ', false, Json::error_handler_t::replace);
}

}  // namespace

bool IsValidInfraGenStatus(uint32_t status) {
  const InfraGen infra(status);
  return status != 0 && (infra.enforced == 0 || infra.Allows(infra.enforced)) &&
         (infra.current == 0 || infra.Allows(infra.current));
}

bool InfraGenStatusChanged(uint32_t a, uint32_t b) { return (a ^ b) >> 8 != 0; }

bool InfraGenEcho(const std::string& host, uint16_t port, const ProxyInfo& proxy) {
  constexpr char tag[] = "InfraGenEcho";
  if (host.empty()) return false;
  const std::string token = UriEscape(GetServerUUID());
  CurlCommand curl;
  curl.proxy = proxy;
  curl.SetHeaders(LookupHeaders());
  curl.SetOptions({kEchoLimit});
  curl.SetUrl(fmt::format("https://{}:{}/api/v1/echo/{}", host, port, token));
  std::string error, response;
  uint32_t http_status = 0;
  const int status = curl.Run(error, http_status, response);
  LogInfo(LOG_OBJ, "[{}] {}, status = {}, error = {}, result = {}", tag, curl.GetMaskedCommand(),
          status, error, MaskSecrets(response));
  if (status != 0) {
    LogError(LOG_OBJ, "[{}] Failed with error: {}", tag, error);
    return false;
  }
  if (http_status != 200) {
    LogError(LOG_OBJ, "[{}] Failed with HTTP code {}", tag, http_status);
    return false;
  }
  auto answer = ParseJson(response);
  if (!answer) {
    LogError(LOG_OBJ, "[{}] Fail to json-parse {}", tag, MaskSecrets(response));
    return false;
  }
  if (int result = JsonToInt(JsonMember(*answer, "result")); result != kBackendSuccess) {
    LogError(LOG_OBJ, "[{}] Failed with result = {}", tag, result);
    return false;
  }
  const std::string echoed = JsonToString(JsonMember(JsonMember(*answer, "data"), "token"));
  LogInfo(LOG_OBJ, "[{}] token = {}, echoed token = {}", tag, token, echoed);
  if (echoed == token) return true;
  LogError(LOG_OBJ, "[{}] Failed with wrong token", tag);
  return false;
}

uint8_t DetectInfraGen(uint32_t server_id, uint8_t lower, uint8_t upper, const ProxyInfo& proxy) {
  for (int generation = upper; generation >= std::min(lower, upper); --generation) {
    const auto candidate = static_cast<uint8_t>(generation);
    if (InfraGenEcho(GetLookupHost(server_id, candidate), kLookupPort, proxy)) return candidate;
  }
  return 0;
}

std::string DownloadRegionTable(const std::string& host, uint16_t port, const ProxyInfo& proxy) {
  constexpr char tag[] = "DownloadRegionTable";
  CurlCommand curl;
  curl.proxy = proxy;
  curl.SetHeaders(LookupHeaders());
  curl.SetOptions({fmt::format("--data \"dev_uuid={}&version={}&build_mode=official\"",
                               UriEscape(GetServerUUID()), UriEscape(GetUserAgent())),
                   kDownloadLimit});
  curl.SetUrl(fmt::format("https://{}:{}/api/v1/regions", host, port));
  std::string error, response;
  uint32_t http_status = 0;
  if (curl.Run(error, http_status, response) != 0) {
    LogError(LOG_OBJ, "[{}] {}", tag, error);
    return "";
  }
  if (http_status == 200) return response;
  LogError(LOG_OBJ, "[{}] Fail to lookup region, HTTP response {}", tag, http_status);
  return "";
}

std::string RegionOfCode(const std::string& code) {
  if (code.size() == kDeployCodeLength) return kMainRegion;
  return code.size() > kDeployCodeLength + 1 ? code.substr(kDeployCodeLength) : "";
}

bool LookupRegion(uint32_t server_id, RegionFqdn& record, std::string* other,
                  const ProxyInfo& proxy) {
  record = {};
  if (server_id == kGatewayServerId) return true;

  const std::string region = other ? *other : OwnRegion();
  constexpr auto unknown = static_cast<int>(kDefaultInfraGenStatus);
  InfraGen infra(static_cast<uint32_t>(
      other ? unknown : Registry::Instance().ReadInt("InfraGenStatus", unknown)));
  if (std::string marker = ChooseGeneration(server_id, infra, !other, proxy); !marker.empty()) {
    record.api = marker;
    return true;
  }
  if (!other && ParseRegionTable(LoadRegionTable(GetRegionTablePath()), record, region))
    return true;

  const std::string host = GetLookupHost(server_id, infra.current);
  LogInfo(LOG_OBJ, "[{}] Download region table from server: {}, infra_gen = {}", kTag, host,
          infra.current);
  const std::string table = TakeRegionTable(DownloadRegionTable(host, kLookupPort, proxy));
  if (table.empty()) return false;
  if (!other) StoreRegionTable(table);
  if (ParseRegionTable(table, record, region)) return true;

  LogError(LOG_OBJ, "[{}] Fail to parse downloaded region data", kTag);
  if (other) *other = kMainRegion;
  return false;
}
