#pragma once

#include "presence/be_state.h"

/// Tells the back end that the device is there, and does what its answer asks for.
class QMSZorBEStateBESendHBeat : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;

 private:
  enum { TAKEN = 7, NEW_LOGIN = 8, POLICY_CHANGED = 16 };
  int Work() override { return SendHeartbeat(); }
  int SendHeartbeat();
  void ShowNotification(const Json& notifications);
  void TakeInterval(const Json& interval);
  void UpdateWhenIdle();
};
