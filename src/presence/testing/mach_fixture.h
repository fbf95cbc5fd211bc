#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "base/logger.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "crypto/keyring.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "presence/be_mach.h"
#include "presence/testing/stand_in.h"
#include "presence/testing/test_backend.h"
#include "sessiontable/session_mgr.h"

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using Mach = QMSZorBEMach;

inline constexpr char kUuid[] = "11111111-2222-4333-8444-555555555555";
inline const Json kOk = {{"result", 20200}};
/// Heartbeats as often as the machine allows.
inline const Json kShortInterval = {{"result", 20200},
                                    {"data", {{"intervals", {{"default_interval", 60}}}}}};

/// Keeps the back end's orders for the sessions, in their order.
struct Sessions : ViewerSessions {
  void DisconnectAll(int reason) override { Note(fmt::format("disconnect {};", reason)); }
  void DisconnectSessions(const std::vector<int64_t>& ids, int) override { disconnected = ids; }
  bool IsRemoteControlEnabledForAll() const override { return true; }
  void UploadLogs() override { Note("upload;"); }
  void Redeploy(const std::string& code, bool reset, int64_t team) override {
    Note(fmt::format("redeploy {} {} {} in {};", code, reset, team, state()));
  }
  std::shared_ptr<WakeOnLanSender> MakeWakeOnLan() {
    struct Sender : WakeOnLanSender {
      explicit Sender(Sessions& sessions) : sessions(sessions) {}
      void Run() override {
        while (!stop_requested()) std::this_thread::sleep_for(1ms);
      }
      void AddRequest(const std::string& ip, int port, const std::string& mac,
                      const std::string& mask) override {
        sessions.Note(fmt::format("wake {} {} {} {};", ip, port, mac, mask));
      }
      Sessions& sessions;
    };
    return std::make_shared<Sender>(*this);
  }

  std::function<std::string()> state;  // the machine's
  void Note(const std::string& order) {
    std::lock_guard lock(mutex);
    orders += order;
  }
  /// Those since the last call.
  std::string TakeOrders() {
    std::lock_guard lock(mutex);
    return std::exchange(orders, "");
  }

  std::vector<int64_t> disconnected;
  std::mutex mutex;  // guards orders
  std::string orders;
};

/// The desktop's user changes.
inline void ChangeUser() { Systemd::ActiveSessionMonitor::Instance()(1000, 0); }

/// A device that is set up for the stand-in back end, and whose seconds are short.
class BackendMachTest : public testing::Test {
 protected:
  BackendMachTest() {
    setenv("SSL_CERT_FILE", backend_.ca().c_str(), 1);
    setenv("CURL_CA_BUNDLE", backend_.ca().c_str(), 1);
    for (const char* name : {"https_proxy", "HTTPS_PROXY", "ALL_PROXY", "all_proxy"})
      unsetenv(name);
    for (int logger : {LOG_OBJ, LOG_QMF}) SetLoggerSink(logger, 2, "");
    UseGateway();
    Keyring::Instance().Init(directory_);
    DBus::Service::SetBackendConnected(false);
  }
  ~BackendMachTest() override {
    mach_.reset();
    pool_.reset();
  }

  void WriteConfig(const std::string& back_end) {
    fs::create_directories(directory_ / "config");
    std::ofstream(directory_ / "config/new")
        << "[DEFAULT]\nCloudTeamCode=TEAM1\nServerUUID=" << kUuid << "\n"
        << back_end << "[INSTALL]\nFallbackAccount=device@quillmere.example\n"
        << "FallbackPassword=abcdefghijklmnop\nConnectivityCheckUrl=https://localhost:1/\n";
    // A machine that runs may write settings at any time, and would make those of half a file last.
    fs::rename(directory_ / "config/new", directory_ / "config/global.conf");
    Registry::Instance().SetPath(directory_ / "config/global.conf");
  }
  void UseGateway() {
    WriteConfig("CloudServerID=245\nCloudUserServer=localhost\nCloudUserPort=" +
                std::to_string(backend_.port()) + "\n");
  }
  void UseRegion() {
    WriteConfig("CloudRegion=US\nInfraGenStatus=50462723\nCloudPort=" +
                std::to_string(backend_.port()) + "\n");
    std::ofstream(directory_ / "config/region.json")
        << R"({"app_version":"3.8.2.0","region_code":"US",)"
        << R"("fqdn":{"api":"localhost","api_relay":"localhost"}})";
  }

  /// `second` is the length of the machine's seconds.
  void Start(std::chrono::nanoseconds second = 1ms) {
    mach_ = std::make_unique<Mach>(Mach::STATE_COUNT, pool_);
    mach_->second_ = second;
    sessions_.state = [this] { return mach_->CurrentStateName(); };
    mach_->SetLinks({.sessions = &sessions_, .relay = &relay_, .make_wake_on_lan = [this] {
                       return sessions_.MakeWakeOnLan();
                     }});
    mach_->Transition(Mach::START);
    static_cast<FiniteMach&>(*mach_).Start();
  }
  /// The road is at its end: the service token is there and heartbeats go on.
  bool Present(int heartbeats = 2) {
    int before = backend_.Count("PUT /servers");
    return backend_.WaitFor("PUT /servers", before + heartbeats) &&
           Eventually(DBus::Service::GetBackendConnected) &&
           mach_->env_.share_code_.Get() == "SECRET1";
  }
  /// Nothing is under way, nor due at once like the heartbeat after each report of the device, in
  /// which a signal could get lost.
  bool Rests() {
    return Eventually([this] {
      return mach_->CurrentIndex() == Mach::WAIT_LOGOUT && mach_->env_.next_wait_ > 0;
    });
  }
  /// Puts a program into the test's directory that takes the place of the system's, and tells its
  /// arguments in the file "called".
  void Replace(const std::string& program) {
    const fs::path path = directory_ / program;
    std::ofstream(path) << "#!/bin/sh\nprintf '%s|' \"$@\" >"
                        << (directory_ / "called.new").string() << "\nmv "
                        << (directory_ / "called.new").string() << " "
                        << (directory_ / "called").string() << "\n";
    fs::permissions(path, fs::perms(0755));
    SetProcessEnv("PATH", directory_.string() + ":" + GetProcessEnv("PATH").value_or(""));
    std::vector<std::string> found;
    System("command -v " + program, &found);
    ASSERT_EQ(found, std::vector<std::string>{path});
  }
  std::string Called() {
    std::ifstream file(directory_ / "called");
    return {std::istreambuf_iterator<char>(file), {}};
  }
  std::string Setting(const char* key) { return Registry::Instance().ReadString(key); }

  const TestDir home_;
  const fs::path directory_ = home_.path();
  StandInBackend backend_{directory_};
  Sessions sessions_;
  TestCommandLink relay_;
  std::shared_ptr<BoostAsio> pool_ = std::make_shared<BoostAsio>("TEST", 2);
  std::unique_ptr<Mach> mach_;
};
