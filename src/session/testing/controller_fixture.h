#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/obj_mgr.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "session/control_manager.h"
#include "session/controller_adapters.h"
#include "session/testing/links.h"
#include "session/testing/viewer.h"
#include "sessiontable/session_mgr.h"

/// What the parts of sessions and the service's other parts were asked to do, in order.
class Diary {
 public:
  void Add(const std::string& entry) {
    std::lock_guard lock(mutex_);
    entries_.push_back(entry);
  }
  std::string Take() {
    std::lock_guard lock(mutex_);
    std::string all;
    for (const std::string& entry : entries_) all += (all.empty() ? "" : " ") + entry;
    entries_.clear();
    return all;
  }
  int Count(const std::string& entry) {
    std::lock_guard lock(mutex_);
    return static_cast<int>(std::count(entries_.begin(), entries_.end(), entry));
  }

 private:
  std::mutex mutex_;  // guards entries_
  std::vector<std::string> entries_;
};

/// A viewer that remembers why it was told to leave: what it did not read is lost with the link.
struct ToldViewer : TestViewer {
  ToldViewer() {
    link_ = std::make_shared<Link>(stream->relay_connection());
    stream = std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, link_, true);
  }
  int reason() const { return link_->reason; }
  /// From now on whoever sends waits until the link is closed.
  void StopReading() { link_->reads = false; }

 private:
  struct Link : TlvLink {
    explicit Link(std::shared_ptr<TlvLink> wire) : wire(std::move(wire)) {}
    bool IsConnected() const override { return wire->IsConnected(); }
    void Close() override { wire->Close(); }
    ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) override {
      CommandMsg command;
      if (tag == TLV_CMD_S2C && size == sizeof command) std::memcpy(&command, data, size);
      if (command.type == CMD_DISCONNECT) reason = static_cast<int>(command.wparam);
      while (!reads && IsConnected()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      return wire->SendTlvData(tag, data, size);
    }
    ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) override {
      return wire->recv_tlv(tag, buffer, size, timeout);
    }
    ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size) override {
      return wire->peek_tlv(tag, buffer, size);
    }
    ssize_t tlv_size(TLV_TAG tag) override { return wire->tlv_size(tag); }

    const std::shared_ptr<TlvLink> wire;
    std::atomic<int> reason = -1;
    std::atomic<bool> reads = true;
  };
  std::shared_ptr<Link> link_;
};

/// A back end that answers session reports; it can be made to hang.
class TestSessionLinks : public ControllerSessionLinks {
 public:
  using ControllerSessionLinks::ControllerSessionLinks;

  SessionReportAnswer SendReport(const SessionReport& report) override {
    std::unique_lock lock(mutex);
    ++reports[report.progress];
    changed.notify_all();
    changed.wait(lock, [this] { return !hangs; });
    if (report.progress != PROGRESS_START) return {0, 200, Json::parse(R"({"result":20200})")};
    Json session = {{"id", next_id++}, {"interval", 300}};
    return {0, 200, {{"result", 20200}, {"data", {{"session", session}}}, {"commands", commands}}};
  }
  void Hang(bool on) {
    std::lock_guard lock(mutex);
    hangs = on;
    changed.notify_all();
  }
  int Reports(SessionProgress progress) {
    std::lock_guard lock(mutex);
    return reports[progress];
  }

  std::mutex mutex;  // guards the rest
  std::condition_variable changed;
  bool hangs = false;
  std::map<uint32_t, int> reports;
  int64_t next_id = 0x100000001;
  Json commands;
};

/// A controller that serves viewers on a real desktop, with a back end in memory.
class ControllerTest : public testing::Test {
 protected:
  ControllerTest() {
    Registry::Instance().SetPath(directory_.path() + "/global.conf");
    CObjMgr::Instance().SetPassInterval(std::chrono::milliseconds(5));
    SessionMgr::Instance().SetExecutor(pool_);
    SessionMgr::Instance().remote_limit_ = 50;
  }
  ~ControllerTest() override {
    if (back_end_) back_end_->Hang(false);
    if (controller_) {
      EXPECT_TRUE(controller_->Stop());
    }
    SessionMgr::Instance().SetLinks(nullptr);
    controller_.reset();
    pool_->ForceStop(5);  // a job of its may hold the screen
    pool_->Join();
    ScreenMgr::SetInstance(nullptr);
  }

  void Start(ControllerSetup setup = {}) {
    setup.links = links_;
    controller_ = std::make_shared<CControlManager>(pool_, std::move(setup));
    back_end_ = std::make_shared<TestSessionLinks>(controller_);
    SessionMgr::Instance().SetLinks(back_end_);
    controller_->Start();
  }

  /// What the viewer's channel does. False when the viewer was refused.
  static bool Open(const TestViewer& viewer, const TestViewer::Wishes& wishes = {}) {
    return SessionAdmission::Get()->Serve(viewer.stream, TestViewer::RemoteRequest(wishes));
  }
  static void Send(const TestViewer& viewer, const CommandMsg& command) {
    viewer.Send({reinterpret_cast<const char*>(&command), sizeof command}, TLV_CMD_C2S);
  }
  /// The next command to the viewer of that type; `found` says whether one came.
  static CommandMsg Receive(const TestViewer& viewer, int type, bool* found = nullptr) {
    CommandMsg command;
    while (viewer.link->recv_tlv(TLV_CMD_S2C, &command, sizeof command, 5) == sizeof command) {
      if (command.type != type) continue;
      if (found) *found = true;
      return command;
    }
    if (found) {
      *found = false;
    } else {
      ADD_FAILURE() << "no command " << type;
    }
    return {};
  }
  /// Says who the viewer is, which begins the session for the back end. Returns its id.
  static int64_t Introduce(const TestViewer& viewer, const std::string& device = "v1") {
    CommandMsg answer = {.type = CMD_CLIENT_INFO};
    answer.set_text(device);
    Send(viewer, answer);
    const CommandMsg id = Receive(viewer, CMD_SESSION_ID);
    ByteReader reader(id.data.data(), id.data.size());
    const uint64_t high = reader.U32Le();
    return static_cast<int64_t>(high << 32 | reader.U32Le());
  }
  /// Waits until every session but the oldest has ended, also for the back end.
  bool OnlyTheFirstIsLeft() const {
    const uint32_t first = controller_->GetFirstSession()->session_->handle();
    return Eventually([first] {
      for (uint32_t later = first + 1; later < first + 50; ++later)
        if (SessionMgr::Instance().GetSession(later)) return false;
      return true;
    });
  }
  static bool AllGone(const std::vector<const TestViewer*>& viewers) {
    return Eventually([&] {
      return std::none_of(viewers.begin(), viewers.end(),
                          [](const TestViewer* viewer) { return viewer->link->IsConnected(); });
    });
  }

  TestDir directory_;
  std::unique_ptr<XServer> server_ = XServer::Virtual(800, 600);
  std::shared_ptr<BoostAsio> pool_ = std::make_shared<BoostAsio>("POOL", 4);
  Diary diary_;
  std::shared_ptr<TestLinks> links_ = std::make_shared<TestLinks>();
  std::shared_ptr<CControlManager> controller_;
  std::shared_ptr<TestSessionLinks> back_end_;
};
