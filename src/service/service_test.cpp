#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "backend/testing/cloud_fixture.h"
#include "base/test_eventually.h"
#include "pipe/testing/program.h"
#include "presence/testing/test_backend.h"
#include "service/ctrl_mon.h"
#include "service/pipe_dispatch.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::_;

/// Keeps what the chat window asks for.
class Channels : public PreSessionChannels {
 public:
  std::unique_ptr<Channel> CreateChat(const Stream&, const Json&, bool) override { return {}; }
  std::unique_ptr<Channel> CreateFile(const Stream&, const Json&, bool) override { return {}; }
  std::unique_ptr<Channel> CreateFTC(const Stream&, int64_t, bool) override { return {}; }
  void CloseSessions(int, std::optional<SessionKind>) override {}
  bool DisconnectChat(int64_t id, int reason) override {
    done += fmt::format("end {} {};", id, reason);
    return true;
  }
  bool DisconnectFile(int64_t, int) override { return false; }
  bool DisconnectFTC(int64_t, int) override { return false; }
  void StopAllChats() override {}
  void SendChatMessage(int64_t id, const std::string& text) override {
    done += fmt::format("say {} {};", id, text);
  }
  void SetFileTransferControl(bool, bool, int) override {}

  std::string done;
};

/// Offers one package, and keeps the last one that was to be installed.
class Updates : public SoftwareUpdates {
 public:
  explicit Updates(std::string directory) : directory_(std::move(directory)) {}
  void CheckAndDownload(bool, bool, bool) override {}
  void ReportUpdateResult() override {}
  bool CanAutoUpdate() override { return true; }
  bool CheckUpdate(int* http_status, Json* answer) override {
    *http_status = 200;
    *answer = offer;
    return true;
  }
  std::string CreateWorkDir(uint32_t) override {
    std::string path = directory_ + "/" + std::to_string(++made_);
    std::filesystem::create_directories(path);
    return path;
  }
  std::string GetReleaseNotes(const Json&, const std::string&) override { return ""; }
  MOCK_METHOD(void, InstallOffered, (const std::string&, const Json&, const std::string&),
              (override));

  Json offer;

 private:
  const std::string directory_;
  int made_ = 0;
};

/// The dispatcher with a desktop program at the other end of its pipe.
class DispatchTest : public CloudTest {
 protected:
  void Send(PIPE_TYPE pipe, int type, int cmd_id, const std::string& data = "") {
    dispatch.pipeMsgCallback(pipe, type, cmd_id, data.empty() ? nullptr : data.c_str(),
                             data.size());
  }

  TestBackend backend;
  TestProgram program{PIPE_GUI};
  const std::shared_ptr<Channels> channels = std::make_shared<Channels>();
  const std::shared_ptr<testing::StrictMock<Updates>> updates =
      std::make_shared<testing::StrictMock<Updates>>(directory_ / "updates");
  const Parts parts{.backend = &backend, .channels = channels, .updates = updates};
  PipeDispatch dispatch{parts};
};

TEST_F(DispatchTest, LogsInFromAnyState) {
  using Signals = std::vector<BackendSignal>;
  backend.state = QMSZorBEMach::WAIT_LOGIN;
  Send(PIPE_GUI, 0, 0);
  EXPECT_EQ(backend.TakeSignals(), Signals{PROSIG_SYS2BE_LOGIN});
  backend.state = QMSZorBEMach::WAIT_LOGOUT;
  Send(PIPE_GUI, 0, 0);
  EXPECT_EQ(backend.TakeSignals(), Signals{PROSIG_SYS2BE_LOGOUT});
  EXPECT_TRUE(backend.env_.offline_requested_);
  EXPECT_TRUE(backend.env_.login_requested_);
  backend.state = QMSZorBEMach::START;
  std::jthread machine([this] {
    std::this_thread::sleep_for(50ms);
    backend.state = QMSZorBEMach::WAIT_LOGIN;
  });
  Send(PIPE_GUI, 0, 0);
  EXPECT_EQ(backend.TakeSignals(), Signals{PROSIG_SYS2BE_LOGIN});

  backend.env_.team_name_ = "T";
  backend.env_.team_owner_ = "o";
  Send(PIPE_GUI, 0, 0);
  EXPECT_EQ(backend.TakeSignals(), Signals{PROSIG_SYS2BE_LOGIN}) << "it knows the team, but waits";
  backend.state = QMSZorBEMach::WAIT_LOGOUT;
  backend.env_.signed_on_ = true;
  backend.env_.login_requested_ = false;
  Send(PIPE_GUI, 0, 0);
  EXPECT_EQ(backend.TakeSignals(), Signals{});
  EXPECT_FALSE(backend.env_.login_requested_);
  backend.env_.signed_on_ = false;
  Send(PIPE_GUI, 0, 0);
  EXPECT_EQ(backend.TakeSignals(), Signals{});
  EXPECT_TRUE(backend.env_.login_requested_) << "the login under way may fail";
}

TEST_F(DispatchTest, AppliesNewSettingsOnceWhenTheMachineIsReady) {
  backend.state = QMSZorBEMach::LOGIN;
  Send(PIPE_GUI, 8, 0);
  Send(PIPE_GUI, 8, 0);
  EXPECT_TRUE(backend.TakeSignals().empty());
  backend.state = QMSZorBEMach::WAIT_LOGOUT;
  std::vector<BackendSignal> signals;
  EXPECT_TRUE(Eventually([&] { return !(signals = backend.TakeSignals()).empty(); }));
  EXPECT_EQ(signals, std::vector{PROSIG_SYS2BE_INITHB_UPDATE});
}

TEST_F(DispatchTest, TellsWhoAdministersTheTeam) {
  UseGateway();
  registry_.WriteString("CloudTeamID", "7");
  auto answer = [](const char* role, int id) {
    return Json{{"result", 20200},
                {"data",
                 {{"business_team",
                   {{"id", id}, {"user", {{"role", role}, {"qlid", "ann"}, {"status", 1}}}}}}}};
  };
  const std::string refused = "ann\0You are not an admin on this Quillmere team."s;
  const struct {
    Json answer;
    int is_admin;
    std::string reply;
  } cases[] = {
      {answer("owner", 7), 1, "ann"},
      {answer("member", 7), 0, refused},
      {answer("admin", 8), 0, refused},
      {{{"result", 20200}, {"data", {{"business_team", nullptr}}}}, 0, "ann"},
      {{{"result", 40100}, {"messages", {"Wrong password"}}}, 0, "ann\0Wrong password"s},
      {{{"result", 20200}, {"data", "no object"}}, 0, "ann"},
  };
  for (const auto& test : cases) {
    Answer({{"*", {{"body", test.answer.dump()}}}});
    Send(PIPE_GUI, 32, 0, "ann\0secret"s);
    const TestProgram::Message reply = program.Receive();
    EXPECT_EQ(reply, (TestProgram::Message{28, test.is_admin, test.reply})) << test.answer;
  }
  Requests();
  Send(PIPE_GUI, 32, 0, "ann");
  EXPECT_TRUE(Requests().empty()) << "nobody is asked without a password";
}

TEST_F(DispatchTest, EnrolsForThoseOnlyWhomPolkitAuthorises) {
  std::ofstream(directory_ / "pkcheck")
      << "#!/bin/sh\necho \"$@\" >" << directory_ / "asked" << "\nexit 1\n";
  std::filesystem::permissions(directory_ / "pkcheck", std::filesystem::perms::owner_all);
  const auto path = GetProcessEnv("PATH");
  SetProcessEnv("PATH", directory_.string() + ":" + *path);
  TestProgram stranger(PIPE_GUI, [](auto...) {}, {.pid = 42, .uid = 65534, .gid = 65534});
  Send(PIPE_GUI, 15, 0, "CODE");
  const TestProgram::Message answer = stranger.Receive();
  EXPECT_EQ(answer.type, 16);
  EXPECT_EQ(answer.cmd_id, 2);
  std::string asked;
  std::getline(std::ifstream(directory_ / "asked"), asked);
  EXPECT_EQ(asked,
            "--action-id com.quillmere.streamer.config --process 42,0,65534 "
            "--allow-user-interaction");
  SetProcessEnv("PATH", *path);
}

TEST_F(DispatchTest, ANewEnrolmentEndsOneWhoseDialogNobodyAnswers) {
  const std::string asked = directory_ / "asked";
  const auto dialogs = [&asked] {
    std::error_code none;
    const auto size = std::filesystem::file_size(asked, none);
    return none ? 0 : size;
  };
  std::ofstream(directory_ / "pkcheck") << "#!/bin/sh\nprintf x >>" << asked << "\n[ $(wc -c <"
                                        << asked << ") = 1 ] && exec sleep 1000\nexit 1\n";
  std::filesystem::permissions(directory_ / "pkcheck", std::filesystem::perms::owner_all);
  const auto path = GetProcessEnv("PATH");
  SetProcessEnv("PATH", directory_.string() + ":" + *path);
  TestProgram stranger(PIPE_GUI, [](auto...) {}, {.pid = 42, .uid = 65534, .gid = 65534});
  Send(PIPE_GUI, 15, 0, "CODE");
  ASSERT_TRUE(Eventually([&] { return dialogs() == 1; }));
  Send(PIPE_GUI, 15, 0, "CODE");  // the same once more
  Send(PIPE_GUI, 15, 0, "OTHER");
  EXPECT_EQ(stranger.Receive().cmd_id, 2);
  EXPECT_EQ(dialogs(), 2u);
  SetProcessEnv("PATH", *path);
}

TEST_F(DispatchTest, PassesOnWhatTheChatWindowSays) {
  Send(PIPE_CHAT, 38, 0, "17\0ann\0Hello"s);
  Send(PIPE_CHAT, 38, 1, "17\0ann\0Hello"s);  // belongs to a remote session
  Send(PIPE_CHAT, 38, 0, "17\0ann\0"s);
  Send(PIPE_GUI, 38, 0, "17\0ann\0Hello"s);
  Send(PIPE_CHAT, 39, 0, "17");
  Send(PIPE_CHAT, 39, 0);
  EXPECT_EQ(channels->done, "say 17 Hello;end 17 4;");
}

TEST_F(DispatchTest, TakesAPackageOutOfTheUsersHands) {
  GLOBAL_ASIO = std::make_shared<BoostAsio>("pool", 1);
  updates->offer = {{"data", {{"version", "9"}}}};
  Send(PIPE_GUI, 31, 0);
  EXPECT_EQ(program.Receive(), (TestProgram::Message{27, UPDATE_CHECK, "9"}));
  Send(PIPE_GUI, 31, 1);
  std::string user_dir = program.Receive().text;
  ASSERT_TRUE(std::filesystem::is_directory(user_dir));

  std::ofstream(user_dir + "/good.deb") << "abc";
  std::filesystem::create_symlink("good.deb", user_dir + "/link.deb");
  ASSERT_EQ(mkfifo((user_dir + "/fifo.deb").c_str(), 0600), 0);
  for (const char* name : {"/link.deb", "/fifo.deb", "/missing.deb", ""})
    Send(PIPE_GUI, 31, 7, user_dir + name);

  EXPECT_CALL(*updates, InstallOffered(_, updates->offer["data"], _))
      .WillOnce([&](const std::string& package, auto, const std::string& directory) {
        EXPECT_EQ(package, directory + "/update.deb");
        EXPECT_NE(directory, user_dir);
        EXPECT_EQ(std::filesystem::status(directory).permissions(),
                  std::filesystem::perms::owner_all);
        EXPECT_EQ(std::filesystem::file_size(package), 3u);
      });
  Send(PIPE_GUI, 31, 7, user_dir + "/good.deb");
  EXPECT_FALSE(std::filesystem::exists(user_dir));
  GLOBAL_ASIO.reset();
}

TEST(CtrlMon, RestartsAServiceWhoseBackEndHangs) {
  std::atomic<int> state = QMSZorBEMach::WAIT_LOGOUT, reads = 0, restarts = 0;
  std::atomic<bool> retries = false;
  CtrlMon monitor(
      [&] {
        ++reads;
        return CtrlMon::State{state, "state", retries ? reads / 40u : 0u};
      },
      1ms, [&] { ++restarts; });
  monitor.Start();
  while (reads < 200) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(restarts, 0) << "it may stay there";
  retries = true;
  state = QMSZorBEMach::LOGIN;
  for (int before = reads; reads < before + 200;) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(restarts, 0) << "slow requests are no hang";
  retries = false;
  int before = reads;
  while (restarts == 0) std::this_thread::sleep_for(1ms);
  EXPECT_GE(reads - before, 61);
}

}  // namespace
