#include "printing/printer_job.h"

#include <algorithm>
#include <boost/asio/post.hpp>
#include <filesystem>
#include <utility>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/packages.h"
#include "base/registry.h"
#include "desktop/active_session_monitor.h"
#include "printing/finished_documents.h"
#include "printing/pdf_folder.h"
#include "printing/print_queue.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "PrintMgr";
constexpr char kLogDirectory[] = "/var/log/cups/cups-pdf-";
constexpr auto kCheckDelay = 60s;
constexpr auto kBeforeInstall = 10s;
constexpr int kInstallTries = 10;  // a restart of CUPS can take 20 seconds
constexpr auto kAfterInstall = 15s;
constexpr auto kPollPause = 3s;
constexpr auto kQueueAppears = 30s;
constexpr auto kFileAppears = 10s;

Systemd::Session DesktopUser() {
  return Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
}

bool IsUserSessionReady() {
  const Systemd::Session user = DesktopUser();
  return !user.home.empty() && !user.IsGreeter();
}

}  // namespace

PrinterJob::PrinterJob(std::shared_ptr<BoostAsio> pool)
    : pool_(std::move(pool)), printer_check_timer_(*pool_) {}

PrinterJob::~PrinterJob() { Shutdown(); }

void PrinterJob::PostCleanUp() {
  // Asking CUPS would start it on a computer that never prints.
  std::error_code ignored;
  if (!std::filesystem::exists(fmt::format("/etc/cups/ppd/{}.ppd", PrintQueue::kName), ignored))
    return;
  boost::asio::post(pool_->context(), [weak = weak_from_this()] {
    const auto live = weak.lock();
    if (!live) return;
    std::lock_guard lock(live->lifecycle_mutex_);
    if (!live->used_ && !live->over_) live->Uninstall();
  });
}

void PrinterJob::Add(const std::shared_ptr<PrintReceiver>& session) {
  {
    std::lock_guard lock(mutex_);
    sessions_.push_back(session);
  }
  PostCheck(false);  // it may have got its permission already
}

void PrinterJob::Remove(const PrintReceiver& session) {
  {
    std::lock_guard lock(mutex_);
    std::erase_if(sessions_, [&session](const auto& weak) {
      const auto live = weak.lock();
      return !live || live.get() == &session;
    });
  }
  PostCheck(false);
}

PrinterJob::Sessions PrinterJob::GetSessions() {
  Sessions sessions;
  std::lock_guard lock(mutex_);
  for (const auto& weak : sessions_)
    if (auto live = weak.lock()) sessions.push_back(std::move(live));
  return sessions;
}

void PrinterJob::PostCheck(bool restart) {
  boost::asio::post(pool_->context(), [weak = weak_from_this(), restart] {
    if (auto live = weak.lock()) live->CheckState(restart);
  });
}

void PrinterJob::CheckState(bool restart) {
  std::lock_guard lock(lifecycle_mutex_);  // first: an older look must not undo a newer one
  if (over_) return;
  const Sessions sessions = GetSessions();
  const bool wanted = std::any_of(sessions.begin(), sessions.end(),
                                  [](const auto& session) { return session->enabled(); });
  const bool ready = wanted && IsUserSessionReady();
  if (wanted && !ready)
    LogDebug(LOG_QMF, "[{}] The current user session still doesn't support remote print", kTag);

  if (ready && running_ && !restart) return;
  Stop();
  used_ |= !sessions.empty();
  if (ready) Start();
  if (sessions.empty() && used_) Uninstall();
}

void PrinterJob::Start() {
  printer_check_timer_.Cancel();
  {
    std::lock_guard lock(mutex_);
    stopped_ = false;
  }
  running_ = true;
  worker_ = std::thread([this] { Run(); });
}

void PrinterJob::Stop() {
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    changed_.notify_all();
  }
  if (!worker_.joinable()) return;
  worker_.join();
  LogInfo(LOG_QMF, "[{}] PrinterJob thread joined", kTag);
}

void PrinterJob::Uninstall() {
  used_ = false;
  LogInfo(LOG_QMF, "[{}] Uninstall Quillmere printer", kTag);
  PrintQueue::RemovePrinter();
  printer_check_timer_.Arm(kCheckDelay, [weak = weak_from_this()] {
    if (auto live = weak.lock()) live->CheckOrphanPrinter();
  });
}

void PrinterJob::CheckOrphanPrinter() {
  std::lock_guard lock(lifecycle_mutex_);
  if (used_ || over_ || !PrintQueue::PrinterExists()) return;
  LogWarning(LOG_QMF, "[{}] No registered users detected, but printer still exists. Removing it.",
             kTag);
  Uninstall();
}

void PrinterJob::Shutdown() {
  std::lock_guard lock(lifecycle_mutex_);
  if (over_) return;
  over_ = true;
  Stop();
  printer_check_timer_.Cancel();
  if (used_) PrintQueue::RemovePrinter();
}

void PrinterJob::Run() {
  SetThreadName("PrinterJob");
  LogDebug(LOG_QMF, "[{}] PrinterJob Run() begin", kTag);
  Monitor();
  running_ = false;
  LogDebug(LOG_QMF, "[{}] PrinterJob Run() end", kTag);
}

void PrinterJob::Monitor() {
  // What is printed from now on counts, also before the queue is seen to be there.
  PrintLog log(std::string(kLogDirectory) + PrintQueue::kName + "_log");
  PrintedJobs jobs;
  if (!Pause(kBeforeInstall)) return;
  for (int tries = 1; !PrintQueue::InstallPrinter(); ++tries)  // CUPS may be restarting
    if (tries == kInstallTries || !Pause(1s)) return;
  if (!Pause(kAfterInstall)) return;
  const auto deadline = std::chrono::steady_clock::now() + kQueueAppears;
  while (!PrintQueue::PrinterExists())
    if (std::chrono::steady_clock::now() > deadline || !Pause(1s)) return;

  const bool use_log = Registry::Instance().ReadInt("ForceUsingCupsLib") != 1 &&
                       PackageManager::Instance().use_deb_ && log.exists();
  LogInfo(LOG_QMF, "[{}] Retrieving printer job informations {}", kTag,
          use_log ? "by monitoring logs" : "via CUPS API");
  const std::string folder = FindPdfFolder(DesktopUser());
  do {
    for (const std::string& path : use_log ? log.Poll(folder) : jobs.Poll(folder)) Deliver(path);
  } while (Pause(kPollPause));
}

void PrinterJob::Deliver(const std::string& path) {
  const auto deadline = std::chrono::steady_clock::now() + kFileAppears;
  std::error_code ignored;
  while (!std::filesystem::exists(path, ignored))
    if (std::chrono::steady_clock::now() > deadline || !Pause(1s)) break;
  for (const auto& session : GetSessions())
    if (session->enabled()) session->PrinterJobCompleted(path);
}

bool PrinterJob::Pause(std::chrono::milliseconds time) {
  std::unique_lock lock(mutex_);
  return !changed_.wait_for(lock, time, [this] { return stopped_; });
}
