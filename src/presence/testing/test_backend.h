#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "presence/be_mach.h"

/// A back-end machine that stays in the state which the test gives it, and keeps its signals. The
/// device is logged in: viewers prove to know "SECRET1".
class TestBackend : public BackendMachine {
 public:
  TestBackend() {
    env_.share_code_ = "SECRET1";
    env_.req_password_ = 16;
  }
  int BackendState() const override { return state; }
  void Signal(BackendSignal signal, uint64_t) override {
    std::lock_guard lock(mutex_);
    signals_.push_back(signal);
  }
  void Offline() override {}
  int GetRelayInfo(RelayInfo& info, const std::string& viewer) override {
    viewer_uuid = viewer;
    relay_wanted = info.category_ + std::to_string(info.quic_version_);
    info.fqdn_ = "localhost";
    info.relay_key_qms_ = "RH";
    info.relay_key_qmc_ = "RV";
    return relay_result;
  }

  /// The signals since the last call.
  std::vector<BackendSignal> TakeSignals() {
    std::lock_guard lock(mutex_);
    return std::exchange(signals_, {});
  }

  std::atomic<int> state = QMSZorBEMach::WAIT_LOGOUT;
  int relay_result = 20200;
  std::string viewer_uuid;   // of the last look-up
  std::string relay_wanted;  // the same: category and QUIC version

 private:
  std::mutex mutex_;  // guards signals_
  std::vector<BackendSignal> signals_;
};

/// A command link that is up, with the key "KEY1".
class TestCommandLink : public CommandLink {
 public:
  void Reconnect() override { ++reconnects; }
  void Stop(bool) override { ++stops; }
  bool ShutdownRelay() override { return true; }
  RelayInfo GetRelayInfo() const override {
    RelayInfo info;
    info.relay_key_qms_ = keys.front();
    info.quic_server_host_ = "quic.example";
    info.quic_server_port_ = 4433;
    return info;
  }

  std::vector<std::string> RelayKeys() const override { return keys; }

  std::vector<std::string> keys = {"KEY1"};
  std::atomic<int> reconnects = 0;
  std::atomic<int> stops = 0;
};
