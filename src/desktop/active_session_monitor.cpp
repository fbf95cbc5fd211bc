#include "desktop/active_session_monitor.h"

#include <unistd.h>

#include <boost/asio/post.hpp>
#include <utility>

#include "base/base_thread.h"
#include "base/boost_asio.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/within.h"

namespace Systemd {
namespace {

using namespace std::chrono_literals;

constexpr auto kPollInterval = 1s;
constexpr auto kIdleCheckInterval = 60s;
/// How long the display is looked for again and again after a user change, or when it is wanted.
constexpr auto kSearchTime = 30s;

}  // namespace

ActiveSessionMonitor& ActiveSessionMonitor::Instance() {
  static auto* instance = new ActiveSessionMonitor;
  return *instance;
}

ActiveSessionMonitor::ActiveSessionMonitor() {
  std::lock_guard lock(mutex_);
  uint32_t uid = 0;
  bool found = FindActiveSession(&uid, &session_);
  // On demand it is the desktop of who started us. He may sit elsewhere, while another user or the
  // login screen has the seat.
  if (geteuid() != 0 && (!found || uid != geteuid())) {
    uid = geteuid();
    session_ = FindSessionOf(uid);
    found = true;
  }
  if (found) {
    uid_ = uid;
    SetupSessionEnv();
  }
  report_idle_ = Registry::Instance().ReadUint64("ReportIdle");
}

void ActiveSessionMonitor::Start() {
  search_begin_ = std::chrono::steady_clock::now();
  if (geteuid() != 0) return;
  ended_ = false;
  thread_ = std::thread([this] {
    Run();
    std::lock_guard lock(run_mutex_);
    ended_ = true;
    run_changed_.notify_all();
  });
}

void ActiveSessionMonitor::Stop() {
  std::lock_guard lock(run_mutex_);
  stop_ = true;
  run_changed_.notify_all();
}

bool ActiveSessionMonitor::Join(std::chrono::milliseconds limit) {
  std::unique_lock lock(run_mutex_);
  if (!run_changed_.wait_for(lock, limit, [this] { return ended_; })) return false;
  lock.unlock();
  if (thread_.joinable()) thread_.join();
  return true;
}

Session ActiveSessionMonitor::GetActiveSession() {
  std::lock_guard lock(mutex_);
  return session_;
}

void ActiveSessionMonitor::DisconnectX() { xcb_.Disconnect(); }

void ActiveSessionMonitor::OnAccessToken(const std::string& token) {
  std::lock_guard lock(token_mutex_);
  access_token_ = token;
}

void ActiveSessionMonitor::Run() {
  SetThreadName("DetActivSession");
  LogDebug(LOG_QMF, "[Systemd] ActiveSessionMonitor thread started");
  std::unique_lock lock(run_mutex_);
  while (!stop_) {
    lock.unlock();
    try {
      FollowActiveUser();
      PostIdleCheck();
    } catch (const std::exception& error) {
      LogError(LOG_QMF, "[Systemd] ActiveSessionMonitor caught exception: {}", error.what());
    }
    lock.lock();
    run_changed_.wait_for(lock, kPollInterval, [this] { return stop_; });
  }
  LogDebug(LOG_QMF, "[Systemd] ActiveSessionMonitor thread stopped");
}

void ActiveSessionMonitor::FollowActiveUser() {
  // The display's key may lie on a disk that answers again.
  const unsigned ended = GivenUpCall::CountEnded();
  const bool answers_again = std::exchange(ended_calls_, ended) != ended;
  if (display_wanted_.exchange(false) || answers_again)
    search_begin_ = std::chrono::steady_clock::now();
  if (std::chrono::steady_clock::now() - search_begin_ < kSearchTime && !xcb_.Connected()) {
    std::lock_guard lock(mutex_);
    SetupSessionEnv();
  }

  uint32_t uid = -1;
  if (!FindActiveSession(&uid, nullptr) || uid == uid_) return;
  // Asked again for all of it, and in the middle of a change there may be no answer, or another.
  Session session;
  if (!FindActiveSession(&uid, &session) || uid == uid_) return;
  xcb_.Disconnect();
  UnsetProcessEnv("DISPLAY");
  UnsetProcessEnv("XAUTHORITY");
  if (uid == uint32_t(-1)) return;

  uint32_t previous = uid_;
  {
    std::lock_guard lock(mutex_);
    session_ = std::move(session);  // nothing of the user before
    LogInfo(LOG_QMF,
            "[Systemd] ActiveSessionMonitor detected UID changed from {} to {}, seat = {}, "
            "session = {}, user = {}",
            previous, uid, session_.seat, session_.id, session_.user);
    search_begin_ = std::chrono::steady_clock::now();
    search_level_ = spdlog::level::info;
  }
  mutter_failures_ = 0;
  uid_ = uid;
  (*this)(uid, previous);
}

void ActiveSessionMonitor::PostIdleCheck() {
  auto pool = GLOBAL_ASIO;
  auto now = std::chrono::steady_clock::now();
  auto last = last_idle_check_.load();
  bool due = last == std::chrono::steady_clock::time_point() || now - last > kIdleCheckInterval;
  if (!due || !pool || pool->stopped()) return;
  last_idle_check_ = now;
  boost::asio::post(pool->context(), [this] { CheckIdle(); });
}

}  // namespace Systemd
