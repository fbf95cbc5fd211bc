#include "session/permission_request.h"

#include <algorithm>
#include <vector>

#include "base/logger.h"
#include "base/text.h"
#include "desktop/active_session_monitor.h"
#include "desktop/launch.h"
#include "desktop/screen_lock.h"
#include "pipe/pipe_table.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kTag[] = "Control";
constexpr auto kTokenLife = 86400s;
constexpr char kTokenAlphabet[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr size_t kTokenLength = 20;

constexpr auto kNoticePeriod = 9s;
constexpr auto kGrace = 2s;       // for the answer to arrive after the dialog has closed
constexpr auto kLateAnswer = 1s;  // may cross the order to close the dialog
constexpr auto kGuiStart = 5s;
constexpr auto kOtherDialogs = 64s;       // two of the longest
constexpr auto kConnectionCheck = 250ms;  // so that a lost viewer frees the dialog soon

// The desktop program's answers
constexpr int kAccepted = -3;
constexpr int kRejected = -2;
constexpr int kClosed = -7;

/// Whether the desktop user's own program is connected: another user's may still be, and root's.
bool IsGuiThere() {
  const auto gui = g_PipeMgrs.Get(PIPE_GUI);
  return gui && gui->running() &&
         gui->peer().uid == Systemd::ActiveSessionMonitor::Instance().ActiveUid();
}

}  // namespace

std::string ReasonOfAbsence(const Systemd::Session& desktop) {
  std::vector<std::string> reasons;
  if (desktop.IsGreeter()) reasons.push_back("on greeter");
  if (GetSessionScreenSaverActive(desktop)) reasons.push_back("screen saver");
  if (GetSessionLockedHint(desktop) || GetXScreenSaverLocked(desktop)) reasons.push_back("locked");
  return fmt::format("{}", fmt::join(reasons, ", "));
}

std::string PermissionTokens::Generate() {
  std::lock_guard lock(mutex_);
  while (true) {
    const auto [entry, added] = tokens_.emplace(RandomString(kTokenLength, kTokenAlphabet), now_());
    if (added) return entry->first;
  }
}

bool PermissionTokens::Has(const std::string& token) {
  std::lock_guard lock(mutex_);
  std::erase_if(tokens_, [now = now_()](const auto& entry) {
    return now - entry.second > kTokenLife || now < entry.second;  // the clock was set back
  });
  return tokens_.contains(token);
}

void PermissionRequest::SetResponse(int answer) {
  std::lock_guard lock(mutex_);
  answer_ = answer;
  changed_.notify_all();
}

void PermissionRequest::SetGuiReady(bool ready) {
  std::lock_guard lock(mutex_);
  gui_ready_ = ready;
  changed_.notify_all();
}

int PermissionRequest::Request(const StreamPtr& stream, int setting, bool long_dialog,
                               Session& session) {
  if (setting < kAllow || setting > kRejectButAllowAtLogin) return AUTH_OK;
  const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  const std::string absence = ReasonOfAbsence(desktop);
  LogDebug(LOG_QMF,
           "[{}] Permission Request: req_perm_setting = {}, cli_feat_opt_req_perm = {}, "
           "client_name = {}, absence = \"{}\"",
           kTag, setting, long_dialog, session.viewer().display_name, absence);
  if (!absence.empty()) {
    const bool reject = setting == kReject;
    LogInfo(LOG_QMF, "[{}] Permission Request: {} automatically due to {}", kTag,
            reject ? "Reject" : "Accept", absence);
    return reject ? AUTH_PERMISSION_REFUSED : AUTH_OK;
  }

  const bool allow_on_expiry = setting == kAllow;
  const Wait turn = KeepWaiting(stream, steady_clock::now() + kOtherDialogs,
                                [this] { return !std::exchange(asking_, true); });
  if (turn == Wait::ViewerGone) return AUTH_PERMISSION_REFUSED;
  if (turn == Wait::Expired) return AUTH_PERMISSION_EXPIRED;  // the user has not even been asked

  int result = allow_on_expiry ? AUTH_OK : AUTH_PERMISSION_REFUSED;
  if (ReachGui()) {
    result = Ask(stream, allow_on_expiry, long_dialog ? 30s : 10s, session);
  } else {
    LogError(LOG_QMF, "[{}] Permission Request: GUI is not available!", kTag);
  }
  std::lock_guard lock(mutex_);
  asking_ = false;
  changed_.notify_all();
  return result;
}

bool PermissionRequest::ReachGui() {
  if (IsGuiThere()) return true;
  SetGuiReady(false);
  LaunchGui(true);
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kGuiStart, [this] { return gui_ready_; });
}

int PermissionRequest::Ask(const StreamPtr& stream, bool allow_on_expiry, std::chrono::seconds time,
                           Session& session) {
  const int seconds = static_cast<int>(time.count());
  {
    std::lock_guard lock(mutex_);
    answer_ = 0;  // before the dialog: the user may be quick
  }
  LogInfo(LOG_QMF, "[{}] Permission Request: Showing dialog ({} secs)", kTag, seconds);
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_GUI_PERMISSION_REQUEST, allow_on_expiry << 8 | seconds,
                  session.viewer().display_name);
  LogInfo(LOG_QMF, "[{}] Permission Request: Notify client to wait for user response", kTag);

  int answer = 0;
  const Wait end = KeepWaiting(stream, steady_clock::now() + time + kGrace, [&] {
    answer = answer_;
    return answer != 0;
  });
  if (end == Wait::ViewerGone) {
    g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_GUI_CLOSE_PERMISSION_REQUEST);
    std::unique_lock lock(mutex_);  // a late answer must not count for the next viewer
    changed_.wait_for(lock, kLateAnswer, [this] { return answer_ != 0; });
    return AUTH_PERMISSION_REFUSED;
  }
  switch (answer) {
    case kAccepted:
      LogInfo(LOG_QMF, "[{}] Permission Request: User accpeted", kTag);
      session.UpdateViewer(
          [token = tokens_.Generate()](ViewerInfo& viewer) { viewer.permission_token = token; });
      return AUTH_OK;
    case kRejected:
      LogInfo(LOG_QMF, "[{}] Permission Request: User rejected", kTag);
      return AUTH_PERMISSION_REFUSED;
    case kClosed:
      LogInfo(LOG_QMF, "[{}] Permission Request: User closed", kTag);
      return AUTH_PERMISSION_REFUSED;
    default:
      LogInfo(LOG_QMF, "[{}] Permission Request: No user response", kTag);
      return allow_on_expiry ? AUTH_OK : AUTH_PERMISSION_EXPIRED;
  }
}

PermissionRequest::Wait PermissionRequest::KeepWaiting(const StreamPtr& stream,
                                                       steady_clock::time_point deadline,
                                                       const std::function<bool()>& done) {
  auto next_notice = steady_clock::now();
  std::unique_lock lock(mutex_);
  if (done()) return Wait::Done;
  while (true) {
    const auto now = steady_clock::now();
    if (now >= deadline) return Wait::Expired;
    lock.unlock();
    const bool notify = now >= next_notice;
    if (notify) next_notice = now + kNoticePeriod;
    if (!stream->connected() || (notify && !Notify(stream, deadline))) {
      stream->close();
      return Wait::ViewerGone;
    }
    lock.lock();
    const auto pause = std::min({deadline, next_notice, now + kConnectionCheck});
    if (changed_.wait_until(lock, pause, done)) return Wait::Done;
  }
}

bool PermissionRequest::Notify(const StreamPtr& stream, steady_clock::time_point deadline) {
  if (SendWaitNotice(stream) <= 0) {
    LogError(LOG_QMF, "[{}] Permission Request: Failed sending ACK_AUTH_WAIT_PERMISSION", kTag);
    return false;
  }
  // What the viewer answers does not matter, but a silent one is cut off with the dialog.
  const auto left = std::chrono::ceil<std::chrono::seconds>(deadline - steady_clock::now());
  ZEPA_MSG reply;
  if (RecvZepaMsg(stream, &reply, static_cast<int>(std::max(left, 1s).count())) > 0) return true;
  LogError(LOG_QMF, "[{}] Permission Request: Failed reading", kTag);
  return false;
}
