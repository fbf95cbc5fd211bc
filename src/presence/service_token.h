#pragma once

#include <atomic>
#include <memory>

#include "presence/be_state.h"

/// Gets the service token: the secret that viewers prove to know. In the on-demand edition it
/// is the share code that a person reads out to the technician.
class QMSZorBEStateBEServiceToken : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;

 private:
  enum { HAS_TOKEN = 13 };
  int Work() override { return GetServiceToken(); }
  int GetServiceToken();
  void PublishShareCode(const std::string& code);
};

/// Finds the team of the configured team code.
class QMSZorBEStateBECqms : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  bool Enter() override;
  int OnEvent(int code) override;

 private:
  enum { ASK_AGAIN = 103, TEAM_FOUND = 107 };
  int Work() override { return GetTeam(); }
  int GetTeam();
};

/// Takes the device out of its team and forgets all about it.
class QMSZorBEStateBERemoveStreamer : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  bool Enter() override;
  int OnEvent(int code) override;

 private:
  enum { REMOVED = 14 };
  int Work() override { return RemoveStreamer(); }
  int RemoveStreamer();
};
