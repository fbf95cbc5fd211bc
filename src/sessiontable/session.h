#pragma once

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "base/boost_asio.h"
#include "base/json.h"
#include "base/timer.h"
#include "sessiontable/session_links.h"
#include "sessiontable/session_permission.h"

/// The back end's numbers for kinds of sessions. RMM: admitted by the RMM session password.
enum SessionCategory : int {
  SESSION_REMOTE = 3,
  SESSION_REMOTE_KIV = 8,  // in the on-demand edition
  SESSION_REMOTE_RMM = 9,
  SESSION_REMOTE_RMM_KIV = 10,
  SESSION_FILE = 13,
  SESSION_CHAT = 14,
  SESSION_FILE_RMM = 15,
  SESSION_CHAT_RMM = 16,
  SESSION_COMPONENT = 17,
  SESSION_COMPONENT_RMM = 18,
};
SessionKind KindOf(SessionCategory category);

enum SessionProgress : uint32_t { PROGRESS_START = 1, PROGRESS_STOP = 2, PROGRESS_UPDATE = 3 };

/// Of ViewerInfo::feature_options: the file browser shows hidden files.
constexpr int64_t kHiddenFilesOption = 0x80000;

/// What a viewer told of itself and wishes of the session.
struct ViewerInfo {
  std::string computer_name;
  std::string display_name;  // shown to the desktop user
  std::string qlid;          // its account
  std::string uuid;          // its device
  std::string version;
  uint16_t type = 0;
  uint32_t optional_features = 0;  // as asked for, FeatureOptions
  uint32_t accepted_features = 0;
  int64_t feature_options = 0;  // bit 12: 4:4:4 video
  int64_t feature_version = 0;
  bool ack_with_json = false;
  bool multi_session = false;
  bool file64 = false;
  bool file_cp = false;
  bool file_drag = false;
  bool multi_video_stream = false;
  bool multi_video_type = false;
  bool hide_bubble = false;
  bool remote_usb = false;
  uint32_t pp_config = 0;
  uint32_t encoder_profile = 0;
  uint32_t usb_op = 0;
  std::string permission_token;

  /// The computer account that the viewer logs in with, until that was checked. Never log it.
  struct Account {
    std::string user;
    std::string password;
    std::string domain;
  } account;

  /// Where there is no display name, the account's or the computer's takes its place.
  void CompleteDisplayName();
};

/// The record of a chat that the back end wants to keep.
struct ChatTranscript {
  std::string url;   // where it is uploaded; empty: none is wanted
  std::string path;  // where the chat window will write it; empty: no window has to
  bool requested = false;
  bool uploaded = false;
  std::string copy;  // the service's own, with all that windows have written
};

/// A finished or cancelled transfer of one file.
struct FileTransferRecord {
  int direction = 0;  // 1: upload, 2: download
  int result = 0;     // 1: complete, 2: cancelled
  std::string path;
  uint64_t size = 0;
  uint64_t missing = 0;  // bytes that were not transferred
};

struct PrintLogRecord {
  int result = 0;  // 1: sent to the viewer, 2: failed
  std::string name;
};

/// A new secret for Session::key.
std::string MakeSessionKey();

/// One session of a viewer as the back end knows it: a remote session, a chat or a file session.
///
/// Reports its start, its end and, in between, that it goes on; the answers carry the session's
/// id, its permissions and commands for the service. Reports of one session follow each other,
/// and block the caller for up to 25 s when the back end hangs. SessionMgr makes the sessions;
/// everybody else may hold one as long as it likes. All operations are thread-safe.
class Session : public std::enable_shared_from_this<Session> {
 public:
  Session(std::shared_ptr<BoostAsio> pool, std::shared_ptr<SessionLinks> links, int connection_type,
          SessionCategory category, uint32_t handle, int64_t id, std::string key, bool admitted,
          bool started);
  /// Ends the session if nobody did.
  virtual ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  uint32_t handle() const { return handle_; }  // never 0
  int64_t id() const { return id_; }           // the back end's; 0 until it gave one
  void set_id(int64_t id) { id_ = id; }
  int connection_type() const { return connection_type_; }
  SessionCategory category() const { return category_; }
  bool IsRemoteSession() const { return KindOf(category_) == SessionKind::Remote; }
  bool IsRmmRemoteSession() const;

  ViewerInfo viewer() const;
  template <typename Change>
  void UpdateViewer(Change&& change) {
    std::lock_guard lock(mutex_);
    std::forward<Change>(change)(viewer_);
  }
  /// The secret with which the viewer attaches further channels to this session. Never log it.
  const std::string& key() const { return key_; }
  /// The service token, which the on-demand edition reports with the start.
  void set_start_token(std::string token);
  ChatTranscript transcript() const;
  template <typename Change>
  void UpdateTranscript(Change&& change) {
    std::lock_guard lock(mutex_);
    std::forward<Change>(change)(transcript_);
  }
  SessionPermission permission() const;
  /// Now or earlier: a transfer that has begun goes on when the right is withdrawn.
  bool had_file_right() const { return had_file_right_; }
  int redirection_mode() const { return redirection_mode_; }
  /// Whether the viewer may lend this host its USB devices, such as a keyboard.
  bool MayLendDevices() const;

  bool admitted() const { return admitted_; }
  bool started() const { return started_; }
  void SetAdmitted(bool admitted) { admitted_ = admitted; }
  /// Reports the start or the end, once each.
  void SetStarted(bool started);
  /// These report on the session pool, so that a back end that hangs doesn't hold the caller up.
  void PostStart();
  void PostRemotePrintLog(PrintLogRecord record);
  /// Whole seconds from creation to now or to the end, at least 1.
  int64_t GetDuration() const;

  /// The three return whether the back end accepted the report.
  bool ReportFileTransfer(const FileTransferRecord& record);
  bool ReportRemotePrintLog(const PrintLogRecord& record);
  bool ReportChatTranscript();

  /// Fires with the back end's id once it is known, on the reporting thread.
  boost::signals2::signal<void(int64_t)> id_signal_;

 private:
  using Clock = std::chrono::steady_clock;

  int Report(SessionProgress progress);
  SessionReport DescribeProgress(SessionProgress progress) const;
  SessionReport Describe(uint32_t category, uint32_t option) const;
  SessionReportAnswer Send(const SessionReport& report);
  void TakeAnswer(SessionProgress progress, const Json& answer);
  void Publish(SessionProgress progress) const;
  /// The desktop's user sees who has control, whatever the back end says of him.
  void BeginControl() const;
  void LogReport(SessionProgress progress, int result) const;
  uint32_t TransferOption(int direction) const;

  /// Runs `handler` after the time, if the session still lives and the timer was not set anew.
  void Arm(Timer& timer, uint64_t seconds, void (Session::*handler)());
  void OnReportTimer();
  void OnMaxDurationTimer();

  // session_commands.cpp
  bool HandleCommands(const Json& answer);
  bool ForceLogoff();
  bool ApplyPermission(const Json& answer);
  void ApplyToRemoteSession(const SessionPermission& permission);
  void ApplyToFileSession();

  const std::shared_ptr<BoostAsio> pool_;
  const std::shared_ptr<SessionLinks> links_;
  const int connection_type_;
  const uint32_t handle_;
  const Clock::time_point created_ = Clock::now();
  const SessionCategory category_;
  const std::string key_;
  std::atomic<int64_t> id_;
  std::atomic<bool> admitted_;
  std::atomic<bool> started_;
  std::atomic<bool> had_file_right_ = false;
  std::atomic<int> redirection_mode_ = 0;

  std::mutex report_mutex_;  // one start, update or end report at a time; guards announced_
  bool announced_;           // the back end was told of the start

  mutable std::mutex mutex_;  // guards what follows; never held during a request or a call out
  Clock::time_point ended_;
  ViewerInfo viewer_;
  std::string start_token_;
  ChatTranscript transcript_;
  SessionPermission permission_;
  bool over_ = false;  // a start that comes late is none
  uint64_t interval_ = 300;
  uint64_t max_duration_ = 0;  // 0: no limit
  Timer report_timer_;
  Timer max_duration_timer_;
};
