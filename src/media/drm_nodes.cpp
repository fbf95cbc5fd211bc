#include "media/drm_nodes.h"

#include <charconv>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <vector>

#include "base/logger.h"

namespace {

namespace fs = std::filesystem;

constexpr char kNvidia[] = "0x10de", kIntel[] = "0x8086", kAmd[] = "0x1002";

std::string FirstLine(const fs::path& path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

std::optional<uint32_t> DeviceId(const fs::path& card) {
  const std::string text = FirstLine(card / "device/device");
  uint32_t id = 0;
  const size_t begin = text.starts_with("0x") ? 2 : 0;
  const auto [end, error] = std::from_chars(text.data() + begin, text.data() + text.size(), id, 16);
  if (error != std::errc()) return {};
  return id;
}

std::vector<fs::path> List(const std::string& directory, const char* prefix) {
  std::vector<fs::path> paths;
  std::error_code error;
  for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error))
    if (entry->path().filename().string().starts_with(prefix)) paths.push_back(entry->path());
  return paths;
}

}  // namespace

DrmNodes& DrmNodes::Instance() {
  static DrmNodes nodes;
  return nodes;
}

std::string DrmNodes::SelectRenderNode() const {
  std::map<std::string, std::map<uint32_t, std::string>> nodes;  // by vendor and device id
  for (const fs::path& card : List(sys, "renderD")) {
    const std::string path = dev + "/" + card.filename().string();
    const auto id = DeviceId(card);
    std::error_code ignored;
    if (id && fs::exists(path, ignored))
      nodes[FirstLine(card / "device/vendor")].emplace(*id, path);
  }
  for (const char* vendor : {kIntel, kAmd}) {
    if (nodes[vendor].empty()) continue;
    const std::string& path = nodes[vendor].begin()->second;
    LogInfo(LOG_OBJ, "[VideoEnc] VAAPI use render node ({}) that first matches {} gpu", path,
            vendor == kIntel ? "Intel" : "AMD");
    return path;
  }
  return "";
}

bool DrmNodes::IsNvidiaCardPresent() const {
  for (const fs::path& card : List(sys, "card"))
    if (FirstLine(card / "device/vendor") == kNvidia) return true;
  return false;
}
