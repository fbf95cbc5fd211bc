#include "presence/testing/stand_in.h"

#include <algorithm>

StandInBackend::StandInBackend(const std::filesystem::path& directory)
    : process_(boost::process::search_path("python3"), QM_PEERS "/run_backend.py",
               directory.string(),
               boost::process::std_in<orders_, boost::process::std_out> reports_) {
  std::string line;
  std::getline(reports_, line);
  Json hello = Json::parse(line);
  port_ = hello["port"];
  ca_ = hello["ca"];
  reader_ = std::thread([this] { Read(); });
}

StandInBackend::~StandInBackend() {
  orders_.pipe().close();
  process_.wait();
  reader_.join();
}

void StandInBackend::Read() {
  for (std::string line; std::getline(reports_, line);) {
    Json report = Json::parse(line);
    std::lock_guard lock(mutex_);
    if (report.contains("path")) {
      requests_.push_back({report["key"], report["path"], report["query"], report["body"],
                           report["authorization"]});
    } else {
      ++orders_done_;
    }
    changed_.notify_all();
  }
}

void StandInBackend::Order(const Json& order) {
  std::unique_lock lock(mutex_);
  int done = orders_done_;
  orders_ << order.dump() << std::endl;
  changed_.wait(lock, [&] { return orders_done_ > done; });
}

void StandInBackend::Answer(const std::string& key, const Json& value) {
  Order({{"answer", key}, {"value", value}});
}
void StandInBackend::Answer(const std::string& key, int status, const std::string& body) {
  Order({{"answer", key}, {"status", status}, {"body", body}});
}
void StandInBackend::Fail(const std::string& key, const std::string& fault) {
  Order({{"answer", key}, {"fault", fault}});
}
void StandInBackend::AnswerLate(const std::string& key) { Order({{"answer", key}, {"delay", 1}}); }
void StandInBackend::AnswerAsUsual(const std::string& key) { Order({{"answer", key}}); }
void StandInBackend::UseCertificate(const std::string& name, int days) {
  Order({{"certificate", name}, {"days", days}});
}

std::vector<StandInBackend::Request> StandInBackend::Requests(const std::string& key) {
  std::lock_guard lock(mutex_);
  std::vector<Request> found;
  std::copy_if(requests_.begin(), requests_.end(), std::back_inserter(found),
               [&](const Request& request) { return request.key == key; });
  return found;
}

int StandInBackend::Count(const std::string& key) { return static_cast<int>(Requests(key).size()); }

bool StandInBackend::WaitFor(const std::string& key, int count, std::chrono::seconds timeout) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, timeout, [&] {
    return std::count_if(requests_.begin(), requests_.end(),
                         [&](const Request& request) { return request.key == key; }) >= count;
  });
}
