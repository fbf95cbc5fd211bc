#pragma once

#include <string>
#include <vector>

#include "base/json_parse_ext.h"

/// The host names of one region.
struct RegionFqdn {
  std::string region_code;
  std::string region_name;
  std::string api;
  std::string api_websocket;
  std::string api_relay;
  std::string api_premium;
  std::string web;
  std::string web_kiv;
  std::string tracking_api;
  std::string tracking_cas;
};

/// The region table: the device's own region at the top level, the others in a list.
class CRegionInfo : public CJsonParseExt {
 public:
  /// `parent_key`: read the members of this object of the document instead of the top level.
  explicit CRegionInfo(const std::string& text, std::string parent_key = "")
      : CJsonParseExt(text), parent_key_(std::move(parent_key)) {}
  explicit CRegionInfo(const Json& root, std::string parent_key = "")
      : CJsonParseExt(root), parent_key_(std::move(parent_key)) {}

  std::string GetAppVersion() const;
  void SetAppVersion(const std::string& version);
  std::string GetServiceSource() const;
  std::string GetPublicIp(int& port) const;
  std::string GetContinentCode() const;
  std::string GetCountryCode() const;
  std::string GetRecommendedRegion() const;
  /// kind 1: free use of the full edition, 2: of the on-demand edition.
  bool HasCapability(int kind) const;
  int GetAssociatedRegions(std::vector<std::string>& regions) const;

  /// False for a value that is no region or has no API host.
  static bool FillRegionFqdn(const Json& value, RegionFqdn& record);
  bool GetCurrentRegion(RegionFqdn& record) const;
  /// All regions of that code, all regions for an empty one. Returns their number.
  int QueryRegions(std::vector<RegionFqdn>& regions, const std::string& region_code) const;

 private:
  std::string Text(const char* key) const { return GetText(parent_key_, key); }

  std::string parent_key_;
};

/// "region.json" beside the configuration file.
std::string GetRegionTablePath();
std::string LoadRegionTable(const std::string& path);
/// Removes the table, so that the next look-up gets a new one.
void ForgetRegionTable();
/// True when the table is of this program version and knows the region.
bool ParseRegionTable(const std::string& text, RegionFqdn& record, const std::string& region_code);
