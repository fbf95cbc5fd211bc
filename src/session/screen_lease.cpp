#include "session/screen_lease.h"

#include <mutex>

#include "base/logger.h"
#include "capture/screen_mgr.h"

namespace {

constexpr char kTag[] = "Control";

std::mutex g_mutex;  // guards the two below; held while the screen manager is replaced or stopped
int g_users = 0;
bool g_multi_video_stream = false;

std::shared_ptr<ScreenMgr> MakeScreen(const std::shared_ptr<BoostAsio>& pool,
                                      bool multi_video_stream, std::function<void()> on_lost) {
  auto screen = std::make_shared<ScreenMgr>(pool, multi_video_stream);
  ScreenMgr::SetInstance(screen);
  if (!screen->IsReady()) {
    LogError(LOG_QMF, "[{}] ScreenMgr failed", kTag);
    return nullptr;
  }
  screen->GiveBack();  // an earlier session may have ended while another user was at the screen
  screen->connect_failed_signal_.connect([on_lost = std::move(on_lost)] {
    LogError(LOG_QMF, "[{}] ScreenMgr failed connecting X server, abort", kTag);
    on_lost();
  });
  return screen;
}

}  // namespace

std::unique_ptr<ScreenLease> ScreenLease::Take(const std::shared_ptr<BoostAsio>& pool,
                                               bool multi_video_stream,
                                               std::function<void()> on_lost) {
  std::lock_guard lock(g_mutex);
  auto screen = ScreenMgr::Instance();
  // One that has lost its display serves nobody any more, although its sessions may still be
  // ending.
  const bool fresh = g_users == 0 || !screen || screen->stopped();
  if (fresh) screen = MakeScreen(pool, multi_video_stream, std::move(on_lost));
  MonitorInfo monitor;
  if (screen && !screen->GetActiveMonitorInfo(&monitor)) {
    LogError(LOG_QMF, "[{}] GetActiveMonitorInfo failed", kTag);
    screen = nullptr;
  }
  if (!screen) {
    if (auto unusable = fresh ? ScreenMgr::Instance() : nullptr) unusable->Stop();
    return nullptr;
  }
  ++g_users;
  if (fresh) g_multi_video_stream = multi_video_stream;
  return std::unique_ptr<ScreenLease>(new ScreenLease(g_multi_video_stream));
}

void ScreenLease::PrepareScreen(const std::shared_ptr<BoostAsio>& pool) {
  std::lock_guard lock(g_mutex);
  if (g_users > 0) return;
  ScreenMgr::SetInstance(std::make_shared<ScreenMgr>(pool, false));
  ScreenMgr::Instance()->GiveBack();
}

ScreenLease::~ScreenLease() {
  std::lock_guard lock(g_mutex);
  if (--g_users > 0) return;
  if (auto screen = ScreenMgr::Instance()) screen->Stop();
}

int ScreenLease::Others() const {
  std::lock_guard lock(g_mutex);
  return g_users - 1;
}
