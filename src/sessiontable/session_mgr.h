#pragma once

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/strand.hpp>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/boost_asio.h"
#include "sessiontable/session.h"

/// The table of all sessions that the back end knows, each under a handle that is never 0 and
/// not given again while the session is here.
///
/// A session counts as "in use" once it is admitted and started; for the limits it counts from its
/// admission, since some viewers put the start off for ever. Handle and id 0 mean "no session"
/// everywhere. Never destroyed.
class SessionMgr {
 public:
  static SessionMgr& Instance();

  static constexpr int kFileReports = 8;  // that travel at once

  /// Both before the first session. The pool runs the sessions' timers and reports: one of its
  /// own keeps a back end that hangs from holding up the rest of the service. Up to kFileReports
  /// of its threads carry reports of files.
  void SetExecutor(std::shared_ptr<BoostAsio> pool);
  void SetLinks(std::shared_ptr<SessionLinks> links);

  std::shared_ptr<Session> CreateSession(int connection_type, SessionCategory category, int64_t id,
                                         std::string key, bool admitted, bool started);
  /// Ends the session, which blocks for its report, and takes it out.
  void DeleteSession(uint32_t handle);
  void DeleteSessionById(int64_t id);

  using SessionList = std::vector<std::shared_ptr<Session>>;
  SessionList Sessions() const;
  std::shared_ptr<Session> GetSession(uint32_t handle) const;
  std::shared_ptr<Session> FindSessionById(int64_t id) const;
  /// The newest remote session that was admitted for that account and device, until it has ended
  /// here; whether the back end knows of it does not matter.
  std::shared_ptr<Session> FindSessionByAccount(const std::string& qlid,
                                                const std::string& uuid) const;
  bool SetSessionId(uint32_t handle, int64_t id);
  int64_t GetSessionId(uint32_t handle) const;

  /// False also while the last one still reports its end.
  bool Empty() const { return Sessions().empty(); }
  uint64_t CountRemoteSessions() const { return Count(SessionKind::Remote); }
  uint64_t CountChatSessions() const { return Count(SessionKind::Chat); }
  uint64_t CountFileSessions() const { return Count(SessionKind::File); }
  uint64_t CountComponentSessions() const { return Count(SessionKind::Component); }
  /// Remote sessions, chats and file sessions, and the agent's component.
  uint64_t CountActiveSessions() const;

  /// Whether no further session of the kind is allowed, and the limit.
  using Limit = std::pair<bool, uint32_t>;
  Limit RemoteLimitReached() const { return Compare(SessionKind::Remote, remote_limit_); }
  Limit ChatLimitReached() const { return Compare(SessionKind::Chat, chat_limit_); }
  Limit FileLimitReached() const { return Compare(SessionKind::File, file_limit_); }
  Limit ComponentLimitReached() const { return Compare(SessionKind::Component, component_limit_); }

  /// Marks a remote session as admitted, unless that would be one too many. `replaced`, if any,
  /// makes room.
  bool AdmitRemoteSession(Session& session, const Session* replaced = nullptr);

  /// Of the started remote sessions, in the order of their handles.
  std::vector<int64_t> GetRemoteSessionIds() const;
  std::vector<std::string> GetRemoteSessionNames() const;
  /// Shows both lists on the bus.
  void PublishRemoteSessions();
  /// Shows on the bus that a chat or a file session has started or ended.
  void PublishChannel(const Session& session, bool started);

  /// Returns at once, so that files don't move at the back end's pace. Only when very many reports
  /// are on their way it waits, and when the back end hangs then too, this one is lost.
  void ReportFileTransfer(int64_t id, const FileTransferRecord& record);
  /// For a session that ends: until its own have arrived, a minute at most.
  void WaitForFileReports(int64_t id);
  /// The login is about to end: reports of files must not keep those of sessions' ends beyond it.
  void SetHaste(bool haste) { in_haste_ = haste; }

  /// While the table is closed, every limit is reached: the service is about to be replaced.
  void SetClosed(bool closed) { closed_ = closed; }

  // From the back end's policy; 0 until it came.
  std::atomic<uint32_t> remote_limit_ = 0;
  std::atomic<uint32_t> chat_limit_ = 0;
  std::atomic<uint32_t> file_limit_ = 0;
  std::atomic<uint32_t> component_limit_ = 0;

 private:
  SessionMgr();
  ~SessionMgr() = delete;

  std::shared_ptr<Session> Find(const std::function<bool(const Session&)>& wanted) const;
  uint64_t Count(SessionKind kind) const;
  Limit Compare(SessionKind kind, uint32_t limit, const Session* replaced = nullptr) const;

  mutable std::mutex mutex_;  // guards what follows; no session is called or released under it
  std::map<uint32_t, std::shared_ptr<Session>> sessions_;
  uint32_t next_handle_ = 1;
  std::shared_ptr<BoostAsio> pool_;
  /// They take turns in carrying reports of files.
  std::vector<boost::asio::strand<boost::asio::io_context::executor_type>> file_reports_;
  size_t next_file_report_ = 0;
  std::multiset<int64_t> waiting_reports_;  // of files, by the id of their session
  std::condition_variable report_sent_;
  bool reports_hang_ = false;  // no file waits before the next one has got through
  std::shared_ptr<SessionLinks> links_;

  std::atomic<bool> closed_ = false;
  std::atomic<bool> in_haste_ = false;
  std::mutex admission_mutex_;  // one remote session is counted and admitted at a time
  std::mutex publish_mutex_;    // lists reach the bus in the order in which they were read
};
