#pragma once

#include "presence/backend_call.h"
#include "presence/be_state.h"

/// Tells the back end all about this device.
class QMSZorBEStateBEPutServInfo : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;
  /// Sends the description again, unless the back end knows who sits at the desktop now.
  static void Republish(QMSZorBEMach& mach);

 private:
  enum { LISTED = 5, RMM_FORGOTTEN = 8, FORCE_LOGOFF = 14 };
  int Work() override { return InitHB(); }
  int InitHB();
  static int PutServInfo(QMSZorBEMach& mach, BackendCall& call);
};
