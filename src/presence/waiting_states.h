#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>

#include "presence/be_state.h"

/// Finds the back end's host, then lets WAIT_LOGIN decide.
class QMSZorBEStateStart : public QMSZorBEState {
 public:
  using QMSZorBEState::QMSZorBEState;
  bool Enter() override;
  int OnEvent(int code) override;

 private:
  enum { READY = 2 };
};

/// Waits until the device may log in, and after a failure until it is time to try again.
class QMSZorBEStateBEWaitLogin : public QMSZorBEWaitingState {
 public:
  using QMSZorBEWaitingState::QMSZorBEWaitingState;
  int Redirect(int to) override;
  int OnEvent(int code) override;
  void OnSignal(MachSignal* signal) override;

 private:
  bool Leaving() const;
  void ReadCodes();
  void WaitForLoginSignal();
  /// False when the device was moved to another back end.
  bool ResolveServer();
  /// Logins that the back end ends one soon after the other need a back-off between them. The
  /// first one comes at once, since viewers wait for it.
  void Pace();
  /// False when the machine is to end.
  bool BackOff();

  std::optional<std::chrono::steady_clock::time_point> last_end_;  // of a login, by the back end
};

/// Rests until the next heartbeat or a signal.
class QMSZorBEStateWaitLogout : public QMSZorBEWaitingState {
 public:
  using QMSZorBEWaitingState::QMSZorBEWaitingState;
  int Redirect(int to) override;
  int OnEvent(int code) override;
  void OnSignal(MachSignal* signal) override;

 private:
  bool SignalPending() const;
  bool WaitUntil(std::chrono::steady_clock::time_point heartbeat);
  int NextState();
  /// False when none waits.
  bool TakePolicyUpdate();

  std::deque<uint64_t> policy_updates_;  // command bitmaps, one after the other; under mutex_
};

/// The end. May end the process too, which systemd then starts again.
class QMSZorBEStateExit : public QMSZorBEState {
 public:
  using QMSZorBEState::QMSZorBEState;
  bool Enter() override;
  int OnEvent(int code) override;
};
