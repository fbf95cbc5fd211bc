#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "relay/session_admission.h"
#include "session/controller_links.h"
#include "sessiontable/session_links.h"

class CControlManager;
using WeakController = std::shared_ptr<std::weak_ptr<CControlManager>>;

/// The controller as the relay's links know it.
class ControllerDoor : public SessionAdmission {
 public:
  explicit ControllerDoor(WeakController controller) : controller_(std::move(controller)) {}

  void AuthCommand(const Stream& stream, const ZEPA_MSG& request) override;
  bool Serve(const Stream& stream, const ZEPA_MSG& request) override;

  /// Waits until all these calls have returned; false when the time runs out.
  bool WaitUntilEmpty(std::chrono::steady_clock::time_point deadline);

 private:
  /// The controller for one call. Null when it has gone.
  std::shared_ptr<CControlManager> Enter();
  void Leave();

  const WeakController controller_;
  std::mutex mutex_;  // guards calls_
  int calls_ = 0;
  std::condition_variable left_;
};

/// As the session table knows it: the service gives one to SessionMgr::SetLinks.
class ControllerSessionLinks : public SessionLinks {
 public:
  explicit ControllerSessionLinks(const std::shared_ptr<CControlManager>& controller);

  std::string AccessToken() override { return links_->AccessToken(); }
  int BackendState() override { return links_->BackendState(); }
  void SignalBackend(BackendSignal signal) override { links_->SignalBackend(signal); }
  bool HasCommandSession() override { return links_->HasCommandSession(); }

  void ForceRestart() override;
  void DisconnectAll(int reason) override;
  void EndSessions(SessionKind kind) override;
  void ApplyPermission(const SessionPermission& permission, int session) override;
  void BeginControl(int session) override;
  bool CanRedirectDevices(uint32_t usb_op) override;
  void SendDeviceRedirectionStatus(int64_t backend_id) override;
  void SetFileTransferControl(bool up, bool down, int session) override;

 private:
  const std::weak_ptr<CControlManager> controller_;
  const std::shared_ptr<ControllerLinks> links_;
};
