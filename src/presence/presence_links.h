#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/base_thread.h"
#include "base/json.h"
#include "relay/command_link.h"
#include "sessiontable/command_msg.h"

/// The running sessions of viewers. The controller of sessions is the real one.
class ViewerSessions {
 public:
  virtual ~ViewerSessions() = default;

  /// Ends everything that viewers have open, and tells them why, a DisconnectReason.
  virtual void DisconnectAll(int reason) = 0;
  /// The same for sessions given by the back end's ids.
  virtual void DisconnectSessions(const std::vector<int64_t>& ids, int reason) = 0;
  virtual bool IsRemoteControlEnabledForAll() const = 0;
  /// Sends the back end the logs that it has asked for; returns at once.
  virtual void UploadLogs() = 0;
  /// Enrols the device anew by another deployment code, and restarts the service; `team_id`: only
  /// while that is the device's team, 0: in any case. Blocks for two requests.
  virtual void Redeploy(const std::string& code, bool reset, int64_t team_id) = 0;
};

/// New versions of this software.
class SoftwareUpdates {
 public:
  virtual ~SoftwareUpdates() = default;

  // For the back-end machine
  /// Looks for a new version and installs it; returns at once. `if_enabled`, `if_due`: only then.
  virtual void CheckAndDownload(bool skip_arm, bool if_enabled, bool if_due) = 0;
  /// After a login: whether the last update succeeded.
  virtual void ReportUpdateResult() = 0;

  // For the desktop program, which goes to a new version step by step
  virtual bool CanAutoUpdate() = 0;
  /// False without an offer; `http_status` and `answer` say why.
  virtual bool CheckUpdate(int* http_status, Json* answer) = 0;
  /// A fresh directory that belongs to the user; empty on failure.
  virtual std::string CreateWorkDir(uint32_t uid) = 0;
  /// `offer`: the "data" of the answer.
  virtual std::string GetReleaseNotes(const Json& offer, const std::string& directory) = 0;
  /// Installs the file that the user downloaded. It lies in `directory`, which is removed then.
  virtual void InstallOffered(const std::string& file, const Json& offer,
                              const std::string& directory) = 0;
};

/// What the back end orders for all computers of a team. Both calls return at once.
class RemoteOrders {
 public:
  virtual ~RemoteOrders() = default;
  /// The "commands" of an answer or of a notification.
  virtual void HandleAction(const Json& commands) = 0;
  /// The "policy" of an answer.
  virtual void HandleSchedule(const Json& policy) = 0;
};

/// Sends queued wake-on-LAN requests until stopped.
class WakeOnLanSender : public CBaseThread {
 public:
  virtual void AddRequest(const std::string& ip, int port, const std::string& mac,
                          const std::string& subnet_mask) = 0;
};

/// The parts of the service that the back-end machine gives orders to. They outlive its work.
///
/// Calls come from the machine's threads and from its pool, never with a lock of the machine held
/// that a call back into it would need.
struct PresenceLinks {
  ViewerSessions* sessions = nullptr;
  CommandLink* relay = nullptr;

  // Null: this service doesn't have them.
  std::shared_ptr<SoftwareUpdates> updates;
  std::shared_ptr<RemoteOrders> orders;
  std::function<std::shared_ptr<WakeOnLanSender>()> make_wake_on_lan;
};
