#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "base/boost_asio.h"
#include "envdata/env_data.h"
#include "session/admission_ack.h"
#include "session/capabilities.h"
#include "session/controller_links.h"
#include "session/permission_request.h"
#include "session/screen_lease.h"
#include "sessiontable/command_msg.h"
#include "sessiontable/session.h"

/// A viewer who may see and operate the desktop, and whose session is to be started.
struct AdmittedSession {
  /// Holds the session's record and all that was negotiated; streams and flags are still unset.
  std::shared_ptr<CEnvData> env;
  /// Lives as long as the session does.
  std::unique_ptr<ScreenLease> screen;
};

/// The running sessions, as far as a viewer's admission concerns them. The controller of sessions
/// is the real one.
class RunningSessions {
 public:
  virtual ~RunningSessions() = default;

  virtual bool stopping() const = 0;
  virtual bool CanRedirectUsb() const = 0;
  /// Hands a viewer's command to every session, on this thread.
  virtual void HandleInAll(const CommandMsg& command) = 0;
  /// Ends one; false when it does not run.
  virtual bool StopEnvMgr(uint32_t session) = 0;
  /// The RMM session password was used.
  virtual void UpdateRmmSessionPwdTtl() = 0;
};

/// Decides whether a viewer may open a remote session.
///
/// The viewer's channel calls Admit and, after AUTH_OK, Take. Several do so at once; what one
/// viewer negotiates is kept under its stream. Until the viewer has proven that it knows the
/// secret, its one record is read and nothing else happens.
class RemoteAdmission {
 public:
  /// `on_screen_lost`: the display is gone for good. Any thread calls it, at any time.
  RemoteAdmission(std::shared_ptr<ControllerLinks> links, RunningSessions& sessions,
                  std::shared_ptr<BoostAsio> pool, std::function<void()> on_screen_lost)
      : links_(std::move(links)),
        sessions_(sessions),
        pool_(std::move(pool)),
        on_screen_lost_(std::move(on_screen_lost)) {}

  /// Answers the viewer and returns the AuthResult. Blocks while the desktop user is asked.
  /// After a refusal the viewer may send another request on the same channel.
  int Admit(const StreamPtr& stream, const ZEPA_MSG& message);
  /// What Admit left for this stream, once.
  AdmittedSession Take(const StreamPtr& stream);

  PermissionRequest& permission() { return permission_; }

 private:
  int Decide(const StreamPtr& stream, RemoteRequest& request, RemoteSessionAck* ack,
             AdmittedSession* admitted);
  /// Sets `rmm` when it was the RMM session's secret that the viewer proved to know.
  int CheckCredentials(const RemoteRequest& request, bool* rmm);
  int CheckCredential(const RemoteRequest& request, bool rmm);
  /// Asks the desktop user and gives a proven viewer his place, maybe that of his older session.
  int Settle(const StreamPtr& stream, const RemoteRequest& request, const ScreenLease& screen,
             const std::shared_ptr<Session>& session);
  int AskUser(const StreamPtr& stream, Session& session);
  void ShareEncoderProfile(uint32_t profile);

  const std::shared_ptr<ControllerLinks> links_;
  RunningSessions& sessions_;
  const std::shared_ptr<BoostAsio> pool_;
  const std::function<void()> on_screen_lost_;
  PermissionRequest permission_;

  std::mutex mutex_;  // guards admitted_
  std::map<const socket_stream_virtual*, AdmittedSession> admitted_;
};
