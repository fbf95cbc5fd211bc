#include "sessiontable/session_mgr.h"

#include <algorithm>
#include <boost/asio/post.hpp>

#include "base/logger.h"
#include "base/quit_flag.h"
#include "dbus/service.h"

namespace {
constexpr char kTag[] = "SessionMgr";
constexpr size_t kManyReports = 1000;
constexpr std::chrono::seconds kReportLimit{5};
// How long the end of a session waits for the reports of its files: for all of them, and for the
// next one to get through.
constexpr std::chrono::minutes kLongestWait{1};
constexpr std::chrono::seconds kNextReportLimit{10};
// When the service stops or logs out, there must be time left to report the end itself.
constexpr std::chrono::seconds kLastReportsLimit{2};
constexpr std::chrono::milliseconds kHastePoll{100};
}  // namespace

SessionMgr& SessionMgr::Instance() {
  static auto* const instance = new SessionMgr;
  return *instance;
}

SessionMgr::SessionMgr() : links_(std::make_shared<SessionLinks>()) {}

void SessionMgr::SetExecutor(std::shared_ptr<BoostAsio> pool) {
  std::lock_guard lock(mutex_);
  pool_.swap(pool);
  file_reports_.clear();
  waiting_reports_.clear();
  for (int i = 0; pool_ && i < kFileReports; ++i)
    file_reports_.push_back(boost::asio::make_strand(pool_->context()));
}

void SessionMgr::SetLinks(std::shared_ptr<SessionLinks> links) {
  std::lock_guard lock(mutex_);
  links_.swap(links);
}

std::shared_ptr<Session> SessionMgr::CreateSession(int connection_type, SessionCategory category,
                                                   int64_t id, std::string key, bool admitted,
                                                   bool started) {
  std::lock_guard lock(mutex_);
  while (next_handle_ == 0 || sessions_.contains(next_handle_)) ++next_handle_;
  const uint32_t handle = next_handle_++;
  auto session = std::make_shared<Session>(pool_, links_, connection_type, category, handle, id,
                                           std::move(key), admitted, started);
  sessions_.emplace(handle, session);
  return session;
}

void SessionMgr::DeleteSession(uint32_t handle) {
  auto session = GetSession(handle);
  if (!session) return;
  session->SetStarted(false);  // reads this table
  std::lock_guard lock(mutex_);
  sessions_.erase(handle);
}

void SessionMgr::DeleteSessionById(int64_t id) {
  if (auto session = FindSessionById(id)) DeleteSession(session->handle());
}

std::shared_ptr<Session> SessionMgr::GetSession(uint32_t handle) const {
  std::lock_guard lock(mutex_);
  const auto found = sessions_.find(handle);
  return found == sessions_.end() ? nullptr : found->second;
}

SessionMgr::SessionList SessionMgr::Sessions() const {
  SessionList list;
  std::lock_guard lock(mutex_);
  list.reserve(sessions_.size());
  for (const auto& [handle, session] : sessions_) list.push_back(session);
  return list;
}

std::shared_ptr<Session> SessionMgr::Find(const std::function<bool(const Session&)>& wanted) const {
  for (const auto& session : Sessions()) {
    if (wanted(*session)) return session;
  }
  return nullptr;
}

std::shared_ptr<Session> SessionMgr::FindSessionById(int64_t id) const {
  if (id == 0) return nullptr;
  return Find([id](const Session& session) { return session.id() == id; });
}

std::shared_ptr<Session> SessionMgr::FindSessionByAccount(const std::string& qlid,
                                                          const std::string& uuid) const {
  if (qlid.empty() || uuid.empty()) return nullptr;
  std::shared_ptr<Session> newest;
  for (const auto& session : Sessions()) {
    const ViewerInfo viewer = session->viewer();
    if (session->admitted() && session->IsRemoteSession() && viewer.qlid == qlid &&
        viewer.uuid == uuid)
      newest = session;
  }
  return newest;
}

bool SessionMgr::SetSessionId(uint32_t handle, int64_t id) {
  auto session = GetSession(handle);
  if (session) session->set_id(id);
  return session != nullptr;
}

int64_t SessionMgr::GetSessionId(uint32_t handle) const {
  auto session = GetSession(handle);
  return session ? session->id() : 0;
}

uint64_t SessionMgr::Count(SessionKind kind) const {
  uint64_t count = 0;
  for (const auto& session : Sessions()) {
    count += session->admitted() && session->started() && KindOf(session->category()) == kind;
  }
  return count;
}

SessionMgr::Limit SessionMgr::Compare(SessionKind kind, uint32_t limit,
                                      const Session* replaced) const {
  const SessionList all = Sessions();
  const auto admitted = std::count_if(all.begin(), all.end(), [=](const auto& session) {
    return session->admitted() && KindOf(session->category()) == kind && session.get() != replaced;
  });
  return {closed_ || admitted >= limit, limit};
}

bool SessionMgr::AdmitRemoteSession(Session& session, const Session* replaced) {
  std::lock_guard lock(admission_mutex_);
  if (Compare(SessionKind::Remote, remote_limit_, replaced).first) return false;
  session.SetAdmitted(true);
  return true;
}

uint64_t SessionMgr::CountActiveSessions() const {
  std::unique_lock lock(mutex_);
  auto links = links_;
  lock.unlock();
  return CountRemoteSessions() + CountChatSessions() + CountFileSessions() +
         (links->HasCommandSession() ? 1 : 0);
}

std::vector<int64_t> SessionMgr::GetRemoteSessionIds() const {
  std::vector<int64_t> ids;
  for (const auto& session : Sessions()) {
    if (session->started() && session->IsRemoteSession()) ids.push_back(session->id());
  }
  return ids;
}

std::vector<std::string> SessionMgr::GetRemoteSessionNames() const {
  std::vector<std::string> names;
  for (const auto& session : Sessions()) {
    if (session->started() && session->IsRemoteSession()) {
      names.push_back(session->viewer().display_name);
    }
  }
  return names;
}

void SessionMgr::PublishRemoteSessions() {
  std::lock_guard lock(publish_mutex_);
  DBus::Service::SetRemoteSessionClients(GetRemoteSessionNames());
  DBus::Service::SetRemoteSessionIds(GetRemoteSessionIds());
}

void SessionMgr::PublishChannel(const Session& session, bool started) {
  const SessionKind kind = KindOf(session.category());
  const auto show = [kind](const std::string& client, int64_t id) {
    const std::string text = id > 0 ? std::to_string(id) : "";
    const bool chat = kind == SessionKind::Chat;
    (chat ? DBus::Service::SetChatSessionClient : DBus::Service::SetFileSessionClient)(client);
    (chat ? DBus::Service::SetChatSessionId : DBus::Service::SetFileSessionId)(text);
  };
  if (!started && session.id() <= 0) return;  // it was never shown
  std::lock_guard lock(publish_mutex_);
  if (started && !session.started()) return;  // ended, and maybe published, meanwhile
  // There is room for one of each kind. The desktop's program ends the chat that was there last
  // when the place becomes empty.
  show(session.viewer().display_name, session.id());
  if (started) return;
  show("", 0);
  const auto other = Find([&](const Session& other) {
    return other.started() && other.id() > 0 && KindOf(other.category()) == kind;
  });
  if (other) show(other->viewer().display_name, other->id());
}

void SessionMgr::ReportFileTransfer(int64_t id, const FileTransferRecord& record) {
  auto session = FindSessionById(id);
  std::unique_lock lock(mutex_);
  if (!session || !pool_) return;
  if (reports_hang_ && waiting_reports_.size() >= kManyReports) {
    lock.unlock();
    return LogError(LOG_QMF, "[{}] SESSION ({}): too many reports wait, one of a file is lost",
                    kTag, id);
  }
  waiting_reports_.insert(id);
  auto& carrier = file_reports_[next_file_report_++ % file_reports_.size()];
  boost::asio::post(carrier, [this, id, session, record, &context = pool_->context()] {
    // A strand goes on with all that is queued when its pool stops.
    if (!context.stopped()) session->ReportFileTransfer(record);
    std::lock_guard lock(mutex_);
    waiting_reports_.extract(id);
    reports_hang_ = false;
    report_sent_.notify_all();
  });
  const auto has_room = [this] { return waiting_reports_.size() <= kManyReports; };
  if (!reports_hang_) reports_hang_ = !report_sent_.wait_for(lock, kReportLimit, has_room);
}

void SessionMgr::WaitForFileReports(int64_t id) {
  using std::chrono::steady_clock;
  std::unique_lock lock(mutex_);
  size_t late = waiting_reports_.count(id);
  const auto begin = steady_clock::now();
  auto last_sent = begin;
  while (late != 0 && !reports_hang_) {
    const bool haste = in_haste_ || g_QuitRequested;
    const auto now = steady_clock::now();
    if (now > begin + kLongestWait ||
        now > last_sent + (haste ? kLastReportsLimit : kNextReportLimit))
      break;
    report_sent_.wait_for(lock, kHastePoll);
    const size_t left = waiting_reports_.count(id);
    if (left < late && !haste) last_sent = steady_clock::now();
    late = left;
  }
  lock.unlock();
  if (late != 0)
    LogWarning(LOG_QMF, "[{}] SESSION ({}) ends before {} reports of its files", kTag, id, late);
}
