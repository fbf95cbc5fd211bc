#include "backend/reports.h"

#include <fmt/format.h>
#include <sys/time.h>

#include <cerrno>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "backend/backend_host.h"
#include "backend/curl_command.h"
#include "base/base_thread.h"
#include "base/identity.h"
#include "base/version.h"

namespace {

constexpr size_t kQueueLimit = 64;

struct Report {
  std::string host;
  std::string fields;  // what follows the fields that every report has
};

/// Sends reports one by one on a thread of its own. Lives until the process ends; what is
/// still queued then is lost.
class Sender {
 public:
  static Sender& Instance() {
    static Sender& sender = *new Sender;
    return sender;
  }

  void Post(Report report) {
    std::lock_guard lock(mutex_);
    if (queue_.size() >= kQueueLimit) return;
    queue_.push_back(std::move(report));
    posted_.notify_one();
  }

 private:
  Sender() {
    std::thread([this] { Run(); }).detach();
  }

  void Run() {
    SetThreadName("Reports");
    while (true) {
      std::unique_lock lock(mutex_);
      posted_.wait(lock, [this] { return !queue_.empty(); });
      const Report report = std::move(queue_.front());
      queue_.pop_front();
      lock.unlock();
      Send(report);
    }
  }

  static void Send(const Report& report) {
    CurlCommand curl;
    curl.SetUrl("https://" + report.host + ":443/api/varnok");
    curl.SetHeaders({fmt::format("Referer: ver=3,p=2,a=2,v={},id={},os=6,osver={},d=3,{}",
                                 kProductVersion, GetServerUUID(), GetOSName(), report.fields)});
    curl.SetOptions({"--max-time 25"});
    std::string error, response;
    uint32_t http_status = 0;
    curl.Run(error, http_status, response);
  }

  std::mutex mutex_;  // guards queue_
  std::condition_variable posted_;
  std::deque<Report> queue_;
};

struct TrackingHosts {
  std::mutex mutex;  // guards api and cas
  std::string api = InstallSetting("TrackingApiHost");
  std::string cas = InstallSetting("TrackingCasHost");
};
TrackingHosts& Hosts() {
  static TrackingHosts& hosts = *new TrackingHosts;  // the sender may outlive main
  return hosts;
}

}  // namespace

std::string GetTrackingApiHost() {
  std::lock_guard lock(Hosts().mutex);
  return Hosts().api;
}

std::string GetTrackingCasHost() {
  std::lock_guard lock(Hosts().mutex);
  return Hosts().cas;
}

void SetTrackingHosts(const std::string& api, const std::string& cas) {
  std::lock_guard lock(Hosts().mutex);
  Hosts().api = api;
  Hosts().cas = cas;
}

int ReportApiError(int api, long seconds, long microseconds, int http_status, int result) {
  const int error = http_status != 0 ? http_status : errno;
  const std::string host = GetTrackingApiHost();
  if (host.empty()) return 0;
  timeval now;
  gettimeofday(&now, nullptr);
  const long milliseconds = (now.tv_sec - seconds) * 1000 + (now.tv_usec - microseconds) / 1000;
  Sender::Instance().Post(
      {host, fmt::format("api={},r={},t={},error={},code={}", api, http_status == 200 ? 1 : 0,
                         milliseconds, error, result)});
  return 0;
}

int ReportEvent(int at, int tb, int err) {
  const std::string host = GetTrackingCasHost();
  if (!host.empty())
    Sender::Instance().Post({host, fmt::format("at={},tb={},err={}", at, tb, err)});
  return 0;
}
