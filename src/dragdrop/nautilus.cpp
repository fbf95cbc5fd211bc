#include "dragdrop/nautilus.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include "base/logger.h"
#include "base/packages.h"
#include "base/process.h"

namespace {
constexpr char kTag[] = "DragDrop";
}

bool CanNautilusDrag(const std::string& line) {
  int major = 0, minor = 0;
  const bool found = sscanf(line.c_str(), "Version : %*d:%d.%d", &major, &minor) == 2 ||
                     sscanf(line.c_str(), "Version : %d.%d", &major, &minor) == 2;
  return found && std::pair(major, minor) >= std::pair(3, 26);
}

bool CheckNautilusAvailable() {
  const auto& packages = PackageManager::Instance();
  std::vector<std::string> lines;
  if (packages.use_deb_) {
    if (SystemFull("apt", {"show", "nautilus"}, "", &lines) != 0) return false;
  } else if (packages.use_rpm_) {
    if (SystemFull("yum", {"info", "installed", "nautilus"}, "", &lines) != 0) return false;
  } else {
    LogError(LOG_QMF, "[{}] CheckNautilusAvailable() with neither deb nor rpm, package tool: {}",
             kTag, packages.package_tool_);
    return false;
  }
  const auto version = std::find_if(lines.begin(), lines.end(), [](const std::string& line) {
    return line.starts_with("Version");
  });
  if (version == lines.end()) return false;
  const bool result = CanNautilusDrag(*version);
  LogDebug(LOG_QMF, "[{}] CheckNautilusAvailable() result: {}, nautilus version string: {}", kTag,
           result, *version);
  return result;
}
