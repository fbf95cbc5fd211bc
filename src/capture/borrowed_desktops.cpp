#include "capture/borrowed_desktops.h"

#include <fmt/format.h>

#include <algorithm>
#include <sstream>

#include "base/registry.h"

namespace {

constexpr char kBlankedKey[] = "ScreenBrightnessModified";
/// Whose screens are blank, with blanks between them.
constexpr char kBlankedUsersKey[] = "BlankedUsers";
/// "{uid} {mode to bring back} {mode set} {monitor}" for each user, with blanks between them.
constexpr char kSavedModeKey[] = "SavedMonitorMode";

bool Keep(const char* key, const std::string& text) {
  auto& registry = Registry::Instance();
  if (text == registry.ReadString(key)) return true;
  return text.empty() ? registry.RemoveKey(key) : registry.WriteString(key, text);
}

}  // namespace

void BorrowedDesktops::Load(int64_t present) {
  std::erase_if(desktops_, [](const auto& entry) { return entry.second.changed(); });
  auto& registry = Registry::Instance();
  std::istringstream modes(registry.ReadString(kSavedModeKey));
  int64_t uid;
  Desktop desktop;
  while (modes >> uid >> desktop.mode >> desktop.set_mode >> desktop.monitor)
    desktops_[uid] = desktop;
  if (!registry.ReadBool(kBlankedKey)) return;
  std::istringstream blanked(registry.ReadString(kBlankedUsersKey, std::to_string(present)));
  while (blanked >> uid) desktops_[uid].blank = true;
}

bool BorrowedDesktops::Store() const {
  std::string modes, blanked;
  const auto add = [](std::string& list, const std::string& entry) {
    list += (list.empty() ? "" : " ") + entry;
  };
  for (const auto& [uid, desktop] : desktops_) {
    if (desktop.resized())
      add(modes, fmt::format("{} {} {} {}", uid, desktop.mode, desktop.set_mode, desktop.monitor));
    if (desktop.blank) add(blanked, std::to_string(uid));
  }
  const bool modes_kept = Keep(kSavedModeKey, modes);
  return Keep(kBlankedUsersKey, blanked) && Keep(kBlankedKey, blanked.empty() ? "" : "1") &&
         modes_kept;
}

bool BorrowedDesktops::AnyChanged() const {
  return std::ranges::any_of(desktops_, [](const auto& entry) { return entry.second.changed(); });
}
