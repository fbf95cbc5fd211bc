// The screen manager's list of monitors, and the file that tells viewers of it.
#include <algorithm>
#include <utility>

#include "base/json.h"
#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "envdata/env_data.h"
#include "screencast/portal_manager.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "ScreenMgr";
constexpr char kInfoFile[] = "MMI.DAT";
constexpr auto kAckLimit = 3s;
constexpr auto kSendPause = 300ms;

/// What a monitor is known by across rebuilds. Two of one make share their name.
const std::string& KeyOf(const MonitorInfo& monitor) {
  return monitor.output_name.empty() ? monitor.name : monitor.output_name;
}

void MakeEven(uint32_t* size, const char* side, const std::string& name) {
  if (*size % 2 == 0) return;
  LogWarning(LOG_QMF, "[{}] Monitor {} has odd {} = {}", kTag, name, side, *size);
  if (*size > 1) --*size;
}

MonitorInfo VirtualEntry(int32_t id, const char* name, int width, int height) {
  MonitorInfo monitor;
  monitor.id = id;
  monitor.name = name;
  monitor.is_virtual = true;
  monitor.width = static_cast<uint32_t>(width);
  monitor.height = static_cast<uint32_t>(height);
  MakeEven(&monitor.width, "width", monitor.name);
  MakeEven(&monitor.height, "height", monitor.name);
  monitor.randr_width = monitor.width;
  monitor.randr_height = monitor.height;
  return monitor;
}

}  // namespace

bool ScreenMgr::UpdateMonitorInfo(int* change) {
  bool complete;
  const int32_t id_before = GetActiveMonitorId();
  {
    std::lock_guard control(control_mutex_);
    complete = RebuildMonitors(change);
  }
  // The ids count what is there: with a monitor gone, the program would film another.
  const int32_t id = GetActiveMonitorId();
  if (const auto portal = id != id_before ? Portal() : nullptr) portal->SendSwitchMonitor(id);
  int width = 0, height = 0;
  if (complete && Hooks().resize_absolute_mouse && xcb_.get_screen_size(&width, &height))
    Hooks().resize_absolute_mouse(width, height);
  return complete;
}

bool ScreenMgr::RebuildMonitors(int* change) {
  if (change) *change = 0;
  if (xcb_.has_error()) {
    LogError(LOG_QMF, "[{}] UpdateMonitorInfo() failed, unable to connect X server", kTag);
    return false;
  }
  std::vector<MonitorInfo> monitors = xcb_.update_outputs();
  ApplyPortalLayout(&monitors);
  const size_t physical = monitors.size();
  if (physical == 0) AddVirtualMonitor(&monitors);
  for (MonitorInfo& monitor : monitors) {
    MakeEven(&monitor.width, "width", monitor.name);
    MakeEven(&monitor.height, "height", monitor.name);
  }
  if (monitors.size() > 1) AddAllMonitors(&monitors);

  std::lock_guard lock(monitor_mutex_);
  for (MonitorInfo& monitor : monitors)
    for (const MonitorInfo& old : monitor_list_)
      if (KeyOf(old) == KeyOf(monitor)) monitor.border = old.border;  // the captors' work
  const int difference = static_cast<int>(physical) - static_cast<int>(physical_monitor_count_);
  if (change) *change = difference;
  physical_monitor_count_ = physical;
  monitor_list_ = std::move(monitors);
  FollowActiveMonitor();
  if (multi_window_) FollowLostMonitors();
  if (FindActiveMonitor()) return true;
  LogError(LOG_QMF,
           "[{}] UpdateMonitorInfo() failed, monitor_list_.size() = {}, active_monitor_ = {}", kTag,
           monitor_list_.size(), active_monitor_.load());
  return false;
}

void ScreenMgr::AddVirtualMonitor(std::vector<MonitorInfo>* monitors) {
  LogError(LOG_QMF, "[{}] Failed to find any monitor", kTag);
  constexpr std::pair<int, int> kSizes[] = {{1920, 1080}, {1024, 768}, {800, 600}};
  for (auto [width, height] : kSizes) {
    int now_width = 0, now_height = 0;
    const bool fits =
        xcb_.get_screen_size(&now_width, &now_height) && now_width == width && now_height == height;
    if (!fits && !xcb_.set_screen_size(static_cast<uint32_t>(width), static_cast<uint32_t>(height)))
      continue;
    LogInfo(LOG_QMF, "[{}] Create virtual monitor ({}x{})", kTag, width, height);
    monitors->push_back(VirtualEntry(1, "Virtual Monitor", width, height));
    monitors->back().is_primary = true;
    return;
  }
}

void ScreenMgr::AddAllMonitors(std::vector<MonitorInfo>* monitors) {
  int width = 0, height = 0;
  xcb_.get_screen_size(&width, &height);
  monitors->push_back(VirtualEntry(kAllInOneMonitorId, "All Monitors (One Window)", width, height));
  if (multi_window_supported_)
    monitors->push_back(VirtualEntry(kMultiWindowMonitorId, "All Monitors (Multi-Window)", 0, 0));
}

void ScreenMgr::FollowActiveMonitor() {
  primary_monitor_ = active_monitor_ = 0;
  all_in_one_ = false;
  if (monitor_list_.empty()) return;
  std::optional<uint32_t> active;
  for (uint32_t i = 0; i < monitor_list_.size(); ++i) {
    if (monitor_list_[i].is_primary) primary_monitor_ = i;
    if (KeyOf(monitor_list_[i]) == active_monitor_key_) active = i;
  }
  active_monitor_ = active.value_or(primary_monitor_);
  active_monitor_key_ = KeyOf(monitor_list_[active_monitor_]);
  all_in_one_ = monitor_list_[active_monitor_].id == kAllInOneMonitorId;
}

void ScreenMgr::FollowLostMonitors() {
  if (monitor_list_.empty()) return;
  if (physical_monitor_count_ > 1) {
    if (client_active_id_ <= physical_monitor_count_) return;
    client_active_id_ = primary_monitor_ + 1;
    LogInfo(LOG_QMF, "[{}] Reset TMM active display ID to {} due to the original disconnected",
            kTag, client_active_id_.load());
    return;
  }
  LogInfo(LOG_QMF, "[{}] Disable TMM due to only {} monitor", kTag, physical_monitor_count_);
  multi_window_ = false;
  active_monitor_ = primary_monitor_.load();
  client_active_id_ = 1;
}

std::optional<size_t> ScreenMgr::FindMonitor(int32_t id) const {
  for (size_t i = 0; i < monitor_list_.size(); ++i)
    if (monitor_list_[i].id == id) return i;
  LogError(LOG_QMF, "[{}] Failed to find monitor with id = {}!", kTag, id);
  return {};
}

std::optional<size_t> ScreenMgr::FindActiveMonitor() const {
  const uint32_t index = multi_window_ ? client_active_id_ - 1 : active_monitor_.load();
  if (index >= monitor_list_.size()) return {};
  return index;
}

std::vector<MonitorInfo> ScreenMgr::GetMonitorList() const {
  std::lock_guard lock(monitor_mutex_);
  return monitor_list_;
}

size_t ScreenMgr::GetMonitorCount(bool physical) const {
  std::lock_guard lock(monitor_mutex_);
  return physical ? physical_monitor_count_ : monitor_list_.size();
}

bool ScreenMgr::GetMonitorInfo(int32_t id, MonitorInfo* monitor) const {
  std::lock_guard lock(monitor_mutex_);
  const auto found = FindMonitor(id);
  if (found) *monitor = monitor_list_[*found];
  return found.has_value();
}

bool ScreenMgr::GetActiveMonitorInfo(MonitorInfo* monitor) const {
  std::lock_guard lock(monitor_mutex_);
  const auto active = FindActiveMonitor();
  *monitor = active ? monitor_list_[*active] : MonitorInfo{};
  if (!active && !monitor_list_.empty())
    LogError(LOG_QMF,
             "[{}] Failed to get active monitor info, monitor_list_.size() = {}, active_monitor_ = "
             "{}",
             kTag, monitor_list_.size(), active_monitor_.load());
  return active.has_value();
}

bool ScreenMgr::GetMonitorView(int32_t id, MonitorView* view) const {
  std::lock_guard lock(monitor_mutex_);
  const auto found = id == 0 ? FindActiveMonitor() : FindMonitor(id);
  if (!found) return false;
  const MonitorInfo& monitor = monitor_list_[*found];
  if (monitor.width == 0 || monitor.height == 0) return false;
  *view = {monitor.id, monitor.x, monitor.y, monitor.width, monitor.height};
  return true;
}

int32_t ScreenMgr::GetActiveMonitorId() const {
  std::lock_guard lock(monitor_mutex_);
  return active_monitor_ < monitor_list_.size() ? monitor_list_[active_monitor_].id : 1;
}

void ScreenMgr::SetClientActiveId(uint32_t id) {
  std::lock_guard lock(monitor_mutex_);
  if (id != 0 && id <= physical_monitor_count_) client_active_id_ = id;
}

bool ScreenMgr::SetActiveMonitorWithId(int32_t id) {
  if (!ChooseMonitor(id)) return false;
  if (const auto portal = Portal()) portal->SendSwitchMonitor(id);
  return true;
}

bool ScreenMgr::ChooseMonitor(int32_t id) {
  std::lock_guard lock(monitor_mutex_);
  const auto found = FindMonitor(id);
  if (!found || *found == active_monitor_) return false;
  active_monitor_ = static_cast<uint32_t>(*found);
  active_monitor_key_ = KeyOf(monitor_list_[*found]);
  all_in_one_ = id == kAllInOneMonitorId;
  multi_window_ = id == kMultiWindowMonitorId;  // in the list only when it is supported
  client_active_id_ = multi_window_ ? 1 : static_cast<uint32_t>(id);
  return true;
}

void ScreenMgr::SetMonitorBorderInfo(int32_t id, const MonitorBorderInfo& border) {
  std::lock_guard lock(monitor_mutex_);
  if (const auto found = FindMonitor(id))
    monitor_list_[*found].border = border;
  else
    LogError(LOG_QMF, "[{}] Failed to set monitor border info with display ID = {}", kTag, id);
}

void ScreenMgr::AddDataChannel(int32_t session, std::shared_ptr<ItemChannel> channel) {
  std::lock_guard lock(monitor_mutex_);
  if (channel)
    data_channels_[session] = std::move(channel);
  else
    data_channels_.erase(session);
}

void ScreenMgr::RemoveDataChannel(int32_t session) {
  std::lock_guard lock(monitor_mutex_);
  data_channels_.erase(session);
  remote_control_.erase(session);
}

std::string ScreenMgr::MonitorInfoJson() const {
  Json displays = Json::array();
  for (size_t i = 0; i < monitor_list_.size(); ++i) {
    const MonitorInfo& monitor = monitor_list_[i];
    displays.push_back({{"active", i == active_monitor_ ? 1 : 0},
                        {"id", static_cast<uint32_t>(monitor.id)},
                        {"main", monitor.is_primary ? 1 : 0},
                        {"name", fmt::format("{} - {}", i + 1, monitor.name)}});
  }
  // A monitor may name itself in bytes that are no UTF-8.
  return Json{{"displays", displays}}.dump(-1, ' ', false, Json::error_handler_t::replace);
}

void ScreenMgr::SendMonitorInfoFile() {
  {
    std::lock_guard lock(monitor_mutex_);
    info_outdated_ = true;
    if (std::exchange(sending_info_, true)) return;
  }
  for (;;) {
    std::map<int32_t, std::shared_ptr<ItemChannel>> channels;
    std::string json;
    {
      std::lock_guard lock(monitor_mutex_);
      if (!std::exchange(info_outdated_, false) || data_channels_.empty() || stop_) {
        sending_info_ = false;
        return;
      }
      channels = data_channels_;
      json = MonitorInfoJson();
    }
    LogInfo(LOG_QMF, "[{}] Sending {}", kTag, json);
    for (const auto& [session, channel] : channels) SendMonitorInfo(session, *channel, json);
  }
}

void ScreenMgr::SendMonitorInfo(int32_t session, const ItemChannel& channel,
                                const std::string& json) {
  if (!(channel.features & FEATURE_DATA_CHANNEL)) {
    LogDebug(LOG_QMF, "[{}]  [{}] Skip sending {}, client does not support data channel", kTag,
             session, kInfoFile);
    return;
  }
  const std::string path =
      WriteItemFile(kInfoFile, ITEM_MONITORS, channel.features & FEATURE_FILE_TRANSFER_2, json);
  if (path.empty()) {
    LogError(LOG_QMF, "[{}] Failed to write {}", kTag, kInfoFile);
    return;
  }
  if (!(channel.features & FEATURE_DATA_CHANNEL_ACK)) {
    channel.push(path, nullptr);
    Sleep(kSendPause);
    return;
  }
  auto progress = std::make_shared<std::atomic<uint8_t>>(0);
  channel.push(path, progress);
  const auto limit = std::chrono::steady_clock::now() + kAckLimit;
  while (*progress < 100 && std::chrono::steady_clock::now() < limit)
    if (!Sleep(10ms)) return;
  if (*progress < 100) LogError(LOG_QMF, "[{}]  [{}] Timeout sending {}", kTag, session, path);
}

float GetScaleRatio(int source_width, int source_height, int target_width, int target_height,
                    bool fill) {
  const float x = static_cast<float>(target_width) / static_cast<float>(source_width);
  const float y = static_cast<float>(target_height) / static_cast<float>(source_height);
  return fill ? std::max(x, y) : std::min(x, y);
}

int ScalePosition(int value, int offset, float scale) {
  const float sum = scale * static_cast<float>(value) + static_cast<float>(offset);
  return static_cast<int>(sum > 0 ? sum + 0.5f : sum - 0.5f);
}
