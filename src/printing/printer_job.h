#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/boost_asio.h"
#include "base/timer.h"

/// A remote session that may get what is printed on this host.
class PrintReceiver {
 public:
  virtual ~PrintReceiver() = default;
  /// Whether its viewer may print.
  virtual bool enabled() const = 0;
  /// A document is ready. On the worker's thread, maybe once more after the session has left.
  virtual void PrinterJobCompleted(const std::string& path) = 0;
};

/// The virtual printer while there are remote sessions, shared by all of them.
///
/// A worker thread "PrinterJob" makes the print queue, waits for finished documents and hands each
/// to the sessions that may print. It runs while there is such a session and somebody is logged in.
/// The queue goes with the last session.
///
/// Whatever starts or stops the worker runs on the pool, one after the other; sessions only ask
/// for it.
class PrinterJob : public std::enable_shared_from_this<PrinterJob> {
 public:
  explicit PrinterJob(std::shared_ptr<BoostAsio> pool);
  ~PrinterJob();

  /// Looks for what a run that was killed left in CUPS. For the service's start.
  void PostCleanUp();
  void Add(const std::shared_ptr<PrintReceiver>& session);
  void Remove(const PrintReceiver& session);
  /// Looks again whether the worker is needed. `restart`: it is no longer the same user's desktop.
  void PostCheck(bool restart);
  /// Ends the worker and removes the queue, for good.
  void Shutdown();

 private:
  using Sessions = std::vector<std::shared_ptr<PrintReceiver>>;

  Sessions GetSessions();
  void CheckState(bool restart);

  // With lifecycle_mutex_
  void Start();
  void Stop();
  void Uninstall();
  void CheckOrphanPrinter();

  // The worker's
  void Run();
  void Monitor();
  void Deliver(const std::string& path);
  /// False when the worker is to stop.
  bool Pause(std::chrono::milliseconds time);

  const std::shared_ptr<BoostAsio> pool_;

  std::mutex lifecycle_mutex_;  // guards what follows; held while the worker ends
  bool used_ = false;           // there are sessions, or were
  bool over_ = false;
  std::thread worker_;
  Timer printer_check_timer_;

  std::atomic<bool> running_ = false;
  std::mutex mutex_;  // guards sessions_ and stopped_
  std::vector<std::weak_ptr<PrintReceiver>> sessions_;
  bool stopped_ = true;
  std::condition_variable changed_;
};
