#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "base/test_eventually.h"
#include "session/client_info.h"
#include "session/cmd_channel_receiver.h"
#include "session/session_events.h"
#include "session/socket_manager.h"
#include "session/testing/viewer.h"
#include "sessiontable/session_mgr.h"

namespace {

using namespace std::chrono_literals;

/// Stands for the session's environment.
class Environment : public CBaseObj {
 public:
  void HandleEvent(const ObjEvent* event) override {
    std::lock_guard lock(mutex_);
    if (event->type == EVENT_CLIENT_COMMAND) {
      commands_.push_back(*reinterpret_cast<const CommandMsg*>(event->data));
    } else {
      ++exits_;
    }
    changed_.notify_all();
  }
  bool WaitForCommands(size_t count) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 5s, [&] { return commands_.size() >= count; });
  }
  bool WaitForExit() {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 5s, [&] { return exits_ > 0; });
  }

  std::mutex mutex_;  // guards the rest
  std::condition_variable changed_;
  std::vector<CommandMsg> commands_;
  int exits_ = 0;
};

std::string Bytes(const CommandMsg& command) {
  return {reinterpret_cast<const char*>(&command), sizeof command};
}

class CommandChannelTest : public testing::Test {
 protected:
  std::shared_ptr<CCmdChannelReceiver> Start(std::chrono::seconds silence = 60s) {
    auto receiver =
        std::make_shared<CCmdChannelReceiver>(environment_.get(), viewer_.stream, silence);
    receiver->Connect("ToEnvMgr", environment_.get());
    receiver->Connect("Exit", environment_.get());
    receiver->Start();
    return receiver;
  }

  std::shared_ptr<Environment> environment_ = std::make_shared<Environment>();
  TestViewer viewer_;
};

TEST_F(CommandChannelTest, ForwardsCommandsAndReturnsKeepAlives) {
  auto receiver = Start();
  const std::string keep_alive = Bytes({.type = 1, .wparam = 7});
  viewer_.Send(keep_alive, TLV_CMD_C2S);
  EXPECT_EQ(viewer_.Receive(TLV_CMD_S2C), keep_alive);
  viewer_.Send(Bytes({.plugin = 5, .type = 2}), TLV_CMD_C2S);
  EXPECT_EQ(viewer_.Receive(TLV_CMD_S2C, 1), "");
  viewer_.Send(Bytes({.type = 3, .wparam = 1}).substr(0, 40), TLV_CMD_C2S);
  ASSERT_TRUE(environment_->WaitForCommands(1));
  viewer_.Send(Bytes({.type = 7}), TLV_CMD_C2S);
  ASSERT_TRUE(environment_->WaitForCommands(2));
  EXPECT_EQ(receiver->Join(-1), 0);
  EXPECT_EQ(environment_->commands_[0].type, 3);
  EXPECT_EQ(environment_->exits_, 0);
}

TEST_F(CommandChannelTest, ReportsALostViewer) {
  auto receiver = Start();
  viewer_.link->Close();
  EXPECT_TRUE(environment_->WaitForExit());
}

TEST_F(CommandChannelTest, ReportsASilentViewer) {
  auto receiver = Start(0s);
  EXPECT_TRUE(environment_->WaitForExit());
}

/// Counts the reports to the back end.
struct Backend : SessionLinks {
  SessionReportAnswer SendReport(const SessionReport&) override {
    ++reports;
    return {};
  }
  std::atomic<int> reports = 0;
};

class ClientInfoTest : public CommandChannelTest {
 protected:
  ClientInfoTest() {
    SessionMgr& table = SessionMgr::Instance();
    table.SetExecutor(std::make_shared<BoostAsio>("POOL", 1));
    table.SetLinks(backend);
    env->command_channel_ = true;
    env->session_ = table.CreateSession(6, SESSION_REMOTE, 0, "", true, false);
    EXPECT_EQ(sockets_.Attach(env, viewer_.stream), 0);
  }
  ~ClientInfoTest() override { SessionMgr::Instance().DeleteSession(env->session_->handle()); }

  const std::shared_ptr<Backend> backend = std::make_shared<Backend>();
  const std::shared_ptr<CEnvData> env = std::make_shared<CEnvData>();

 private:
  CSocketManager sockets_;
};

TEST_F(ClientInfoTest, ASilentViewerLeavesUnlessItsDeviceIsKnown) {
  for (const char* device : {"known", ""}) {
    env->session_->UpdateViewer([device](ViewerInfo& viewer) { viewer.uuid = device; });
    CClientInfo info(environment_.get(), env, 10ms);
    info.Start();
    EXPECT_EQ(info.Join(10000), 0);
    EXPECT_EQ(environment_->WaitForExit(), !*device) << device;
  }
}

TEST_F(ClientInfoTest, AsksTheViewerUntilItNamesItsDevice) {
  auto info = std::make_shared<CClientInfo>(environment_.get(), env);
  info->Start();
  for (uint32_t item : {2, 8, 9, 0}) {
    std::string question;
    while (question.size() < sizeof(CommandMsg)) {
      std::string part(sizeof(CommandMsg) - question.size(), '\0');
      const ssize_t count = viewer_.link->recv_tlv(TLV_CMD_S2C, part.data(), part.size(), 5);
      ASSERT_GT(count, 0);
      question += part.substr(0, count);
    }
    EXPECT_EQ(question, Bytes({.type = 6, .wparam = item}));
  }
  const auto answer = [&info](uint32_t item, const char* text, uint32_t lparam = 0) {
    CommandMsg message = {.type = 6, .wparam = item, .lparam = lparam};
    message.set_text(text);
    info->HandleClientInfo(message);
  };
  const auto repeat = [&answer] {
    for (int i = 0; i < 200; ++i) answer(8, "ann@", 2 << 16 | 1);
  };
  std::thread tunnel(repeat);  // commands may come there and on the relay
  repeat();
  tunnel.join();
  answer(8, "not this", 2 << 16 | 1);
  answer(8, "home", 2 << 16 | 2);
  answer(0, "");
  answer(12, "x");
  EXPECT_EQ(backend->reports, 0);
  answer(0, "AB-1");
  answer(0, "AB-1");
  EXPECT_EQ(info->Join(5000), 0);
  EXPECT_TRUE(Eventually([this] { return backend->reports == 1; }));
  EXPECT_EQ(env->session_->viewer().uuid, "ab-1");
  EXPECT_EQ(env->session_->viewer().qlid, "ann@home");
}

TEST_F(CommandChannelTest, SocketsFollowTheFeatures) {
  auto env = std::make_shared<CEnvData>();
  CSocketManager sockets;
  EXPECT_EQ(sockets.Attach(env, nullptr), -1);
  EXPECT_EQ(sockets.Attach(env, viewer_.stream), 0);
  EXPECT_TRUE(env->video_stream_ && env->control_stream_ && env->audio_stream_ && env->mic_stream_);
  EXPECT_FALSE(env->cmd_s2c_stream_ || env->data_c2s_stream_);
  env->data_channel_ = true;
  EXPECT_EQ(sockets.Attach(env, viewer_.stream), 0);
  EXPECT_EQ(env->data_c2s_stream_->tag(), TLV_DATA_C2S);
  env->video_stream_->close();
  EXPECT_TRUE(viewer_.link->IsConnected());
  sockets.Close();
  EXPECT_FALSE(viewer_.link->IsConnected());
  sockets.CloseAuthSocket();
}

}  // namespace
