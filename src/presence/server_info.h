#pragma once

#include "presence/backend_call.h"
#include "presence/be_state.h"

/// Tells the back end all about this device.
class QMSZorBEStateBEPutServInfo : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;
  /// Sends the description again, because another user sits at the desktop.
  static void Republish(QMSZorBEMach& mach);

 private:
  int Work() override { return InitHB(); }
  int InitHB();
  /// Under the machine's listing_mutex_, which also keeps the two keys that it reads and writes
  /// those of the last request.
  static int PutServInfo(QMSZorBEMach& mach, BackendCall& call);
};
