#pragma once

#include <functional>
#include <mutex>
#include <shared_mutex>
#include <string>

#include "base/job_threads.h"
#include "base/json.h"
#include "presence/presence_links.h"
#include "update/update_result.h"

/// Replaces the installed service by the version that the back end offers.
///
/// The package is installed by a unit of its own, which outlives this process and then starts the
/// new one. It is installed only when its archive has the digest that the back end names, and
/// never while a session runs or an order is carried out. Usable from any thread.
class AutoUpdate : public SoftwareUpdates {
 public:
  struct Links {
    StartJob start_job;                         // its jobs end before this object
    std::function<std::string()> access_token;  // a copy of the back-end machine's current one
    std::function<int()> active_sessions;
    std::function<void(bool)> refuse_sessions;  // whether new ones are refused
    // Keeps the back end's orders from being cut off. Empty when one goes on for too long.
    std::function<std::unique_lock<std::shared_mutex>()> hold_orders;
  };
  explicit AutoUpdate(Links links) : links_(std::move(links)) {}

  /// Returns at once. One update runs at a time.
  void CheckAndDownload(bool skip_arm, bool if_enabled, bool if_due) override;
  void ReportUpdateResult() override;

  bool CanAutoUpdate() override;
  bool CheckUpdate(int* http_status, Json* answer) override;
  std::string CreateWorkDir(uint32_t uid) override;
  std::string GetReleaseNotes(const Json& offer, const std::string& directory) override;
  void InstallOffered(const std::string& file, const Json& offer,
                      const std::string& directory) override;

 private:
  struct Conditions {
    bool skip_arm, if_enabled, if_due;
  };
  bool MayUpdate(const Conditions& conditions, int& reason);
  void Update(const Conditions& conditions);
  void InstallWhenIdle(const std::string& package, UpdateResult result,
                       const std::string& directory);
  void Refuse(UpdateResult result, int reason);

  const Links links_;
  std::mutex update_mutex_;  // held for a whole Update
};
