#pragma once

#include <cstdint>
#include <string>

#include "base/base_obj.h"
#include "base/json.h"

/// What the local programs can ask of the service's parts.
///
/// main connects the real ones. A method that nobody overrides is a part that does not
/// exist. Calls come from the pipes' threads and from the thread of the utility's requests.
class ServiceLinks {
 public:
  virtual ~ServiceLinks() = default;

  // QMSZorBEMach
  static constexpr int kNoBackend = -1;
  /// The machine's state, or kNoBackend.
  virtual int BackendState() { return kNoBackend; }
  virtual void SignalBackend(int /*signal*/) {}
  virtual void Online() {}
  virtual void Offline() {}
  /// The desktop user wants the service offline.
  virtual void SetUserOffline(bool) {}
  /// WAIT_LOGOUT is to go on to LOGOUT.
  virtual void RequestOffline() {}
  virtual std::string TeamName() { return ""; }
  virtual std::string TeamOwner() { return ""; }

  /// The component that the agent runs for a viewer; index 0: none.
  virtual int ComponentIndex() { return 0; }
  virtual void SetComponent(int /*index*/, int /*status*/, const std::string& /*client*/) {}
  virtual void SetComponentSession(const std::string& /*client*/, const std::string& /*id*/) {}

  // CBackendApi
  /// Asks for the account's team; false without an answer of HTTP 200.
  virtual bool GetTeam(const std::string& /*account*/, const std::string& /*password*/,
                       Json* /*answer*/) {
    return false;
  }

  // CControlManager
  virtual bool UploadLogs(int /*reason*/) { return false; }
  virtual void GatherSystemInfo() {}
  virtual void UpdateRmmCode() {}
  virtual void UpdateRmmSessionPwdTtl() {}
  virtual void DisconnectAll(int /*reason*/) {}
  virtual void SetGuiReady(bool) {}
  virtual void SetPermissionResponse(int /*answer*/) {}
  virtual void HandleChatTranscript(const std::string& /*session*/, const std::string& /*path*/) {}
  virtual void SendEvent(ObjEvent* /*event*/, bool /*async*/) {}

  // ScreenMgr: take up a changed setting now
  virtual void ApplyBlankScreen() {}
  virtual void ApplyLockKbms() {}

  // PreSession
  virtual int CountChatSessions() { return 0; }
  virtual void CloseChats(int /*reason*/) {}
  virtual void StopAllChats() {}
  virtual void SendChatMessage(const std::string& /*session*/, const std::string& /*text*/) {}
  virtual void DisconnectChatById(const std::string& /*session*/, int /*reason*/) {}

  // AutoUpdate
  virtual bool CanAutoUpdate() { return false; }
  virtual bool CheckUpdate(int* /*http_status*/, Json* /*answer*/) { return false; }
  /// A fresh directory that belongs to the user; empty on failure.
  virtual std::string CreateWorkDir(uint32_t /*uid*/) { return ""; }
  virtual std::string GetReleaseNotes(const Json& /*data*/, const std::string& /*directory*/) {
    return "";
  }
  virtual void InstallUpdate(const std::string& /*package*/, const std::string& /*version*/,
                             const std::string& /*directory*/) {}
};
