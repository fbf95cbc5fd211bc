#pragma once

#include <memory>

#include "presence/be_mach.h"
#include "relay/relay_command.h"
#include "service/service_links.h"
#include "session/control_manager.h"

/// The parts that call each other. main makes them, in their order, and takes them down.
struct Parts {
  std::unique_ptr<QMSZorBEMach> backend;
  std::unique_ptr<RelayCommand> relay;
  std::shared_ptr<CControlManager> controller;
};

/// Each part declares what it needs of those above it; these classes lead the calls there.
/// What they don't override does not exist yet. The parts outlive all calls.

class LocalProgramLinks : public ServiceLinks {
 public:
  explicit LocalProgramLinks(Parts& parts) : parts_(parts) {}

  int BackendState() override;
  void SignalBackend(int signal) override;
  void Online() override;
  void Offline() override;
  void SetUserOffline(bool offline) override;
  void RequestOffline() override;
  std::string TeamName() override;
  std::string TeamOwner() override;
  int ComponentIndex() override;
  void SetComponent(int index, int status, const std::string& client) override;
  void SetComponentSession(const std::string& client, const std::string& id) override;
  bool GetTeam(const std::string& account, const std::string& password, Json* answer) override;
  bool UploadLogs(int reason) override;
  void GatherSystemInfo() override;
  void UpdateRmmCode() override;
  void UpdateRmmSessionPwdTtl() override;
  void DisconnectAll(int reason) override;
  void SetGuiReady(bool ready) override;
  void SetPermissionResponse(int answer) override;
  void HandleChatTranscript(const std::string& session, const std::string& path) override;
  void SendEvent(ObjEvent* event, bool async) override;
  void ApplyBlankScreen() override;
  void ApplyLockKbms() override;

 private:
  Parts& parts_;
};

class BackendLinks : public PresenceLinks {
 public:
  explicit BackendLinks(Parts& parts) : parts_(parts) {}

  void SetBackendConnected(bool connected) override;
  void SetTeamName(const std::string& name) override;
  void SetTeamOwner(const std::string& owner) override;
  void SetNotification(const std::string& text) override;

  std::vector<NetDev> GetDevices() override;
  boost::signals2::connection ConnectNetworkState(std::function<void(unsigned)> slot) override;

  std::string GetActiveUser() override;
  uint64_t GetIdleTime() override;
  void SetReportIdle(uint64_t seconds) override;
  boost::signals2::connection ConnectUserChange(std::function<void(uid_t, uid_t)> slot) override;

  bool SendGUIText(int type, int cmd_id, const std::string& text) override;
  void StopGuiPipe() override;
  void SendEvent(ObjEvent* event, bool async) override;
  void DisconnectAll(int reason) override;
  void DisconnectSessions(const std::vector<int64_t>& ids, int reason) override;
  void StopEnvMgr() override;
  void ForceRestart() override;
  bool IsRemoteControlEnabledForAll() override;
  void Redeploy(const std::string& code, bool reset, uint64_t team_id) override;

  int CountActiveSessions() override;
  int CountRemoteSessions() override;
  int CountFileSessions() override;
  int CountChatSessions() override;
  SessionLimits GetSessionLimits() override;
  void SetSessionLimits(const SessionLimits& limits) override;

  void Reconnect() override;
  void Stop(bool restart) override;
  void ShutdownRelay() override;
  RelayInfo GetRelayInfo() override;

 private:
  Parts& parts_;
};

class RelayLinks : public RelayBackend {
 public:
  explicit RelayLinks(Parts& parts) : parts_(parts) {}

  int GetRelayInfo(RelayInfo& info) override;
  bool InternetReachable() override;
  void SetRelayConnected(bool connected) override;
  int State() override;
  void DeliverPolicyUpdate(uint64_t command_bitmap) override;
  void HandleAction(const Json& commands) override;

 private:
  Parts& parts_;
};

class SessionControlLinks : public ControllerLinks {
 public:
  explicit SessionControlLinks(Parts& parts) : parts_(parts) {}

  int BackendState() override;
  void SignalBackend(int signal) override;
  void RequestOffline() override;
  std::string AccessToken() override;
  std::string ServiceToken() override;
  int RequiredPassword() override;
  int64_t TeamId() override;
  int GetRelayInfo(RelayInfo& info, const std::string& viewer_uuid) override;
  Component GetComponent() override;
  void ResetComponent() override;
  bool HasCommandSession() override;
  std::string RelayKey() override;
  bool LaunchChat() override;

 private:
  Parts& parts_;
};
