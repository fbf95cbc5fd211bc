#pragma once

#include <condition_variable>
#include <future>
#include <mutex>
#include <string>

#include "base/finite_mach.h"
#include "base/logger.h"
#include "presence/be_mach.h"

inline constexpr char kTag[] = "BE_FSM";

/// One state of the back-end machine.
class QMSZorBEState : public MachState {
 public:
  QMSZorBEState(const char* name, QMSZorBEMach& mach, int fallback)
      : MachState(name, &mach, fallback), mach_(mach), env_(mach.env_) {}
  void DoCleanUp() override {}

 protected:
  /// For a code that the state does not know: logs it and returns `next`.
  int Unhandled(spdlog::level::level_enum level, const char* text, int code, int next) const;
  /// Back to WAIT_LOGIN, which tries again by itself.
  int RetryLater();
  /// To WAIT_LOGIN, because the back end has called the login expired.
  int LogInAgain();
  /// Carries out the back end's command to forget the RMM enrolment.
  void ForgetRmm();
  /// For sessions that were told to end: their last reports still need the login.
  void AwaitSessionsEnd() const;
  void LogIgnored(const MachSignal& signal) const;

  QMSZorBEMach& mach_;
  QMSZorBEEnvData& env_;
};

/// A state that asks the back end something, on a thread of its own for each entry.
class QMSZorBEWorkerState : public QMSZorBEState {
 public:
  using QMSZorBEState::QMSZorBEState;
  bool Enter() override;
  void OnSignal(MachSignal* signal) override;
  /// Waits for the worker.
  void DoCleanUp() override;

 protected:
  /// Codes that any worker may end with. Each state adds its own, some under the same number.
  enum { FAILED = 0, RETRY = 1, LOGIN_EXPIRED = 3 };

  /// The worker's body. Returns the one code that it ends with.
  virtual int Work() = 0;
  /// The code for a failed request: the first in a row is tried again after a second, the
  /// second gives up.
  int Failed(const char* what, int again = RETRY);

  std::atomic<int> fail_count_ = 0;

 private:
  std::future<void> worker_;
};

/// A state that sleeps until a signal comes.
class QMSZorBEWaitingState : public QMSZorBEState {
 public:
  using QMSZorBEState::QMSZorBEState;
  bool Enter() override { return true; }
  /// Wakes the waiter, for it to look again at what it waits for.
  void DoCleanUp() override;

 protected:
  void Accept(const MachSignal& signal);

  std::mutex mutex_;  // makes changes of pending_signal_ and their waiter meet
  std::condition_variable changed_;
};
