#pragma once

#include <sys/types.h>

#include <boost/signals2/connection.hpp>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "backend/relay_info.h"
#include "base/base_obj.h"
#include "base/base_thread.h"
#include "base/identity.h"
#include "base/json.h"
#include "pipe/pipe_messages.h"

/// Sends queued wake-on-LAN requests until stopped.
class WakeOnLanSender : public CBaseThread {
 public:
  virtual void AddRequest(const std::string& ip, int port, const std::string& mac,
                          const std::string& subnet_mask) = 0;
};

/// How many sessions of each kind the back end's policy allows; 0 until it has said so.
struct SessionLimits {
  uint32_t remote = 0;
  uint32_t component = 0;
  uint32_t chat = 0;
  uint32_t file = 0;
};

/// What the back-end machine asks of the service's other parts.
///
/// main connects the real ones. A method that nobody overrides is a part that does not
/// exist. Calls come from the machine's threads and from GLOBAL_ASIO, never with a lock of
/// the machine held that a call back into it would need. The machine cannot end before they
/// return: long orders get threads of their own.
class PresenceLinks {
 public:
  virtual ~PresenceLinks() = default;

  // DBus::Service
  virtual void SetBackendConnected(bool) {}
  virtual void SetTeamName(const std::string&) {}
  virtual void SetTeamOwner(const std::string&) {}
  virtual void SetNotification(const std::string&) {}

  // DBus::NetworkManagerClient: its devices, and its "State" signal
  virtual std::vector<NetDev> GetDevices() { return {}; }
  virtual boost::signals2::connection ConnectNetworkState(std::function<void(unsigned)>) {
    return {};
  }

  // Systemd::ActiveSessionMonitor
  /// The user who works at the desktop; empty on the login screen.
  virtual std::string GetActiveUser() { return ""; }
  virtual uint64_t GetIdleTime() { return 0; }
  virtual void SetReportIdle(uint64_t /*seconds*/) {}
  virtual boost::signals2::connection ConnectUserChange(std::function<void(uid_t, uid_t)>) {
    return {};
  }

  // CControlManager
  /// `type`: PIPE_MSG_TYPE.
  virtual bool SendGUIText(int /*type*/, int /*cmd_id*/, const std::string&) { return false; }
  /// Stops the desktop program's pipe.
  virtual void StopGuiPipe() {}
  virtual void SendEvent(ObjEvent*, bool /*async*/) {}
  virtual void DisconnectAll(int /*reason*/) {}
  virtual void DisconnectSessions(const std::vector<int64_t>&, int /*reason*/) {}
  /// Stops every session.
  virtual void StopEnvMgr() {}
  virtual void ForceRestart() {}
  virtual bool IsRemoteControlEnabledForAll() { return true; }
  virtual void Redeploy(const std::string& /*code*/, bool /*reset*/, uint64_t /*team_id*/) {}

  // SessionMgr
  virtual int CountActiveSessions() { return 0; }
  virtual int CountRemoteSessions() { return 0; }
  virtual int CountFileSessions() { return 0; }
  virtual int CountChatSessions() { return 0; }
  virtual SessionLimits GetSessionLimits() { return {}; }
  virtual void SetSessionLimits(const SessionLimits&) {}

  // AutoUpdate, OneToMany, CWakeOnLanWrapper
  virtual void CheckAndDownload(bool /*skip_arm*/, bool /*if_enabled*/, bool /*if_due*/) {}
  virtual void ReportUpdateResult() {}
  virtual void HandleAction(const Json& /*commands*/) {}
  virtual void HandleSchedule(const Json& /*policy*/) {}
  virtual std::shared_ptr<WakeOnLanSender> CreateWakeOnLan() { return nullptr; }

  // RelayCommand
  virtual void Reconnect() {}
  virtual void Stop(bool /*restart*/) {}
  virtual void ShutdownRelay() {}
  /// The command link's relay, copied.
  virtual RelayInfo GetRelayInfo() { return {}; }
};
