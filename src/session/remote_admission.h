#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "base/boost_asio.h"
#include "envdata/env_data.h"
#include "session/admission_ack.h"
#include "session/admission_links.h"
#include "session/capabilities.h"
#include "session/permission_request.h"
#include "session/screen_lease.h"
#include "sessiontable/session.h"

/// A viewer who may see and operate the desktop, and whose session is to be started.
struct AdmittedSession {
  /// Holds the session's record and all that was negotiated; streams and flags are still unset.
  std::shared_ptr<CEnvData> env;
  /// Lives as long as the session does.
  std::unique_ptr<ScreenLease> screen;
};

/// Decides whether a viewer may open a remote session.
///
/// The viewer's channel calls Admit and, after AUTH_OK, Take. Several do so at once; what one
/// viewer negotiates is kept under its stream. Until the viewer has proven that it knows the
/// secret, its one record is read and nothing else happens.
class RemoteAdmission {
 public:
  RemoteAdmission(std::shared_ptr<AdmissionLinks> links, std::shared_ptr<BoostAsio> pool)
      : links_(std::move(links)), pool_(std::move(pool)) {}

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
  /// Asks the desktop user and completes the admission of a proven viewer.
  int Settle(const StreamPtr& stream, const RemoteRequest& request,
             const std::shared_ptr<Session>& session);
  int AskUser(const StreamPtr& stream, Session& session);
  void ReplaceOlderSession(const Session& session);
  void ShareEncoderProfile(uint32_t profile);

  const std::shared_ptr<AdmissionLinks> links_;
  const std::shared_ptr<BoostAsio> pool_;
  PermissionRequest permission_;

  std::mutex mutex_;  // guards admitted_
  std::map<const socket_stream_virtual*, AdmittedSession> admitted_;
};
