#pragma once

#include <boost/process.hpp>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/json.h"

/// The stand-in back end of tests/peers, in a process of its own.
class StandInBackend {
 public:
  struct Request {
    std::string key;  // "PUT /policy"
    std::string path;
    Json query;
    std::string body;
    std::string authorization;
  };

  explicit StandInBackend(const std::filesystem::path& directory);
  ~StandInBackend();

  int port() const { return port_; }
  const std::string& ca() const { return ca_; }

  void Answer(const std::string& key, const Json& value);
  void Answer(const std::string& key, int status, const std::string& body);
  /// "SILENT" or "CUT"
  void Fail(const std::string& key, const std::string& fault);
  /// The same answer as before, but a second after the request.
  void AnswerLate(const std::string& key);
  void AnswerAsUsual(const std::string& key);
  /// Days below 0: an expired one.
  void UseCertificate(const std::string& name, int days);

  int Count(const std::string& key);
  std::vector<Request> Requests(const std::string& key);
  /// Waits for the count-th request of that kind. False after `timeout`.
  bool WaitFor(const std::string& key, int count = 1,
               std::chrono::seconds timeout = std::chrono::seconds(20));

 private:
  void Order(const Json& order);
  void Read();

  boost::process::opstream orders_;
  boost::process::ipstream reports_;
  boost::process::child process_;
  int port_ = 0;
  std::string ca_;
  std::mutex mutex_;  // guards the two below
  std::condition_variable changed_;
  std::vector<Request> requests_;
  int orders_done_ = 0;
  std::thread reader_;
};
