#pragma once

#include <sys/types.h>

#include <functional>
#include <mutex>
#include <string>

#include "base/json.h"
#include "update/update_result.h"

/// Replaces the installed service by the version that the back end offers.
///
/// The package is installed by a unit of its own, which outlives this process and then starts the
/// new one. It is installed only when its archive has the digest that the back end names, and
/// never while a session runs. Usable from any thread; most operations take long.
class AutoUpdate {
 public:
  struct Links {
    std::function<std::string()> access_token;  // a copy of the back-end machine's current one
    std::function<int()> active_sessions;
  };
  explicit AutoUpdate(Links links) : links_(std::move(links)) {}

  /// The whole update, as the back end orders it; the flags are those of CanAutoUpdate. True when
  /// the installation has begun. One runs at a time.
  bool CheckAndDownload(bool check_arch, bool check_enable, bool check_interval);
  /// After a login: what became of the last update.
  void ReportUpdateResult();

  // The steps of the desktop program's dialogue

  /// `reason`: why not, if that is to be reported.
  bool CanAutoUpdate(bool check_arch, bool check_enable, bool check_interval,
                     int* reason = nullptr);
  /// Asks the back end for its offer.
  bool CheckUpdate(int& http_status, Json& answer);
  /// A new directory, which belongs to the user. Empty on failure.
  std::string CreateWorkDir(uid_t uid);
  /// `data`: of the offer.
  std::string GetReleaseNotes(const Json& data, const std::string& work_dir, bool& ok);
  /// Installs the file that the user downloaded if it is what the back end offers: the archive, or
  /// a package out of it. `offered` lies in `work_dir`, which is root's alone and goes in any case.
  void InstallOffered(const std::string& offered, const Json& data, const std::string& work_dir);

 private:
  std::string DownloadPackage(const std::string& url, const std::string& checksum,
                              const std::string& work_dir);
  bool InstallWhenIdle(const std::string& package, UpdateResult result,
                       const std::string& work_dir);
  bool Refuse(UpdateResult result, int reason);

  const Links links_;
  std::mutex update_mutex_;  // held for a whole CheckAndDownload
};
