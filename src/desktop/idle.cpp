// How long the person at the machine has been away, and telling the back end of it.

#include <unistd.h>

#include <charconv>

#include "base/logger.h"
#include "base/process.h"
#include "desktop/active_session_monitor.h"
#include "desktop/launch.h"

namespace Systemd {
namespace {

constexpr uint64_t kLeastThreshold = 300;  // seconds; any lower one switches reports off
constexpr int kMutterTries = 3;
constexpr int kTokenRefused = 41406;

}  // namespace

void ActiveSessionMonitor::CheckIdle() {
  Session session = GetActiveSession();
  std::lock_guard lock(idle_mutex_);
  if (session.session_type == "x11" && xcb_.Connected()) idle_time_ = xcb_.IdleSeconds();
  if (session.session_type == "wayland" && mutter_failures_ < kMutterTries)
    idle_time_ = GetMutterIdleTime(session);
  uint64_t threshold = report_idle_;
  ReportIdleState(threshold >= kLeastThreshold && idle_time_ > threshold);
}

uint64_t ActiveSessionMonitor::GetMutterIdleTime(const Session& session) {
  if (geteuid() != 0) return 0;
  std::vector<std::string> lines;
  System(
      kTimeLimit + BusUserPrefix(session) +
          " dbus-send --type=method_call --print-reply=literal --dest=org.gnome.Mutter.IdleMonitor"
          " /org/gnome/Mutter/IdleMonitor/Core org.gnome.Mutter.IdleMonitor.GetIdletime"
          " 2>/dev/null | cut -d' ' -f 5",
      &lines);
  uint64_t milliseconds = 0;
  const std::string text = lines.empty() ? "" : lines.front();
  if (std::from_chars(text.data(), text.data() + text.size(), milliseconds).ec != std::errc()) {
    ++mutter_failures_;
    return 0;
  }
  return milliseconds / 1000;
}

void ActiveSessionMonitor::ReportIdleState(bool idle) {
  std::string token;
  {
    std::lock_guard lock(token_mutex_);
    token = access_token_;
  }
  if (idle == idle_reported_ || token.empty() || !idle_reporter_) return;

  uint64_t seconds = idle ? idle_time_.load() : 0;
  IdleReport report = idle_reporter_(token, seconds);
  if (report.http_status == 200) {
    idle_reported_ = idle;
    if (idle)
      LogInfo(LOG_QMF, "[Systemd] Reported idled for {} seconds", seconds);
    else
      LogInfo(LOG_QMF, "[Systemd] Reported not idle");
    return;
  }
  LogError(LOG_QMF,
           "[Systemd] Failed reporting idle status, ret = {}, http_status_code = {}, "
           "http_response_json = {}",
           report.result, report.http_status, report.answer);
  if (report.back_end_result != kTokenRefused) return;
  std::lock_guard lock(token_mutex_);
  if (access_token_ == token) access_token_.clear();  // a new one may have arrived meanwhile
}

}  // namespace Systemd
