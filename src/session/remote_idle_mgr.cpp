#include "session/remote_idle_mgr.h"

#include <algorithm>

#include "base/logger.h"
#include "base/registry.h"

namespace {

constexpr char kTag[] = "RemoteIdleMgr";
constexpr auto kCheckPeriod = std::chrono::minutes(1);
constexpr auto kLongestBlock = std::chrono::minutes(15);  // on a slow link
constexpr const char* kSources[] = {"Input", "Data Channel", "File Transfer"};

std::chrono::minutes ReadLimit() {
  constexpr uint64_t kLongest = 365 * 24 * 60;
  return std::chrono::minutes(
      std::min(Registry::Instance().ReadUint64("IdleSessionTimeout"), kLongest));
}

}  // namespace

RemoteIdleMgr::RemoteIdleMgr(std::shared_ptr<BoostAsio> pool, std::function<void()> on_idle,
                             Clock now)
    : pool_(std::move(pool)), on_idle_(std::move(on_idle)), now_(std::move(now)), timer_(*pool_) {}

void RemoteIdleMgr::AddSession(uint32_t session, std::shared_ptr<SessionDataChannel> data,
                               std::shared_ptr<SessionInput> input) {
  std::lock_guard lock(mutex_);
  if (viewers_.empty()) {
    limit_ = ReadLimit();
    LogInfo(LOG_QMF, "[{}] Idle timeout is {} minute(s)", kTag, limit_.count());
    std::fill(std::begin(last_activity_), std::end(last_activity_), SessionPart::kNever);
    settings_connection_ = Registry::Instance().Changed().connect([weak = weak_from_this()] {
      if (auto live = weak.lock()) live->OnSettingsChanged();
    });
  }
  viewers_[session] = {std::move(data), std::move(input)};
  start_ = now_();
  ArmTimer();
}

void RemoteIdleMgr::DelSession(uint32_t session) {
  Viewer released;  // after the lock
  std::lock_guard lock(mutex_);
  auto found = viewers_.find(session);
  if (found == viewers_.end()) return;
  released = std::move(found->second);
  viewers_.erase(found);
  if (!viewers_.empty()) return;
  settings_connection_.disconnect();
  timer_.Cancel();
}

void RemoteIdleMgr::MarkFileTransfer(uint32_t session, bool active) {
  std::lock_guard lock(mutex_);
  auto found = viewers_.find(session);
  if (found == viewers_.end()) return;
  const Time now = now_();
  found->second.transferring_until = active ? now + kLongestBlock : now;
  NoteActivity(FILE_TRANSFER, now);
}

void RemoteIdleMgr::NoteActivity(Source source, Time time) {
  last_activity_[source] = std::max(last_activity_[source], time);
}

void RemoteIdleMgr::UpdateLastActivity() {
  for (const auto& [session, viewer] : viewers_) {
    if (viewer.input) NoteActivity(INPUT, viewer.input->last_input());
    if (viewer.data) NoteActivity(DATA_CHANNEL, viewer.data->last_receive());
    NoteActivity(FILE_TRANSFER, std::min(now_(), viewer.transferring_until));
  }
}

void RemoteIdleMgr::ArmTimer() {
  timer_.Cancel();
  if (limit_.count() == 0 || viewers_.empty()) return;
  timer_.Arm(kCheckPeriod, [weak = weak_from_this()] {
    if (auto live = weak.lock()) live->OnTimer();
  });
}

void RemoteIdleMgr::OnTimer() {
  if (!Check()) return;
  std::lock_guard lock(mutex_);
  ArmTimer();
}

bool RemoteIdleMgr::Check() {
  {
    std::lock_guard lock(mutex_);
    if (limit_.count() == 0 || viewers_.empty()) return false;
    UpdateLastActivity();
    const auto latest = std::max_element(std::begin(last_activity_), std::end(last_activity_));
    const bool seen = *latest != SessionPart::kNever;
    const Time now = now_();
    const auto idle = now - std::max(*latest, start_);
    if (idle < limit_) {
      LogInfo(
          LOG_QMF, "[{}] Remote user idled {}{}", kTag, FormatDuration(idle),
          seen ? fmt::format(", last activity is \"{}\"", kSources[latest - last_activity_]) : "");
      return true;
    }
    LogInfo(LOG_QMF, "[{}] Remote user idled over {} minute(s), disconnect", kTag, limit_.count());
    start_ = now;  // whoever comes while these sessions end has his own time
  }
  on_idle_();
  return false;
}

void RemoteIdleMgr::OnSettingsChanged() {
  const auto limit = ReadLimit();
  std::lock_guard lock(mutex_);
  if (limit == limit_) return;
  limit_ = limit;
  LogInfo(LOG_QMF, "[{}] Idle timeout is changed to {} minute(s)", kTag, limit.count());
  ArmTimer();
}

std::string FormatDuration(std::chrono::nanoseconds duration) {
  const int64_t tenths = duration / std::chrono::milliseconds(100);
  const int64_t hours = tenths / 36000, minutes = tenths / 600 % 60, seconds = tenths / 10 % 60;
  std::string text;
  if (hours > 0) text += fmt::format("{}h", hours);
  if (minutes > 0) text += fmt::format("{}m", minutes);
  text += std::to_string(seconds);
  if (tenths % 10 > 0) text += fmt::format(".{}", tenths % 10);
  return text + "s";
}
