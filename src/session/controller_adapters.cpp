#include "session/controller_adapters.h"

#include "base/logger.h"
#include "presence/be_mach.h"
#include "session/capabilities.h"
#include "session/channel_requests.h"
#include "session/control_manager.h"

// The door

std::shared_ptr<CControlManager> ControllerDoor::Enter() {
  std::lock_guard lock(mutex_);
  auto controller = controller_->lock();
  if (!controller) return nullptr;
  ++calls_;
  auto* const address = controller.get();
  return {address, [this, controller = std::move(controller)](CControlManager*) mutable {
            controller.reset();
            Leave();
          }};
}

void ControllerDoor::Leave() {
  std::lock_guard lock(mutex_);
  --calls_;
  left_.notify_all();
}

bool ControllerDoor::WaitUntilEmpty(std::chrono::steady_clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  return left_.wait_until(lock, deadline, [this] { return calls_ == 0; });
}

void ControllerDoor::AuthCommand(const Stream& stream, const ZEPA_MSG& request) {
  const auto controller = Enter();
  if (!controller) return;
  const auto start_component = [&controller](const std::string& component) {
    return controller->desktop().StartComponent(component);
  };
  ServeChannelRequest(*controller->links(), start_component, stream, request);
}

bool ControllerDoor::Serve(const Stream& stream, const ZEPA_MSG& request) {
  const auto controller = Enter();
  if (!controller) return false;
  ChannelAdmission& channels = controller->channel_admission();
  switch (request.type()) {
    case ZEPA_REMOTE_SESSION:
    case ZEPA_REMOTE_SESSION_2:
    case ZEPA_REMOTE_SESSION_3:
      if (controller->admission().Admit(stream, request) != AUTH_OK) return false;
      controller->RunRemoteSession(stream);
      return true;
    case ZEPA_CHAT_SESSION:
      channels.AuthChatSession(stream, request);
      return false;
    case ZEPA_FILE_SESSION:
      channels.AuthFileSession(stream, request);
      return false;
    case ZEPA_FILE_TRANSFER:
      channels.AuthFileTransferChannel(stream, request);
      return false;
    case ZEPA_USB:
      channels.AuthUsbOp(stream, request);
      return false;
    default:
      LogDebug(LOG_QMF, "[{}] Unknown channel type: {}", "CloudCH", request.type());
      return false;
  }
}

// The session table

ControllerSessionLinks::ControllerSessionLinks(const std::shared_ptr<CControlManager>& controller)
    : controller_(controller), links_(controller->links()) {}

void ControllerSessionLinks::ForceRestart() { links_->SignalBackend(PROSIG_SYS2BE_FORCE_RESTART); }

void ControllerSessionLinks::DisconnectAll(int reason) {
  if (auto controller = controller_.lock()) controller->DisconnectAll(reason);
}

void ControllerSessionLinks::EndSessions(SessionKind kind) {
  if (auto controller = controller_.lock()) controller->EndSessions(kind);
}

void ControllerSessionLinks::ApplyPermission(const SessionPermission& permission, int session) {
  if (auto controller = controller_.lock())
    controller->ApplyPermission(static_cast<uint32_t>(session), permission);
}

void ControllerSessionLinks::BeginControl(int session) {
  if (auto controller = controller_.lock()) {
    controller->ForSession(static_cast<uint32_t>(session),
                           [](CEnvironmentMgr& environment) { environment.BeginControl(); });
  }
}

bool ControllerSessionLinks::CanRedirectDevices(uint32_t usb_op) {
  auto controller = controller_.lock();
  const auto usb = controller ? controller->usb() : nullptr;
  return usb && ::CanRedirectDevices(usb_op, [&usb] { return usb->Start(); });
}

void ControllerSessionLinks::SendDeviceRedirectionStatus(int64_t backend_id) {
  if (auto controller = controller_.lock()) controller->SendDeviceRedirectionStatus(backend_id);
}

void ControllerSessionLinks::SetFileTransferControl(bool up, bool down, int session) {
  auto controller = controller_.lock();
  if (controller && controller->channels())
    controller->channels()->SetFileTransferControl(up, down, session);
}
