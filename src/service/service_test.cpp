#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/byte_reader.h"
#include "base/registry.h"
#include "pipe/pipe_table.h"
#include "presence/be_mach.h"
#include "service/ctrl_mon.h"
#include "service/pipe_dispatch.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::_;
using testing::Return;

class MockLinks : public ServiceLinks {
 public:
  int BackendState() override { return state; }
  MOCK_METHOD(void, SignalBackend, (int), (override));
  MOCK_METHOD(void, Online, (), (override));
  MOCK_METHOD(void, RequestOffline, (), (override));
  MOCK_METHOD(bool, GetTeam, (const std::string&, const std::string&, Json*), (override));
  MOCK_METHOD(void, SendChatMessage, (const std::string&, const std::string&), (override));
  MOCK_METHOD(void, DisconnectChatById, (const std::string&, int), (override));
  MOCK_METHOD(void, InstallUpdate, (const std::string&, const std::string&, const std::string&),
              (override));
  bool CanAutoUpdate() override { return true; }
  bool CheckUpdate(int* http_status, Json* answer) override {
    *http_status = 200;
    *answer = offer;
    return true;
  }
  std::string CreateWorkDir(uint32_t) override {
    std::string path = directory + "/" + std::to_string(++made);
    std::filesystem::create_directories(path);
    return path;
  }

  std::atomic<int> state = QMSZorBEMach::WAIT_LOGIN;
  std::string directory = testing::TempDir() + "/updates" + std::to_string(getpid());
  int made = 0;
  Json offer;
};

/// The dispatcher with a desktop program at the other end of its pipe.
class DispatchTest : public testing::Test {
 protected:
  DispatchTest() {
    Registry::Instance().SetPath(links.directory + "/global.conf");
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    program.reset(ends[1]);
    auto pipe = std::make_shared<PipeMgr>(PIPE_GUI, UniqueFd(ends[0]), 0, [](auto...) {});
    pipe->Init(0);
    g_PipeMgrs.Set(PIPE_GUI, pipe);
    pipe->Start();
  }
  ~DispatchTest() override {
    g_PipeMgrs.Drop(PIPE_GUI);
    std::filesystem::remove_all(links.directory);
  }

  void Send(PIPE_TYPE pipe, int type, int cmd_id, const std::string& data = "") {
    dispatch.pipeMsgCallback(pipe, type, cmd_id, data.empty() ? nullptr : data.c_str(),
                             data.size());
  }
  /// The next message to the program: "type cmd_id data".
  std::string Received() {
    char header[kPipeHeaderSize] = {};
    recv(program.get(), header, sizeof(header), MSG_WAITALL);
    ByteReader reader(header, sizeof(header));
    reader.Skip(4);
    uint32_t type = reader.U32Le(), cmd_id = reader.U32Le();
    std::string data(reader.U32Le(), '\0');
    recv(program.get(), data.data(), data.size(), MSG_WAITALL);
    return std::to_string(type) + " " + std::to_string(cmd_id) + " " + data;
  }

  testing::StrictMock<MockLinks> links;
  UniqueFd program;
  PipeDispatch dispatch{links};
};

TEST_F(DispatchTest, LogsInFromAnyState) {
  EXPECT_CALL(links, Online());
  Send(PIPE_GUI, 0, 0);
  links.state = QMSZorBEMach::WAIT_LOGOUT;
  EXPECT_CALL(links, RequestOffline());
  EXPECT_CALL(links, SignalBackend(PROSIG_SYS2BE_LOGOUT));
  Send(PIPE_GUI, 0, 0);
  links.state = QMSZorBEMach::START;
  EXPECT_CALL(links, Online());
  std::jthread machine([this] {
    std::this_thread::sleep_for(50ms);
    links.state = QMSZorBEMach::WAIT_LOGIN;
  });
  Send(PIPE_GUI, 0, 0);
}

TEST_F(DispatchTest, AppliesNewSettingsOnceWhenTheMachineIsReady) {
  std::atomic<bool> applied = false;
  EXPECT_CALL(links, SignalBackend(PROSIG_SYS2BE_INITHB_UPDATE)).WillOnce([&] { applied = true; });
  Send(PIPE_GUI, 8, 0);
  Send(PIPE_GUI, 8, 0);
  links.state = QMSZorBEMach::WAIT_LOGOUT;
  while (!applied) std::this_thread::sleep_for(1ms);
}

TEST_F(DispatchTest, TellsWhoAdministersTheTeam) {
  Registry::Instance().WriteString("CloudTeamID", "7");
  auto answer = [](const char* role, int id) {
    return Json{{"result", 20200},
                {"data",
                 {{"business_team",
                   {{"id", id}, {"user", {{"role", role}, {"qlid", "ann"}, {"status", 1}}}}}}}};
  };
  const std::string refused = "28 0 ann\0You are not an admin on this Quillmere Business team."s;
  const struct {
    Json answer;
    std::string reply;
  } cases[] = {
      {answer("owner", 7), "28 1 ann"},
      {answer("member", 7), refused},
      {answer("admin", 8), refused},
      {{{"result", 20200}, {"data", {{"business_team", nullptr}}}}, "28 0 ann"},
      {{{"result", 40100}, {"messages", {"Wrong password"}}}, "28 0 ann\0Wrong password"s},
      {{{"result", 20200}, {"data", "no object"}}, "28 0 ann"},
  };
  for (const auto& test : cases) {
    EXPECT_CALL(links, GetTeam("ann", "secret", _)).WillOnce([&](auto, auto, Json* out) {
      *out = test.answer;
      return true;
    });
    Send(PIPE_GUI, 32, 0, "ann\0secret"s);
    EXPECT_EQ(Received(), test.reply) << test.answer;
  }
  Send(PIPE_GUI, 32, 0, "ann");  // without a password nobody is asked
}

TEST_F(DispatchTest, PassesOnWhatTheChatWindowSays) {
  EXPECT_CALL(links, SendChatMessage("17", "Hello"));
  EXPECT_CALL(links, DisconnectChatById("17", 4));
  Send(PIPE_CHAT, 38, 0, "17\0ann\0Hello"s);
  Send(PIPE_CHAT, 38, 1, "17\0ann\0Hello"s);  // belongs to a remote session
  Send(PIPE_CHAT, 38, 0, "17\0ann\0"s);
  Send(PIPE_GUI, 38, 0, "17\0ann\0Hello"s);
  Send(PIPE_CHAT, 39, 0, "17");
  Send(PIPE_CHAT, 39, 0);
}

TEST_F(DispatchTest, InstallsOnlyThePackageThatWasOffered) {
  GLOBAL_ASIO = std::make_shared<BoostAsio>("pool", 1);
  links.offer = {
      {"data",
       {{"version", "9"},
        {"sha256", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"}}}};
  Send(PIPE_GUI, 31, 0);
  EXPECT_EQ(Received(), "27 0 9");
  Send(PIPE_GUI, 31, 1);
  std::string user_dir = Received().substr(5);
  ASSERT_TRUE(std::filesystem::is_directory(user_dir));

  std::ofstream(user_dir + "/good.deb") << "abc";
  std::ofstream(user_dir + "/bad.deb") << "abd";
  std::filesystem::create_symlink("good.deb", user_dir + "/link.deb");
  ASSERT_EQ(mkfifo((user_dir + "/fifo.deb").c_str(), 0600), 0);
  for (const char* name : {"/bad.deb", "/link.deb", "/fifo.deb", "/missing.deb", ""})
    Send(PIPE_GUI, 31, 7, user_dir + name);

  EXPECT_CALL(links, InstallUpdate(_, "9", _))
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
