#include "sessiontable/session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>
#include <thread>

#include "base/quit_flag.h"
#include "base/test_eventually.h"
#include "dbus/bus_thread.h"
#include "dbus/service.h"
#include "dbus/testing/test_bus.h"
#include "sessiontable/session_mgr.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

/// Keeps the reports, answers them as the test says and lets it hold an answer back.
class Backend : public SessionLinks {
 public:
  SessionReportAnswer SendReport(const SessionReport& report) override {
    std::unique_lock lock(mutex_);
    reports_.push_back(report);
    changed_.notify_all();
    changed_.wait(lock, [this] { return !hanging_; });
    return {.http_status = 200, .document = Json::parse(answer_)};
  }
  int BackendState() override { return state_; }
  void SignalBackend(BackendSignal signal) override { Note("signal " + std::to_string(signal)); }
  void ForceRestart() override { Note("restart"); }
  void DisconnectAll(int reason) override { Note("disconnect " + std::to_string(reason)); }
  void EndSessions(SessionKind kind) override {
    Note("end " + std::to_string(static_cast<int>(kind)));
  }
  void ApplyPermission(const SessionPermission& permission, int) override {
    const auto note = [&](const char* right, size_t bit) {
      Note(right + std::to_string(permission.Test(bit)));
    };
    note("file ", PERMIT_FILE_TRANSFER);
    note("clipboard ", PERMIT_CLIPBOARD);
    note("control ", PERMIT_REMOTE_CONTROL);
  }
  void BeginControl(int) override { ++begun_; }
  bool CanRedirectDevices(uint32_t usb_op) override { return usb_op == 2; }
  void SendDeviceRedirectionStatus(int64_t) override { Note("redirection"); }
  void SetFileTransferControl(bool up, bool down, int) override {
    Note("directions " + std::to_string(up) + std::to_string(down));
  }

  void Answer(std::string answer) {
    std::lock_guard lock(mutex_);
    answer_ = std::move(answer);
  }
  void Hang(bool hanging) {
    std::lock_guard lock(mutex_);
    hanging_ = hanging;
    changed_.notify_all();
  }
  bool WaitForReports(size_t count) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 10s, [&] { return reports_.size() >= count; });
  }
  bool WaitForNote(const std::string& note) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(
        lock, 10s, [&] { return std::find(notes_.begin(), notes_.end(), note) != notes_.end(); });
  }
  std::deque<SessionReport> reports() {
    std::lock_guard lock(mutex_);
    return reports_;
  }
  std::vector<std::string> TakeNotes() {
    std::lock_guard lock(mutex_);
    return std::exchange(notes_, {});
  }

  int state_ = 6;
  std::atomic<int> begun_ = 0;

 private:
  void Note(std::string note) {
    std::lock_guard lock(mutex_);
    notes_.push_back(std::move(note));
    changed_.notify_all();
  }

  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::deque<SessionReport> reports_;
  std::vector<std::string> notes_;
  std::string answer_ = R"({"result":20200,"data":{"session":{"id":4711,"interval":300}}})";
  bool hanging_ = false;
};

class SessionTest : public testing::Test {
 protected:
  SessionTest() {
    SessionMgr::Instance().SetExecutor(std::make_shared<BoostAsio>("SESSION", 2));
    SessionMgr::Instance().SetLinks(backend_);
  }
  std::shared_ptr<Session> Create(SessionCategory category = SESSION_REMOTE, int connection = 6) {
    return table_.CreateSession(connection, category, 0, "", true, false);
  }
  std::vector<uint32_t> Progress() {
    std::vector<uint32_t> progress;
    for (const auto& report : backend_->reports()) progress.push_back(report.progress);
    return progress;
  }

  SessionMgr& table_ = SessionMgr::Instance();
  std::shared_ptr<Backend> backend_ = std::make_shared<Backend>();
};

TEST_F(SessionTest, ReportsStartUpdatesAndEndOnce) {
  backend_->Answer(R"({"result":20200,"data":{"session":{"id":42,"interval":1}}})");
  auto session = Create();
  session->UpdateViewer([](ViewerInfo& viewer) { viewer.qlid = "a@b.c"; });
  int64_t announced = 0;
  session->id_signal_.connect([&](int64_t id) { announced = id; });
  session->SetStarted(true);
  session->SetStarted(true);
  EXPECT_EQ(announced, 42);
  EXPECT_THAT(table_.GetRemoteSessionIds(), ElementsAre(42));
  ASSERT_TRUE(backend_->WaitForReports(2));
  table_.DeleteSession(session->handle());
  session->SetStarted(false);
  EXPECT_THAT(Progress(), ElementsAre(PROGRESS_START, PROGRESS_UPDATE, PROGRESS_STOP));
  EXPECT_EQ(backend_->reports().back().session_id, 42);
  EXPECT_EQ(backend_->reports().back().viewer_user, "a@b.c");
  EXPECT_THAT(table_.GetRemoteSessionIds(), ElementsAre());
}

TEST_F(SessionTest, ControlBeginsWithTheStartsAnswerWhateverItIs) {
  for (const char* answer : {R"({"result":20200,"commands":{"aggregate_permission":"1"}})",
                             R"({"result":50000})", "{}"}) {
    backend_->Answer(answer);
    backend_->Hang(true);
    auto session = Create();
    const size_t reports = backend_->reports().size();
    std::thread start([&] { session->SetStarted(true); });
    EXPECT_TRUE(backend_->WaitForReports(reports + 1)) << answer;
    session->SetStarted(true);  // a second call
    EXPECT_EQ(backend_->begun_, 0) << answer;
    backend_->Hang(false);
    start.join();
    EXPECT_EQ(backend_->begun_.exchange(0), 1) << answer;
    table_.DeleteSession(session->handle());
  }
}

TEST_F(SessionTest, SilentWithoutAStart) {
  table_.DeleteSession(Create()->handle());
  EXPECT_TRUE(backend_->reports().empty());
}

TEST_F(SessionTest, AnEndDuringTheStartReportIsReportedWithTheId) {
  auto session = Create();
  backend_->Hang(true);
  std::thread start([&] { session->SetStarted(true); });
  ASSERT_TRUE(backend_->WaitForReports(1));
  std::thread end([&] { session->SetStarted(false); });
  while (session->started()) std::this_thread::yield();
  // The rest of the table does not wait for the back end.
  EXPECT_EQ(table_.CountRemoteSessions(), 0u);
  EXPECT_EQ(table_.GetSession(session->handle()), session);
  backend_->Hang(false);
  start.join();
  end.join();
  EXPECT_THAT(Progress(), ElementsAre(PROGRESS_START, PROGRESS_STOP));
  EXPECT_EQ(backend_->reports().back().session_id, 4711);
  table_.DeleteSession(session->handle());
}

TEST_F(SessionTest, UpdatesAndEndsFromManyThreadsStayInOrder) {
  backend_->Answer(R"({"result":20200,"data":{"session":{"id":42,"interval":1,
      "session_control":{"max_duration":1}}}})");
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this, i] {
      auto session = Create();
      session->SetStarted(true);
      std::this_thread::sleep_for(980ms + i * 10ms);  // beside both timers
      table_.DeleteSession(session->handle());
    });
  }
  for (auto& thread : threads) thread.join();
  int open = 0;
  for (uint32_t progress : Progress()) {
    open += progress == PROGRESS_START ? 1 : progress == PROGRESS_STOP ? -1 : 0;
  }
  EXPECT_EQ(open, 0);
}

TEST_F(SessionTest, EndsWhenItsTimeIsOver) {
  backend_->Answer(R"({"result":20200,"data":{"session":{"id":42,"interval":300,
      "session_control":{"max_duration":1}}}})");
  auto session = Create(SESSION_CHAT);
  session->SetStarted(true);
  EXPECT_TRUE(backend_->WaitForNote("end 2"));
  table_.DeleteSession(session->handle());
}

TEST_F(SessionTest, ReportsTransfers) {
  const struct {
    int connection, direction, result;
    uint64_t size, missing;
    uint32_t category, option;
    const char* amount;
  } cases[] = {{6, 1, 1, 1000, 0, 1, 16, "1000,1000"},
               {12, 1, 1, 3221225472, 0, 19, 112, "3072,3072"},
               {12, 2, 2, 3221225472, 3221225472, 19, 212, "3072,0"},
               {6, 2, 2, 10, 20, 1, 26, "10,0"}};
  for (const auto& c : cases) {
    auto session = Create(SESSION_REMOTE, c.connection);
    EXPECT_TRUE(
        session->ReportFileTransfer({c.direction, c.result, "/home/u/a b.txt", c.size, c.missing}));
    const SessionReport report = backend_->reports().back();
    EXPECT_EQ(report.category, c.category);
    EXPECT_EQ(report.option, c.option);
    EXPECT_EQ(report.amount, c.amount);
    EXPECT_EQ(report.item, "a b.txt");
    table_.DeleteSession(session->handle());
  }
  auto session = Create();
  EXPECT_FALSE(session->ReportFileTransfer({3, 1, "/a", 1, 0}));
  EXPECT_FALSE(session->ReportRemotePrintLog({1, ""}));
  EXPECT_EQ(backend_->reports().size(), std::size(cases));
  table_.DeleteSession(session->handle());
}

TEST_F(SessionTest, EndsAfterTheReportsOfItsFilesWhichDoNotWaitForThem) {
  auto session = Create();
  session->SetStarted(true);
  backend_->Hang(true);
  std::atomic<int> moved = 0;
  std::thread files([&] {
    for (; moved < 1100; ++moved) table_.ReportFileTransfer(4711, {1, 1, "/a", 1, 0});
  });
  EXPECT_TRUE(backend_->WaitForReports(3)) << "one by one";
  EXPECT_TRUE(Eventually([&] { return moved >= 1000; }));
  EXPECT_LT(moved, 1100) << "without limit";
  backend_->Hang(false);
  files.join();
  table_.DeleteSession(session->handle());
  EXPECT_EQ(backend_->reports().size(), 1102u);
  EXPECT_EQ(backend_->reports().back().progress, PROGRESS_STOP);
  EXPECT_EQ(backend_->reports().back().category, uint32_t{SESSION_REMOTE});
}

TEST_F(SessionTest, ReportsItsEndAfterSlowOnesOfFilesUnlessTheServiceStops) {
  auto session = Create();
  session->SetStarted(true);
  backend_->Hang(true);
  table_.ReportFileTransfer(4711, {1, 1, "/a", 1, 0});
  ASSERT_TRUE(backend_->WaitForReports(2));
  std::thread end([&] { table_.DeleteSession(session->handle()); });
  std::this_thread::sleep_for(3s);
  EXPECT_EQ(backend_->reports().size(), 2u);
  const auto begin = std::chrono::steady_clock::now();
  g_QuitRequested = true;
  EXPECT_TRUE(backend_->WaitForReports(3));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s) << "the service stops without it";
  g_QuitRequested = false;
  backend_->Hang(false);
  end.join();
}

TEST_F(SessionTest, ObeysTheBackEnd) {
  const struct {
    int state;
    const char* commands;
    std::vector<std::string> notes;
  } cases[] = {
      {6, R"({"force_logoff":true,"force_disconn":true})", {"signal 14", "restart"}},
      {4, R"({"force_logoff":true,"force_disconn":true})", {}},
      {6, R"({"force_disconn":true,"update_policy":true})", {"disconnect 3", "signal 5"}},
      {3, R"({"update_policy":true})", {}},
      {6,
       R"({"aggregate_permission":"0x5081"})",
       {"file 1", "clipboard 0", "control 1", "redirection"}},
      {6,
       R"({"copy_paste":true,"device_redirect":{"hid":true}})",
       {"file 0", "clipboard 1", "control 1", "redirection"}},
  };
  for (const auto& c : cases) {
    backend_->state_ = c.state;
    backend_->Answer(std::string(R"({"result":20200,"data":{"session":{"id":1}},"commands":)") +
                     c.commands + "}");
    auto session = Create();
    session->SetStarted(true);
    EXPECT_EQ(backend_->TakeNotes(), c.notes) << c.commands;
    table_.DeleteSession(session->handle());
  }
  backend_->Answer(R"({"result":20200,"data":{"session":{"id":1}},
      "commands":{"aggregate_permission":"20000","chat_transcript":"https://h/t"}})");
  auto session = Create(SESSION_FILE);
  session->SetStarted(true);
  EXPECT_TRUE(backend_->WaitForNote("directions 01"));
  EXPECT_EQ(session->transcript().url, "https://h/t");
  table_.DeleteSession(session->handle());
}

TEST_F(SessionTest, FindsAndCounts) {
  EXPECT_TRUE(table_.RemoteLimitReached().first);  // no policy yet
  table_.remote_limit_ = 2;
  auto first = Create();
  EXPECT_FALSE(table_.RemoteLimitReached().first);
  auto second = Create();
  EXPECT_NE(first->handle(), second->handle());
  EXPECT_TRUE(table_.RemoteLimitReached().first);
  EXPECT_EQ(table_.CountActiveSessions(), 0u);
  first->UpdateViewer([](ViewerInfo& viewer) { viewer.qlid = viewer.uuid = "x"; });
  EXPECT_EQ(table_.FindSessionByAccount("x", "x"), first);
  first->SetStarted(true);
  EXPECT_EQ(table_.CountActiveSessions(), 1u);
  EXPECT_EQ(table_.FindSessionById(4711), first);
  EXPECT_EQ(table_.FindSessionById(0), nullptr);  // the id of the second
  EXPECT_EQ(table_.FindSessionByAccount("", ""), nullptr);
  table_.DeleteSessionById(4711);
  table_.DeleteSession(second->handle());
  EXPECT_EQ(table_.GetSession(first->handle()), nullptr);
  table_.remote_limit_ = 0;
}

TEST_F(SessionTest, AdmitsNoMoreThanAllowedHoweverTheyCome) {
  table_.remote_limit_ = 3;
  std::vector<std::shared_ptr<Session>> sessions;
  for (int i = 0; i < 8; ++i)
    sessions.push_back(table_.CreateSession(6, SESSION_REMOTE, 0, "", false, false));
  std::atomic<int> admitted = 0;
  std::vector<std::thread> threads;
  for (const auto& session : sessions)
    threads.emplace_back([&] { admitted += table_.AdmitRemoteSession(*session); });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(admitted, 3);
  EXPECT_EQ(table_.CountRemoteSessions(), 0u);

  table_.remote_limit_ = 8;
  table_.SetClosed(true);
  EXPECT_TRUE(table_.RemoteLimitReached().first);
  EXPECT_FALSE(table_.AdmitRemoteSession(*sessions[0]));
  table_.SetClosed(false);
  EXPECT_TRUE(table_.AdmitRemoteSession(*sessions[0]));
  for (const auto& session : sessions) table_.DeleteSession(session->handle());
  table_.remote_limit_ = 0;
}

TEST(SessionPermission, ReadsHexadecimalTexts) {
  const struct {
    const char* text;
    std::vector<size_t> bits;
  } cases[] = {{"1", {0}},          {"0x1", {0}},        {"1-2", {1, 4}},
               {"30000", {16, 17}}, {"C0000", {18, 19}}, {"10000000000000001", {0, 64}},
               {"zz", {}}};
  for (const auto& c : cases) {
    SessionPermission permission;
    EXPECT_TRUE(permission.SetFromHex(c.text));
    std::vector<size_t> bits;
    for (size_t bit = 0; bit < 200; ++bit) {
      if (permission.Test(bit)) bits.push_back(bit);
    }
    EXPECT_EQ(bits, c.bits) << c.text;
    EXPECT_EQ(permission.Any(), !c.bits.empty());
  }
  EXPECT_FALSE(SessionPermission().SetFromHex(""));
}

class BusTest : private TestBus, public SessionTest {};

TEST_F(BusTest, ShowsWhoHasControlEvenIfTheBackEndRefusedHim) {
  ASSERT_TRUE(DBus::Service::Start());
  const auto shown = [] {
    std::vector<std::string> lines;
    System(
        "gdbus call --system --dest com.quillmere.streamer.Daemon"
        " --object-path /com/quillmere/streamer/Daemon"
        " --method org.freedesktop.DBus.Properties.Get"
        " com.quillmere.streamer.Status RemoteSessionClients",
        &lines);
    return lines.empty() ? "" : lines.front();
  };
  backend_->Answer(R"({"result":40000})");
  auto session = Create();
  session->UpdateViewer([](ViewerInfo& viewer) { viewer.display_name = "Bob"; });
  session->SetStarted(true);
  EXPECT_EQ(shown(), "(<['Bob']>,)");
  table_.DeleteSession(session->handle());
  EXPECT_EQ(shown(), "(<@as []>,)");

  // His end does not wait for a report that hangs.
  backend_->Answer(R"({"result":20200,"data":{"session":{"id":42,"interval":1}}})");
  session = Create();
  session->SetStarted(true);
  backend_->Hang(true);
  ASSERT_TRUE(backend_->WaitForReports(4));
  std::thread end([&] { session->SetStarted(false); });
  EXPECT_TRUE(Eventually([&] { return shown() == "(<@as []>,)"; }));
  backend_->Hang(false);
  end.join();
  table_.DeleteSession(session->handle());
  DBus::Service::Stop();
}

TEST_F(BusTest, TellsWhichOfTwoChatsHasEnded) {
  ASSERT_TRUE(DBus::Service::Start());
  std::vector<std::string> ids;
  const auto listener = DBus::ConnectBus(G_BUS_TYPE_SYSTEM);
  g_dbus_connection_signal_subscribe(
      listener.get(), nullptr, "org.freedesktop.DBus.Properties", "PropertiesChanged", nullptr,
      "com.quillmere.streamer.Status", G_DBUS_SIGNAL_FLAGS_NONE,
      [](auto, auto, auto, auto, auto, GVariant* parameters, gpointer data) {
        const GLibPtr<GVariant> changed(g_variant_get_child_value(parameters, 1));
        const char* id = nullptr;
        if (g_variant_lookup(changed.get(), "ChatSessionId", "&s", &id))
          static_cast<std::vector<std::string>*>(data)->push_back(id);
      },
      &ids, nullptr);
  // Answered once the bus knows of the subscription.
  const GLibPtr<GVariant> answer(g_dbus_connection_call_sync(
      listener.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "GetId", nullptr,
      nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));

  const auto start = [this](const char* answer) {
    backend_->Answer(answer);
    auto chat = Create(SESSION_CHAT);
    chat->SetStarted(true);
    return chat;
  };
  const auto first = start(R"({"result":20200,"data":{"session":{"id":5}}})");
  const auto second = start(R"({"result":20200,"data":{"session":{"id":6}}})");
  const auto refused = start(R"({"result":40000})");
  for (const auto& chat : {refused, first, second}) table_.DeleteSession(chat->handle());
  while (ids.size() < 6) g_main_context_iteration(nullptr, TRUE);
  EXPECT_THAT(ids, ElementsAre("5", "6", "5", "", "6", ""));

  g_dbus_connection_close_sync(listener.get(), nullptr, nullptr);
  DBus::Service::Stop();
}

}  // namespace
