#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/base_obj.h"
#include "base/boost_asio.h"
#include "presence/presence_links.h"
#include "relay/session_admission.h"
#include "session/channel_admission.h"
#include "session/controller_links.h"
#include "session/desktop_programs.h"
#include "session/environment_mgr.h"
#include "session/log_upload.h"
#include "session/remote_admission.h"
#include "session/rmm_password.h"
#include "session/session_parts.h"

class ControllerDoor;

/// The parts that session control works with. Those left empty do not exist.
struct ControllerSetup {
  std::shared_ptr<ControllerLinks> links;
  SessionParts parts;
  std::shared_ptr<PreSessionChannels> channels;
  std::shared_ptr<UsbRedirection> usb;
};

/// The one controller of sessions: lets viewers in, keeps the list of running remote sessions
/// and reaches them for the rest of the service.
///
///   auto controller = std::make_shared<CControlManager>(GLOBAL_ASIO, std::move(setup));
///   controller->Start();   // from now on viewers are served
///   ...
///   controller->Stop();
///
/// Any thread may call anything. Sessions are called without a lock, on a copy of the list; so a
/// session that hangs holds up its caller only. Each session ends on a thread of its own, which
/// waits for the session's threads and then for the back end: those that ask for the end,
/// threads of the session among them, go on at once.
///
/// "session" is a handle of the session table; 0 means every session.
class CControlManager : public CBaseObj, public ViewerSessions, public RunningSessions {
 public:
  CControlManager(std::shared_ptr<BoostAsio> pool, ControllerSetup setup);
  /// Waits for the sessions that are still ending.
  ~CControlManager() override;

  void Start();
  /// Closes all channels and ends all sessions, for good. False when after 4 s one has not
  /// ended, or a thread of one is still busy.
  bool Stop();
  bool stopping() const override { return stopping_; }

  /// Starts the session of a viewer that was admitted on this stream.
  void RunRemoteSession(const StreamPtr& stream);
  /// False when there is no such session.
  bool StopEnvMgr(uint32_t session) override;
  void DisconnectAll(int reason) override;
  void DisconnectSessions(const std::vector<int64_t>& ids, int reason) override;
  void EndSessions(SessionKind kind);

  /// The end of a session waits for nothing that viewers have asked for.
  void PostEvent(ObjEvent* event, bool async) override;
  void HandleEvent(const ObjEvent* event) override;
  /// Queues an event without data for every session.
  void PostToAll(SessionEvent type);
  void HandleInAll(const CommandMsg& command) override;
  void PostToOthers(ObjEvent& event, bool queued, uint32_t session);
  void NotifySwitchMonitor();
  void RequestSyncKeyboardLocks();
  bool IsRemoteControlEnabledForAll() const override;
  void ApplyPermission(uint32_t session, const SessionPermission& permission);
  void SendDeviceRedirectionStatus(int64_t id);
  /// Runs `call(CEnvironmentMgr&)` for the session, or for every one, if it is running.
  template <typename Call>
  void ForSession(uint32_t session, Call&& call) const {
    for (const auto& environment : Environments())
      if ((session == 0 || environment->handle() == session) && environment->running())
        call(*environment);
  }
  /// The desktop program is told when the logs that the back end wants are on their way.
  void UploadLogs() override;
  void Redeploy(const std::string& code, bool reset, int64_t team_id) override;
  /// The data of the oldest session; null when there is none.
  std::shared_ptr<CEnvData> GetFirstSession() const;

  /// A request that came on a file-transfer channel of a remote session. False when nobody
  /// serves it.
  bool AddRemoteFTCRequest(int64_t session_id, int channel, const std::string& request,
                           const void* data, size_t size);

  const std::shared_ptr<ControllerLinks>& links() const { return setup_.links; }
  const std::shared_ptr<PreSessionChannels>& channels() const { return setup_.channels; }
  const std::shared_ptr<UsbRedirection>& usb() const { return setup_.usb; }
  RemoteAdmission& admission() { return admission_; }
  ChannelAdmission& channel_admission() { return channel_admission_; }
  DesktopPrograms& desktop() { return *desktop_; }
  LogUpload& log_upload() { return log_upload_; }
  bool CanRedirectUsb() const override { return setup_.usb && setup_.usb->IsInstalled(); }
  void UpdateRmmSessionPwdTtl() override { rmm_password_->UpdateRmmSessionPwdTtl(); }

 private:
  using EnvironmentPtr = std::shared_ptr<CEnvironmentMgr>;

  std::vector<EnvironmentPtr> Environments() const;
  EnvironmentPtr FindById(int64_t id) const;
  std::shared_ptr<Session> FindByKey(const std::string& key) const;
  bool HasRmmSession() const;
  /// Ends the sessions for which `wanted` holds. `reason`: tell their viewers first; below 0:
  /// don't.
  template <typename Wanted>
  bool End(Wanted&& wanted, int reason);
  /// The body of an ending session's thread.
  void EndSession(EnvironmentPtr environment, int reason);

  const std::shared_ptr<BoostAsio> pool_;
  const ControllerSetup setup_;
  /// For callbacks, which may outlive this object. Set by Start, before there can be any.
  const std::shared_ptr<std::weak_ptr<CControlManager>> self_;
  const std::shared_ptr<DesktopPrograms> desktop_;
  RemoteAdmission admission_;
  ChannelAdmission channel_admission_;
  LogUpload log_upload_;
  const std::shared_ptr<RmmPassword> rmm_password_;
  const std::shared_ptr<RemoteIdleMgr> idle_;
  std::shared_ptr<ControllerDoor> door_;  // as the relay's channels know this object

  std::atomic<bool> stopping_ = false;
  std::atomic<bool> left_behind_ = false;
  std::atomic<uint32_t> keyboard_lock_session_ = 0;  // whose viewer set the lock keys last

  mutable std::mutex mutex_;  // guards what follows; no session is called or released under it
  std::vector<EnvironmentPtr> environments_;  // oldest first
  int stopping_sessions_ = 0;                 // out of the list, with parts still to stop
  int ending_sessions_ = 0;                   // the same, and those the back end is being told of
  std::condition_variable ended_;             // with ending_sessions_
  std::vector<std::future<void>> endings_;
};
