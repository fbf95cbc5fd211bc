#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <unordered_map>

#include "desktop/session.h"
#include "session/admission_ack.h"
#include "sessiontable/session.h"

/// Why nobody can answer at that desktop, "on greeter, locked"; empty when somebody can.
std::string ReasonOfAbsence(const Systemd::Session& desktop);

/// Spare a viewer the question to the desktop user for 24 hours after he accepted it, also when the
/// computer sleeps meanwhile.
class PermissionTokens {
 public:
  using Clock = std::chrono::system_clock;
  explicit PermissionTokens(std::function<Clock::time_point()> now = Clock::now)
      : now_(std::move(now)) {}

  std::string Generate();
  bool Has(const std::string& token);

 private:
  const std::function<Clock::time_point()> now_;
  std::mutex mutex_;                                           // guards tokens_
  std::unordered_map<std::string, Clock::time_point> tokens_;  // with their time of issue
};

/// Asks the desktop user, through the desktop program, whether a viewer may connect.
///
/// One question at a time: further viewers wait, and are told to. The viewers' channels call
/// Request and Admit; the desktop program's pipe brings the answers.
class PermissionRequest {
 public:
  /// "ReqPermission": what happens when nobody answers, or nobody can.
  enum Setting {
    kOff = 0,
    kAllow = 1,
    kReject = 2,
    kRejectButAllowAtLogin = 3,
  };

  /// AUTH_OK, AUTH_PERMISSION_REFUSED or AUTH_PERMISSION_EXPIRED. Blocks while the user thinks.
  /// A viewer whose user said yes gets a token. `long_dialog`: 30 s instead of 10.
  int Request(const StreamPtr& stream, int setting, bool long_dialog, Session& session);
  bool HasToken(const std::string& token) { return tokens_.Has(token); }

  /// From the desktop program.
  void SetResponse(int answer);
  void SetGuiReady(bool ready);

 private:
  enum class Wait { Done, Expired, ViewerGone };

  bool ReachGui();
  int Ask(const StreamPtr& stream, bool allow_on_expiry, std::chrono::seconds time,
          Session& session);
  /// Waits until `done` holds, and tells the viewer every 9 s that it has to.
  Wait KeepWaiting(const StreamPtr& stream, std::chrono::steady_clock::time_point deadline,
                   const std::function<bool()>& done);
  static bool Notify(const StreamPtr& stream, std::chrono::steady_clock::time_point deadline);

  PermissionTokens tokens_;

  std::mutex mutex_;  // guards the three below
  std::condition_variable changed_;
  bool asking_ = false;  // a dialog is open, or about to
  int answer_ = 0;       // 0: none yet
  bool gui_ready_ = false;
};
