#include "presence/be_state.h"

#include <exception>
#include <thread>

#include "base/registry.h"
#include "sessiontable/session_mgr.h"

namespace {

constexpr int kSessionsEnd = 5;  // seconds

}  // namespace

int QMSZorBEState::Unhandled(spdlog::level::level_enum level, const char* text, int code,
                             int next) const {
  Log(LOG_QMF, level, "[{}] {} {}", kTag, text, code);
  return next;
}

int QMSZorBEState::RetryLater() {
  env_.retry_delay_ = 30;
  return QMSZorBEMach::WAIT_LOGIN;
}

int QMSZorBEState::LogInAgain() {
  env_.login_requested_ = true;
  env_.login_ended_ = true;
  return QMSZorBEMach::WAIT_LOGIN;
}

void QMSZorBEState::ForgetRmm() {
  LogInfo(LOG_QMF, "[{}] Command RM_RMM", kTag);
  Registry::Instance().RemoveGroup("RMM");
  env_.rmm_code_ = "";
  env_.pending_signal_ = PROSIG_NONE;
}

void QMSZorBEState::AwaitSessionsEnd() const {
  const auto deadline = std::chrono::steady_clock::now() + kSessionsEnd * mach_.second_;
  SessionMgr::Instance().SetHaste(true);
  while (!SessionMgr::Instance().Empty() && !mach_.Stopping() &&
         std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  SessionMgr::Instance().SetHaste(false);
  mach_.CountStep();
}

void QMSZorBEState::LogIgnored(const MachSignal& signal) const {
  LogWarning(LOG_QMF, "[{}] [{}] state {} signal {} ignored", kTag, mach_.Name(), name(),
             signal.name ? signal.name : std::to_string(signal.type));
}

bool QMSZorBEWorkerState::Enter() {
  worker_ = std::async(std::launch::async, [this] {
    int code = FAILED;
    try {
      code = Work();
    } catch (const std::exception& e) {
      LogError(LOG_QMF, "[{}] {} caught exception: {}", kTag, name(), e.what());
      mach_.Pause(1);
    }
    mach_.PostEvent(code);
  });
  return true;
}

void QMSZorBEWorkerState::OnSignal(MachSignal* signal) {
  // These must not get lost in a heartbeat.
  if (signal->type == PROSIG_SYS2BE_FORCE_RESTART || signal->type == PROSIG_SYS2BE_POLICY_UPDATE)
    mach_.KeepForWaitLogout(*signal);
  else
    LogIgnored(*signal);
}

void QMSZorBEWorkerState::DoCleanUp() {
  if (worker_.valid()) worker_.get();
}

int QMSZorBEWorkerState::Failed(const char* what, int again) {
  if (fail_count_ > 0) {
    LogError(LOG_QMF, "[{}] {} failed, timeout", kTag, what);
    fail_count_ = 0;
    return FAILED;
  }
  ++fail_count_;
  LogError(LOG_QMF, "[{}] {} failed, retry again", kTag, what);
  mach_.Pause(1);
  return again;
}

void QMSZorBEWaitingState::DoCleanUp() {
  std::lock_guard lock(mutex_);
  changed_.notify_all();
}

void QMSZorBEWaitingState::Accept(const MachSignal& signal) {
  std::lock_guard lock(mutex_);
  env_.pending_signal_ = signal.type;
  changed_.notify_one();
}
