#include "backend/region_info.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/version.h"

namespace {

void FillHosts(const Json& value, RegionFqdn& record) {
  auto text = [&value](const char* key) { return CJsonParseExt::ToText(JsonMember(value, key)); };
  record.api = text("api");
  record.api_websocket = text("api_websocket");
  record.api_relay = text("api_relay");
  record.api_premium = text("api_premium");
  record.web = text("web");
  record.web_kiv = text("web_kiv");
  record.tracking_api = text("tracking_api");
  record.tracking_cas = text("tracking_cas");
}

}  // namespace

std::string CRegionInfo::GetAppVersion() const { return Text("app_version"); }

void CRegionInfo::SetAppVersion(const std::string& version) {
  if (IsParsed() && !version.empty()) SetValue("app_version", version);
}

std::string CRegionInfo::GetServiceSource() const { return Text("service_source"); }

std::string CRegionInfo::GetPublicIp(int& port) const {
  port = GetInt(parent_key_, "port", 0);
  return Text("public_ip");
}

std::string CRegionInfo::GetContinentCode() const { return Text("continent_code"); }
std::string CRegionInfo::GetCountryCode() const { return Text("country_code"); }

std::string CRegionInfo::GetRecommendedRegion() const {
  std::string region = Text("recommended_region");
  return region.empty() ? Text("region_code") : region;
}

bool CRegionInfo::HasCapability(int kind) const {
  Json capability;
  if (!GetValue(parent_key_, "capability", capability)) return false;
  if (kind == 1) return ToBool(JsonMember(capability, "mre_freemium"));
  if (kind == 2) return ToBool(JsonMember(capability, "kiv_freemium"));
  return false;
}

int CRegionInfo::GetAssociatedRegions(std::vector<std::string>& regions) const {
  regions.clear();
  Json list;
  if (GetValue(parent_key_, "associated_regions", list) && list.is_array())
    for (const Json& element : list)
      if (std::string region = ToText(element); !region.empty()) regions.push_back(region);
  return static_cast<int>(regions.size());
}

bool CRegionInfo::FillRegionFqdn(const Json& value, RegionFqdn& record) {
  record = {};
  if (JsonMember(value, "region_code").is_null()) return false;
  record.region_code = ToText(JsonMember(value, "region_code"));
  record.region_name = ToText(JsonMember(value, "region_name"));
  const Json& hosts = JsonMember(value, "api").is_null() ? JsonMember(value, "fqdn") : value;
  if (JsonMember(hosts, "api").is_null()) return false;
  FillHosts(hosts, record);
  return true;
}

bool CRegionInfo::GetCurrentRegion(RegionFqdn& record) const {
  if (FillRegionFqdn(CopyRoot(), record)) return true;
  Json region;
  GetValue(parent_key_, "fqdn", region);
  return FillRegionFqdn(region, record);
}

int CRegionInfo::QueryRegions(std::vector<RegionFqdn>& regions,
                              const std::string& region_code) const {
  regions.clear();
  Json list;
  for (const char* name : {"regions", "region_fqdns", "fqdns"})
    if (GetValue(parent_key_, name, list)) break;
  if (!list.is_array()) return 0;
  for (const Json& element : list) {
    RegionFqdn region;
    if (FillRegionFqdn(element, region) &&
        (region_code.empty() || region.region_code == region_code))
      regions.push_back(std::move(region));
  }
  return static_cast<int>(regions.size());
}

std::string GetRegionTablePath() {
  return std::filesystem::path(Registry::Instance().Path()).replace_filename("region.json");
}

std::string LoadRegionTable(const std::string& path) {
  std::ifstream file(path);
  if (!file) {
    LogError(LOG_OBJ, "[{}] Failed to open {}", "LoadRegionTable", path);
    return "";
  }
  std::string text;
  for (std::string line; std::getline(file, line);) text += line;
  return text;
}

void ForgetRegionTable() {
  const std::string path = GetRegionTablePath();
  // The settings' group may change the files of this folder, but not remove them.
  if (unlink(path.c_str()) != 0 && truncate(path.c_str(), 0) != 0 && errno != ENOENT)
    LogError(LOG_OBJ, "[{}] Cannot empty {}: {}", "ForgetRegionTable", path, ErrnoToString(errno));
}

bool ParseRegionTable(const std::string& text, RegionFqdn& record, const std::string& region_code) {
  constexpr char tag[] = "ParseRegionTable";
  if (region_code.empty() || text.empty()) return false;
  CRegionInfo table(text);
  if (!table.IsParsed()) return false;
  if (std::string version = table.GetAppVersion(); version != kProductVersion) {
    LogError(LOG_OBJ,
             "[{}] Region table app_version not match (expecting {} but got {}), update required",
             tag, kProductVersion, version);
    return false;
  }
  if (table.GetCurrentRegion(record) && record.region_code == region_code) return true;

  std::vector<RegionFqdn> regions;
  if (table.QueryRegions(regions, region_code) == 0) {
    LogError(LOG_OBJ, "[{}] Fail to query region {}", tag, region_code);
    return false;
  }
  const RegionFqdn& region = regions.front();
  record.region_code = region_code;
  record.api = region.api;
  record.api_relay = region.api_relay;
  record.api_premium = region.api_premium;
  record.tracking_api = region.tracking_api;
  record.tracking_cas = region.tracking_cas;
  return true;
}
