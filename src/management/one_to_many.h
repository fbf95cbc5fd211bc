#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <shared_mutex>
#include <string>

#include "base/job_threads.h"
#include "base/json.h"
#include "management/file_order.h"
#include "management/order_journal.h"
#include "presence/presence_links.h"

/// Carries out what the back end orders for the computers of a team: places files, runs programs,
/// checks credentials; and tells the back end what became of it. Only as root.
///
/// Usable from any thread.
class OneToMany : public RemoteOrders {
 public:
  /// `access_token`: gives a copy of the back-end machine's current one. `journal`: the file that
  /// remembers orders. Each of the operations below becomes one job, which ends before this object.
  OneToMany(StartJob start_job, std::function<std::string()> access_token, std::string journal)
      : start_job_(std::move(start_job)),
        access_token_(std::move(access_token)),
        journal_(std::move(journal)) {}

  /// The "commands" of a policy answer or of a notification.
  void HandleAction(const Json& commands) override;
  /// The "policy" of a policy answer. The service keeps no schedule: it confirms to the back end
  /// that it knows of one.
  void HandleSchedule(const Json& policy) override;
  /// Sends the reports that a restart or a lost connection kept back.
  void ReportUnfinished();
  /// While the lock lives, no order begins, and none is at work. Empty when one still is after ten
  /// minutes.
  std::unique_lock<std::shared_mutex> HoldOrders();

  /// The length of "one second" in every wait and limit. Tests make it shorter.
  std::chrono::nanoseconds second_ = std::chrono::seconds(1);

 private:
  void CarryOut(const Json& commands);
  void ReportStatus(const Json& order);
  void FileDispatch(const Json& order);
  void ScriptOrExecutable(const Json& order);
  std::shared_lock<std::shared_mutex> Begin(const char* order_name, const Json& report,
                                            const Json& order);
  void Finish(const Json& report);
  void SendUnfinished();

  void Confirm(const Json& policy);
  void ConfirmSchedule(const Json& entries, const std::function<Json(const std::string&)>& report);
  bool ScheduleResult(Json report);

  const StartJob start_job_;
  const std::function<std::string()> access_token_;
  OrderJournal journal_;
  std::shared_mutex at_work_;  // shared by the orders that are being carried out
};
