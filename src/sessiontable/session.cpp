#include "sessiontable/session.h"

#include <algorithm>
#include <boost/asio/post.hpp>
#include <exception>

#include "backend/backend_api.h"
#include "backend/backend_host.h"
#include "backend/reports.h"
#include "backend/results.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "sessiontable/session_mgr.h"

namespace {

using std::chrono::duration_cast;
using std::chrono::microseconds;
using std::chrono::seconds;

constexpr char kTag[] = "SessionMgr";
constexpr int kApiSession = 32;  // in the statistics of back-end calls
constexpr uint64_t kLongestWait = 365 * 24 * 3600;
constexpr seconds kControlLimit{8};  // a viewer takes a longer wait for a broken session

// Categories of single reports
constexpr uint32_t kFileTransfer = 1;
constexpr uint32_t kLargeFileTransfer = 19;  // counts MiB
constexpr uint32_t kChatTranscript = 36;
constexpr uint32_t kRemotePrint = 51;
constexpr uint64_t kLargeFile = 2147483647;

constexpr uint32_t kReportNames = 0x800000;  // of the viewer's features
constexpr uint16_t kUnknownViewer = 0xFFFF;
constexpr uint16_t kUnknownViewerReported = 8;

}  // namespace

SessionKind KindOf(SessionCategory category) {
  switch (category) {
    case SESSION_REMOTE:
    case SESSION_REMOTE_KIV:
    case SESSION_REMOTE_RMM:
    case SESSION_REMOTE_RMM_KIV:
      return SessionKind::Remote;
    case SESSION_FILE:
    case SESSION_FILE_RMM:
      return SessionKind::File;
    case SESSION_CHAT:
    case SESSION_CHAT_RMM:
      return SessionKind::Chat;
    case SESSION_COMPONENT:
    case SESSION_COMPONENT_RMM:
      return SessionKind::Component;
  }
  return SessionKind::Other;
}

std::string MakeSessionKey() {
  return RandomString(20, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/");
}

void ViewerInfo::CompleteDisplayName() {
  if (display_name.empty()) display_name = qlid.empty() ? computer_name : qlid;
}

SessionReportAnswer SessionLinks::SendReport(const SessionReport& report) {
  SessionReportAnswer answer;
  answer.curl_result =
      CBackendApi(AccessToken())
          .ReportSessionLog(answer.http_status, answer.document, report.category, report.option,
                            report.progress, report.result, UriEscape(report.viewer_uuid),
                            GetServerUUID(), report.item, report.amount, report.session_id,
                            report.uptime, report.viewer_user, report.viewer_name, report.host_user,
                            report.host_name);
  return answer;
}

Session::Session(std::shared_ptr<BoostAsio> pool, std::shared_ptr<SessionLinks> links,
                 int connection_type, SessionCategory category, uint32_t handle, int64_t id,
                 std::string key, bool admitted, bool started)
    : pool_(std::move(pool)),
      links_(std::move(links)),
      connection_type_(connection_type),
      handle_(handle),
      category_(category),
      key_(std::move(key)),
      id_(id),
      admitted_(admitted),
      started_(started),
      announced_(started),
      ended_(created_),
      report_timer_(*pool_),
      max_duration_timer_(*pool_) {}

Session::~Session() {
  try {
    SetStarted(false);
  } catch (const std::exception& error) {
    LogError(LOG_QMF, "[{}] SESSION ({}): {}", kTag, id_.load(), error.what());
  }
}

bool Session::IsRmmRemoteSession() const {
  return category_ == SESSION_REMOTE_RMM || category_ == SESSION_REMOTE_RMM_KIV;
}

ViewerInfo Session::viewer() const {
  std::lock_guard lock(mutex_);
  return viewer_;
}

void Session::set_start_token(std::string token) {
  std::lock_guard lock(mutex_);
  start_token_ = std::move(token);
}

ChatTranscript Session::transcript() const {
  std::lock_guard lock(mutex_);
  return transcript_;
}

SessionPermission Session::permission() const {
  std::lock_guard lock(mutex_);
  return permission_;
}

void Session::PostStart() {
  boost::asio::post(pool_->context(), [weak = weak_from_this()] {
    if (auto live = weak.lock()) live->SetStarted(true);
  });
  RunLater(*pool_, kControlLimit, [weak = weak_from_this()] {
    if (const auto live = weak.lock(); live && live->id() == 0) live->BeginControl();
  });
}

void Session::PostRemotePrintLog(PrintLogRecord record) {
  boost::asio::post(pool_->context(), [self = shared_from_this(), record = std::move(record)] {
    self->ReportRemotePrintLog(record);
  });
}

void Session::SetStarted(bool started) {
  {
    std::lock_guard lock(mutex_);
    if (!started) {
      over_ = true;
      admitted_ = false;
    }
    if (started_ == started || (started && over_)) return;
    started_ = started;
    if (started) {
      if (viewer_.type == kUnknownViewer) viewer_.type = kUnknownViewerReported;
    } else {
      ended_ = Clock::now();
      report_timer_.Cancel();
      max_duration_timer_.Cancel();
    }
  }
  if (!started && IsRemoteSession()) Publish(PROGRESS_STOP);  // the report before may still hang
  Report(started ? PROGRESS_START : PROGRESS_STOP);
  if (started) BeginControl();
}

void Session::BeginControl() const {
  if (IsRemoteSession()) Publish(PROGRESS_START);
  links_->BeginControl(static_cast<int>(handle_));
}

int64_t Session::GetDuration() const {
  Clock::time_point end = Clock::now();
  std::lock_guard lock(mutex_);
  if (!started_ && ended_ > created_) end = ended_;
  return std::max<int64_t>(1, duration_cast<seconds>(end - created_).count());
}

SessionReport Session::Describe(uint32_t category, uint32_t option) const {
  return {.category = category,
          .option = option,
          .progress = PROGRESS_STOP,
          .viewer_uuid = viewer().uuid,
          .session_id = id_,
          .uptime = static_cast<uint32_t>(GetDuration())};
}

SessionReport Session::DescribeProgress(SessionProgress progress) const {
  SessionReport report = Describe(category_, connection_type_);
  report.progress = progress;
  report.result = progress == PROGRESS_STOP ? 1 : 0;
  std::lock_guard lock(mutex_);
  if (progress == PROGRESS_START && IsKivEdition()) report.item = start_token_;
  if (IsRemoteSession() || viewer_.optional_features & kReportNames) {
    report.viewer_user = viewer_.qlid;
    report.viewer_name = viewer_.computer_name;
    report.host_user = InstallSetting("FallbackAccount");
    report.host_name = GetComputerName();
  }
  return report;
}

SessionReportAnswer Session::Send(const SessionReport& report) {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto second = duration_cast<seconds>(now);
  SessionReportAnswer answer = links_->SendReport(report);
  ReportApiError(kApiSession, second.count(), duration_cast<microseconds>(now - second).count(),
                 static_cast<int>(answer.http_status), answer.result());
  return answer;
}

int Session::Report(SessionProgress progress) {
  SessionReportAnswer answer;
  {
    // An end waits for the start's answer, or the back end would never learn which session
    // it was that ended.
    std::lock_guard one_report(report_mutex_);
    const bool wanted = progress == PROGRESS_STOP ? announced_ : started_.load();
    if (!wanted) return 0;
    announced_ = progress != PROGRESS_STOP;
    if (progress == PROGRESS_STOP) {
      Publish(progress);  // the back end may take its time
      SessionMgr::Instance().WaitForFileReports(id_);
    }
    answer = Send(DescribeProgress(progress));
    if (answer.curl_result == kCurlTimeout) {
      LogInfo(LOG_QMF, "[{}] Session ({}) report timeout, progress = {}", kTag, id_.load(),
              static_cast<int>(progress));
    }
    if (progress != PROGRESS_STOP) TakeAnswer(progress, answer.document);
  }

  const int result = answer.result();
  if (progress == PROGRESS_STOP) {
    LogReport(progress, result);
    return result;
  }
  if (progress == PROGRESS_START && result != kBackendSuccess) {
    LogReport(progress, result);
    return result;
  }
  if (progress == PROGRESS_START) {
    id_signal_(id_);
    Publish(progress);
  }
  LogReport(progress, result);
  if (!started_) return result;  // ended meanwhile: there is nothing left to control
  if (KindOf(category_) == SessionKind::Remote || KindOf(category_) == SessionKind::File) {
    ApplyPermission(answer.document);
  }
  HandleCommands(answer.document);
  return result;
}

void Session::TakeAnswer(SessionProgress progress, const Json& answer) {
  const bool accepted = JsonToInt(JsonMember(answer, "result")) == kBackendSuccess;
  const Json& session = JsonMember(JsonMember(answer, "data"), "session");
  const int64_t id = JsonToInt64(JsonMember(session, "id"));
  const uint64_t interval = JsonToUInt64(JsonMember(session, "interval"));

  std::lock_guard lock(mutex_);
  if (accepted && progress == PROGRESS_START) id_ = id;
  if (accepted && id == id_ && interval != 0) interval_ = interval;
  if (accepted || progress == PROGRESS_UPDATE) {
    Arm(report_timer_, interval_, &Session::OnReportTimer);
  }
  const Json& control = JsonMember(session, "session_control");
  if (!accepted || progress != PROGRESS_START || !control.is_object()) return;
  max_duration_ = JsonToUInt64(JsonMember(control, "max_duration"));
  if (max_duration_ == 0) return;
  LogInfo(LOG_QMF, "[{}]   MaxDuration: {}, Initial Message: {}", kTag, max_duration_,
          JsonToString(JsonMember(control, "initial_message")));
  LogDebug(LOG_QMF, "[{}]   WarnTimeLeft: {}, Warning Message: {}", kTag,
           JsonToUInt64(JsonMember(control, "warn_time_left")),
           JsonToString(JsonMember(control, "warning_message")));
  Arm(max_duration_timer_, max_duration_, &Session::OnMaxDurationTimer);
}

void Session::Arm(Timer& timer, uint64_t wait, void (Session::*handler)()) {
  if (!started_) return;
  timer.Arm(seconds(std::min(wait, kLongestWait)), [weak = weak_from_this(), handler] {
    if (auto live = weak.lock()) (live.get()->*handler)();
  });
}

void Session::OnReportTimer() { Report(PROGRESS_UPDATE); }

void Session::OnMaxDurationTimer() {
  {
    std::lock_guard lock(mutex_);
    if (!started_) return;
  }
  links_->EndSessions(KindOf(category_));  // the end is reported by whoever carries it out
}

void Session::Publish(SessionProgress progress) const {
  switch (KindOf(category_)) {
    case SessionKind::Remote:
      return SessionMgr::Instance().PublishRemoteSessions();
    case SessionKind::Chat:
    case SessionKind::File:
      return SessionMgr::Instance().PublishChannel(*this, progress != PROGRESS_STOP);
    default:
      return;
  }
}

void Session::LogReport(SessionProgress progress, int result) const {
  static constexpr const char* kKinds[] = {"", "REMOTE ", "CHAT ", "FILE ", ""};
  const char* const kind = kKinds[static_cast<int>(KindOf(category_))];
  if (progress == PROGRESS_START) {
    std::unique_lock lock(mutex_);
    const uint64_t interval = interval_;
    lock.unlock();
    return LogInfo(LOG_QMF, "[{}] {}SESSION ({}) start: {}, interval: {}", kTag, kind, id_.load(),
                   result, interval);
  }
  LogInfo(LOG_QMF, "[{}] {}SESSION ({}) {}: {}", kTag, kind, id_.load(),
          progress == PROGRESS_STOP ? "stop" : "update", result);
}

uint32_t Session::TransferOption(int direction) const {
  return connection_type_ + direction * (connection_type_ >= 11 ? 100 : 10);
}

bool Session::ReportFileTransfer(const FileTransferRecord& record) {
  const auto valid = [](int value) { return value == 1 || value == 2; };
  if (record.path.empty() || !valid(record.direction) || !valid(record.result)) return false;
  const bool large = record.size > kLargeFile;
  const int shift = large ? 20 : 0;
  const uint64_t sent = record.size - std::min(record.missing, record.size);
  SessionReport report =
      Describe(large ? kLargeFileTransfer : kFileTransfer, TransferOption(record.direction));
  report.result = record.result;
  report.item = record.path.substr(record.path.rfind('/') + 1);
  report.amount = fmt::format("{},{}", record.size >> shift, sent >> shift);
  const SessionReportAnswer answer = Send(report);
  const bool accepted = answer.http_status == 200 && answer.result() == kBackendSuccess;
  if (!accepted) {
    LogError(LOG_QMF, "[{}] Failed with http_status_code = {}, api_result = {}", kTag,
             answer.http_status, answer.result());
  }
  HandleCommands(answer.document);
  return accepted;
}

bool Session::ReportRemotePrintLog(const PrintLogRecord& record) {
  if ((record.result != 1 && record.result != 2) || record.name.empty()) return false;
  SessionReport report = Describe(kRemotePrint, TransferOption(2));
  report.result = record.result;
  report.item = record.name;
  const SessionReportAnswer answer = Send(report);
  if (answer.http_status != 200 || answer.result() != kBackendSuccess) {
    LogError(LOG_QMF,
             "[{}] Report remote print log failed with http_status_code = {}, api_result = {}, "
             "response = {}",
             kTag, answer.http_status, answer.result(),
             answer.document.dump(-1, ' ', false, Json::error_handler_t::replace));
  }
  return answer.result() == kBackendSuccess;
}

bool Session::ReportChatTranscript() {
  SessionReport report = Describe(kChatTranscript, 0);
  report.result = transcript().uploaded ? 1 : 2;
  report.uptime = 0;
  const SessionReportAnswer answer = Send(report);
  if (answer.http_status != 200 || answer.result() != kBackendSuccess) {
    LogError(LOG_QMF, "[{}] Failed with http_status_code = {}, api_result = {}", kTag,
             answer.http_status, answer.result());
  }
  return answer.result() == kBackendSuccess;
}
