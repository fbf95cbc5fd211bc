#pragma once

#include <cstdint>
#include <string>

#include "backend/machine_states.h"
#include "base/json.h"
#include "sessiontable/session_permission.h"

enum class SessionKind { Other, Remote, Chat, File, Component };

/// One report of a session to the back end. Zeros and empty texts from `item` on are not sent.
struct SessionReport {
  uint32_t category = 0;
  uint32_t option = 0;
  uint32_t progress = 0;
  uint32_t result = 0;
  std::string viewer_uuid;
  int64_t session_id = 0;
  std::string item;
  std::string amount;
  uint32_t uptime = 0;
  std::string viewer_user;
  std::string viewer_name;
  std::string host_user;
  std::string host_name;
};

struct SessionReportAnswer {
  int curl_result = 0;  // 28: the time ran out
  uint32_t http_status = 0;
  Json document;

  int result() const { return JsonToInt(JsonMember(document, "result")); }
};

/// What the session table asks of the service's other parts.
///
/// ServiceProcess sets the real ones before the first session. A method that nobody overrides is a
/// part that does not exist. Calls come from any thread, with no lock of the table held.
/// "session" is a handle of the table.
class SessionLinks {
 public:
  virtual ~SessionLinks() = default;

  /// Posts the report with the access token. Blocks for up to 25 s.
  virtual SessionReportAnswer SendReport(const SessionReport& report);

  // QMSZorBEMach
  virtual std::string AccessToken() { return ""; }
  virtual int BackendState() { return -1; }
  virtual void SignalBackend(BackendSignal) {}
  /// Whether a viewer uses a component that the agent runs.
  virtual bool HasCommandSession() { return false; }

  // CControlManager
  virtual void ForceRestart() {}
  virtual void DisconnectAll(int /*reason*/) {}
  /// The time allowed for a session is over, which ends all of its kind.
  virtual void EndSessions(SessionKind) {}
  /// What a remote session may do from now on. Waits until its viewer was told.
  virtual void ApplyPermission(const SessionPermission&, int /*session*/) {}
  /// The report of the start was answered, has failed, or takes too long. What the viewer of a
  /// remote session does at the desktop counts from now on, as far as his rights go.
  virtual void BeginControl(int /*session*/) {}
  virtual bool CanRedirectDevices(uint32_t /*usb_op*/) { return false; }
  virtual void SendDeviceRedirectionStatus(int64_t /*backend_id*/) {}

  // PreSession
  virtual void SetFileTransferControl(bool /*up*/, bool /*down*/, int /*session*/) {}
};
