#pragma once

#include <atomic>
#include <boost/signals2/connection.hpp>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/base_obj.h"
#include "base/boost_asio.h"
#include "capture/cursor_transport.h"
#include "session/client_info.h"
#include "session/clipboard_sync.h"
#include "session/cmd_channel_receiver.h"
#include "session/controller_links.h"
#include "session/desktop_programs.h"
#include "session/remote_admission.h"
#include "session/remote_idle_mgr.h"
#include "session/session_chat.h"
#include "session/session_events.h"
#include "session/session_parts.h"
#include "session/socket_manager.h"
#include "transfer/cloud_file_stream_handler.h"

class ScreenMgr;

/// What all sessions share.
struct SessionServices {
  std::shared_ptr<ControllerLinks> links;
  std::shared_ptr<DesktopPrograms> desktop;
  std::shared_ptr<RemoteIdleMgr> idle;
  const SessionParts* parts = nullptr;  // outlives the session
  /// Hands an event to every other session; queued or at once.
  std::function<void(ObjEvent& event, bool queued)> post_to_others;
};

/// One remote session: makes its parts, starts them in their order, carries out the viewer's
/// commands, and takes everything down at the end.
///
/// The controller owns it and calls Start on the thread of the viewer's channel and HandleStop,
/// maybe while Start still runs, on a thread of its own. The parts report to it by events; the
/// controller, its parent, gets EVENT_EXIT when the session must end.
///
/// All parts are made before the first one starts, and stay until the destructor. So whoever
/// finds the session running may use them without a lock.
class CEnvironmentMgr : public CBaseObj {
 public:
  CEnvironmentMgr(CBaseObj* controller, std::shared_ptr<BoostAsio> pool, AdmittedSession admitted,
                  std::shared_ptr<socket_stream_virtual> client, SessionServices services);
  ~CEnvironmentMgr() override;

  /// False when a part failed; EVENT_EXIT is on its way then.
  bool Start();
  /// Stops all parts and closes the viewer's transport. False when a thread is still busy; it
  /// ends by itself. The back end is not told, since that may take long.
  bool HandleStop();
  /// Gives up the claim on the screen manager, after HandleStop. The last one to go gives the
  /// monitor its resolution back.
  void ReleaseScreen() { screen_.reset(); }

  const std::shared_ptr<CEnvData>& env() const { return env_; }
  const std::shared_ptr<Session>& session() const { return env_->session_; }
  uint32_t handle() const { return session()->handle(); }
  /// Whether the parts and streams, which Start makes, may be used.
  bool running() const { return phase_ == Phase::Running; }

  /// An exit does not wait behind all that the viewer has asked for: the controller queues it.
  void PostEvent(ObjEvent* event, bool async) override;
  void HandleEvent(const ObjEvent* event) override;
  void SwitchMonitorOfChildren();

  // To the viewer of a running session.
  /// Sends 64 bytes; at 0 and less the session ends.
  ssize_t SendCommand(const CommandMsg& command);
  /// Gives the viewer these rights and no others, and tells him.
  void ApplyPermission(const SessionPermission& permission);
  /// The viewer's rights are known, or nobody tells them in time. Carries out what he wanted at the
  /// desktop before that.
  void BeginControl();
  /// False: files are out of reach for a while, whatever the permission. Returns at once.
  void UpdateFileTransferStatus(bool enable);
  /// Takes the viewer's rights away, tells him why and closes his connection.
  void Dismiss(int reason);

  /// A request that came on one of the session's file-transfer channels.
  bool AddRemoteFTCAction(int channel, const std::string& request, const void* data, size_t size);

 private:
  enum class Phase { New, Running, Ended };
  /// As the viewer knows them; it shows why it can't transfer files.
  enum FileTransferState : uint32_t { ENABLE = 1, DISABLE = 2, WAIT_HB = 4, PRELOGIN = 5 };

  SessionContext Context();
  bool MakeParts();
  bool MakeDataParts();
  bool StartParts();
  void PrepareScreen();
  void SendMonitors(const std::shared_ptr<ScreenMgr>& screen);
  void StopParts();
  template <typename Thread>
  void StopThread(const std::shared_ptr<Thread>& thread);
  void PostExit();

  // Events
  void ChangeFps(int step);
  void SwitchMonitor(int32_t id);
  int32_t NextMonitor() const;
  void OnItemReceived(const std::string& name);
  std::string ItemPath(const std::string& name) const;
  void RemoveItem(const std::string& name);
  void SendStatus();
  void PostStatus();

  // client_commands.cpp
  void HandleClientCommand(const CommandMsg& command);
  void HandleClientRequest(const CommandMsg& command);
  void HandleControlRequest(const CommandMsg& command);
  /// Switches them off when the viewer turns out not to control the desktop.
  void SettleUnconfirmedSettings();
  void SwitchSetting(const char* setting, bool on, SessionEvent type, const char* signal);
  void PostToMedia(SessionEvent type, bool flag = false);
  void SetFps(const CommandMsg& command);
  void SetCursorBlending(const CommandMsg& command);
  void SetEncoderProfile(const CommandMsg& command);
  void SyncKeyboardLocks(uint32_t locks);
  void EnableCursorTransport(bool on);
  void Forward(const CommandMsg& command);
  void Reply(const CommandMsg& command, const char* error);

  // session_status.cpp
  /// Lets the viewer browse the desktop user's files, or nobody's, and tells him. One thread of a
  /// session at a time does so, and may wait for a slow viewer; for any other it returns at once.
  void ShareFiles();
  void ShareFilesAsTheyAre();
  void SetRights(const SessionPermission& permission);
  /// Tells the screen manager whether this viewer controls the desktop.
  void TellScreen();
  bool SendFileTransferState(FileTransferState state);
  bool HasHiddenFiles() const;
  void SendSessionID(int64_t id);

  // file_requests.cpp
  void MakeTransfers();
  void OnFileStreamRequest(std::string_view json);
  void OnNewSession(const Json& request);

  const std::shared_ptr<BoostAsio> pool_;
  const std::shared_ptr<CEnvData> env_;
  const std::shared_ptr<socket_stream_virtual> client_stream_;
  const SessionServices services_;
  std::unique_ptr<ScreenLease> screen_;

  std::atomic<Phase> phase_ = Phase::New;
  std::mutex start_mutex_;  // held by Start, and by HandleStop while it takes the parts down
  bool left_behind_ = false;
  std::atomic<bool> monitor_switched_ = false;  // before the parts could be told

  // The parts, null when the session has none.
  CSocketManager sockets_;
  std::shared_ptr<SessionInput> input_;
  std::shared_ptr<SessionMedia> media_;
  std::shared_ptr<CCmdChannelReceiver> cmd_receiver_;
  std::shared_ptr<CCmdChannelReceiver> cmd_receiver_relay_;  // beside one on the tunnel
  std::shared_ptr<CClientInfo> client_info_;
  std::shared_ptr<SessionDataChannel> data_;
  std::shared_ptr<SessionPrinter> printer_;
  std::shared_ptr<SessionClipboard> clipboard_;
  std::shared_ptr<SessionFiles> files_;
  std::shared_ptr<SessionDragDrop> drag_drop_;
  std::unique_ptr<ClipboardSync> clipboard_sync_;  // with a data channel
  SessionChat chat_;
  std::shared_ptr<socket_stream_virtual> file_stream_;
  std::shared_ptr<SessionTransfers> transfers_;
  std::shared_ptr<CCloudFileStreamHandler> file_requests_;  // with transfers
  boost::signals2::scoped_connection session_id_connection_;

  // Guards the two below. Held while such a request is carried out, so that none overtakes another.
  std::mutex control_mutex_;
  std::map<uint32_t, CommandMsg>
      control_requests_;  // the last of each kind, until rights are known
  // Switch off what the viewer himself has switched on before the back end gave him rights.
  std::map<std::string, std::function<void()>> unconfirmed_settings_;

  // Held while the screen manager is told: it keeps the newest word, and none of an ended session.
  std::mutex screen_mutex_;

  std::mutex cursor_mutex_;  // guards cursor_transport_
  std::shared_ptr<CursorTransport> cursor_transport_;
  std::atomic<bool> files_in_reach_ = true;
  std::atomic<int> file_changes_ = 0;  // calls of ShareFiles since it last came to an end
  std::atomic<FileTransferState> file_status_ = DISABLE;  // as the viewer was told
};
