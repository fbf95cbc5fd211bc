#pragma once

#include <functional>
#include <string>

#include "backend/relay_info.h"
#include "relay/cloud_channel.h"
#include "sessiontable/command_msg.h"

/// What admission asks of the back-end machine, the relay and the controller of sessions.
///
/// The controller makes an adapter with the real ones. A method that nobody overrides is a part
/// that does not exist. Calls come from the threads of the viewers' channels, with no lock held.
class AdmissionLinks {
 public:
  virtual ~AdmissionLinks() = default;

  // RelayCommand
  /// This host's key on the command link, to which every proof is bound. Never log it.
  virtual std::string RelayKey() { return ""; }

  // QMSZorBEMach
  /// The secret that viewers prove to know; empty while the device is not logged in.
  virtual std::string ServiceToken() { return ""; }
  /// The further proof that the machine read from the settings, "ReqPassword".
  virtual int RequiredPassword() { return 0; }
  /// 20200: `info` names a relay for the viewer. Blocks.
  virtual int GetRelayInfo(RelayInfo& /*info*/, const std::string& /*viewer_uuid*/) { return 0; }

  // CloudChannel
  /// See CloudChannel::Create.
  virtual bool StartChannel(const RelayInfo& info, std::function<bool()> on_setup) {
    return CloudChannel::Create(info, std::move(on_setup));
  }

  // CControlManager
  virtual bool Stopping() { return false; }
  virtual bool CanRedirectUsb() { return false; }
  /// 0 when the agent started the component.
  virtual int StartComponent(const std::string& /*request*/) { return 2; }
  /// Hands a viewer's command to every running session, on this thread.
  virtual void PostToAll(CommandMsg& /*command*/) {}
  /// Queues the end of a session, by its handle; false when it does not run.
  virtual bool PostExit(uint32_t /*session*/) { return false; }
  virtual void UpdateRmmSessionPwdTtl() {}
  /// The display is gone for good: queue the end of every session.
  virtual void PostScreenLost() {}
};
