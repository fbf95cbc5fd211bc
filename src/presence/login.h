#pragma once

#include "presence/be_state.h"

class QMSZorBEStateBELogin : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;

 private:
  enum { LOGGED_IN = 4, REFUSED = 14 };
  int Work() override { return Login(); }
  int Login();
  /// For a device that was enrolled anew while it was online: it would be so twice.
  void TakeFormerIdOffline();
};

/// Takes the device off the back end's list of servers until the next login.
class QMSZorBEStateLogout : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  bool Enter() override;
  int OnEvent(int code) override;
  void OnSignal(MachSignal* signal) override;

 private:
  enum { LOGGED_OUT = 9 };
  int Work() override { return Logout(); }
  int Logout();
};
