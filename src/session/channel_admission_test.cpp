#include "session/channel_admission.h"

#include <fmt/format.h>

#include "pipe/testing/program.h"
#include "session/testing/controller_fixture.h"

namespace {

constexpr int64_t kFull = 43;  // a session that can have no more file-transfer channels

/// Chats and file sessions that end as soon as they begin.
class TestChannels : public PreSessionChannels {
 public:
  class TestChannel : public Channel {
   public:
    TestChannel(Diary& diary, std::shared_ptr<Session> session)
        : diary_(diary), session_(std::move(session)) {}
    ~TestChannel() override {
      diary_.Add("end");
      if (session_) SessionMgr::Instance().DeleteSession(session_->handle());
    }
    std::shared_ptr<Session> session() override { return session_; }
    void Run() override {
      diary_.Add("run");
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }

   private:
    Diary& diary_;
    const std::shared_ptr<Session> session_;
  };

  explicit TestChannels(Diary& diary) : diary_(diary) {}
  std::unique_ptr<Channel> Create(SessionCategory category, const Json& viewer) {
    auto session = SessionMgr::Instance().CreateSession(6, category, 0, "KEY", true, false);
    session->UpdateViewer([&viewer](ViewerInfo& info) {
      info.display_name = JsonToString(JsonMember(viewer, "displayName"));
    });
    return std::make_unique<TestChannel>(diary_, session);
  }
  std::unique_ptr<Channel> CreateChat(const Stream&, const Json& viewer, bool) override {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // others may come meanwhile
    return Create(SESSION_CHAT, viewer);
  }
  std::unique_ptr<Channel> CreateFile(const Stream&, const Json& viewer, bool) override {
    return Create(SESSION_FILE, viewer);
  }
  std::unique_ptr<Channel> CreateFTC(const Stream&, int64_t id, bool remote) override {
    if (id == kFull) return nullptr;
    diary_.Add((remote ? "remote" : "file") + std::to_string(id & 0xFFFF));
    return std::make_unique<TestChannel>(diary_, nullptr);
  }
  void CloseSessions(int reason, std::optional<SessionKind> kind) override {
    diary_.Add(fmt::format("close{}{}", reason, kind == SessionKind::Chat ? ":chats" : ""));
  }
  bool DisconnectChat(int64_t, int) override { return false; }
  bool DisconnectFile(int64_t, int) override { return false; }
  bool DisconnectFTC(int64_t, int) override { return false; }
  void StopAllChats() override {}
  void SendChatMessage(int64_t, const std::string&) override {}
  void SetFileTransferControl(bool, bool, int) override {}

 private:
  Diary& diary_;
};

class ChannelAdmissionTest : public ControllerTest {
 protected:
  ChannelAdmissionTest() { SessionMgr::Instance().chat_limit_ = 1; }

  /// The host's answer, from its type on: "(type)result text"; empty without one.
  static std::string Ask(uint16_t type, const std::string& json,
                         std::string proof = {TestViewer::kProof, 20}) {
    TestViewer viewer;
    EXPECT_FALSE(SessionAdmission::Get()->Serve(viewer.stream,
                                                TestViewer::Record(type, proof + json + '\0')));
    const std::string answer = viewer.Receive(TLV_ZEPAMSG, 0);
    if (answer.size() < 5) return answer;
    return fmt::format("({}){} {}", int{answer[1]}, int{answer[4]}, answer.substr(5));
  }
};

const std::string kAnn = R"({"displayName":"Ann@home"})";

TEST_F(ChannelAdmissionTest, RefusesWhatIsNotThere) {
  Start();
  EXPECT_EQ(Ask(27, kAnn), "(28)1 {}");
  EXPECT_EQ(Ask(29, kAnn), "(30)12 ");
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer));
  Introduce(viewer);
  const std::string key = controller_->GetFirstSession()->session_->key();
  EXPECT_EQ(Ask(33, R"({"sessionKey":")" + key + "\"}"), "(34)1 {}");
}

TEST_F(ChannelAdmissionTest, ChatsWithTheDesktopUser) {
  ControllerSetup setup;
  setup.channels = std::make_shared<TestChannels>(diary_);
  Start(setup);
  EXPECT_EQ(Ask(27, kAnn, std::string(20, 'x')), "(28)1 {}");
  EXPECT_EQ(Ask(27, "{"), "(28)1 {}");
  EXPECT_EQ(diary_.Take(), "");
  EXPECT_EQ(Ask(27, kAnn), "(28)0 {}");  // but the window doesn't come
  EXPECT_EQ(diary_.Take(), "end");

  TestProgram window(PIPE_CHAT);
  EXPECT_EQ(Ask(27, kAnn), "(28)0 {}");
  EXPECT_EQ(diary_.Take(), "run end");
  EXPECT_EQ(window.Receive().text, std::string("4294967297\0Ann\0\0", 16) + '\0');
  EXPECT_EQ(back_end_->Reports(PROGRESS_STOP), 1);
}

TEST_F(ChannelAdmissionTest, OnePlaceIsForOneOfThoseWhoComeTogether) {
  ControllerSetup setup;
  setup.channels = std::make_shared<TestChannels>(diary_);
  Start(setup);
  TestProgram window(PIPE_CHAT);
  std::thread other([] { Ask(27, kAnn); });
  EXPECT_EQ(Ask(27, kAnn), "(28)0 {}");
  other.join();
  EXPECT_EQ(diary_.Take(), "run end run end");
}

TEST_F(ChannelAdmissionTest, FilesNeedAnAccountOfTheComputer) {
  ControllerSetup setup;
  setup.channels = std::make_shared<TestChannels>(diary_);
  Start(setup);
  SessionMgr::Instance().file_limit_ = 1;
  EXPECT_EQ(Ask(29, kAnn, std::string(20, 'x')), "(30)12 ");
  EXPECT_EQ(diary_.Take(), "");
  EXPECT_EQ(Ask(29, kAnn), "(30)20 ");
  EXPECT_EQ(Ask(29, R"({"osAcct":"nobody","osPwd":"wrong"})"), "(30)12 ");
  EXPECT_EQ(diary_.Take(), "") << "a channel's end would close the connection";
}

TEST_F(ChannelAdmissionTest, FurtherChannelsNeedTheSessionsKey) {
  ControllerSetup setup;
  setup.channels = std::make_shared<TestChannels>(diary_);
  Start(setup);
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer));
  const std::string remote = controller_->GetFirstSession()->session_->key();
  const auto request = [](const std::string& id, const std::string& key) {
    return fmt::format(R"({{"fileSessionID":{0},"remoteSessionID":{0},"sessionKey":"{1}"}})", id,
                       key);
  };
  EXPECT_EQ(Ask(33, request("0", remote)), "(34)1 {}");  // unknown to the back end
  Introduce(viewer);
  const auto file = SessionMgr::Instance().CreateSession(6, SESSION_FILE, 42, "KEY", true, false);
  const auto full =
      SessionMgr::Instance().CreateSession(6, SESSION_FILE, kFull, "KEY", true, false);
  const struct {
    uint16_t type;
    std::string request;
    const char* answer;
    const char* done;
  } cases[] = {{33, request("9", remote), "(34)0 {}", "remote1 run end"},
               {33, request("42", "KEY"), "(34)0 {}", "file42 run end"},
               {33, request("42", "KEX"), "(34)1 {}", ""},
               {33, request("41", "KEY"), "(34)1 {}", ""},
               {33, request("43", "KEY"), "(34)1 {}", ""},
               {33, request("-1", remote), "", ""},
               {33, request("42", ""), "", ""},
               {33, "{", "", ""},
               {39, request("9", remote), "(40)0 {}", "remote1 run end"},
               {39, request("42", "KEY"), "(40)1 {}", ""},
               {39, request("-1", remote), "", ""},
               {99, request("9", remote), "", ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(Ask(c.type, c.request), c.answer) << c.request;
    EXPECT_EQ(diary_.Take(), c.done) << c.request;
  }
  SessionMgr::Instance().DeleteSession(file->handle());
  SessionMgr::Instance().DeleteSession(full->handle());
  controller_->DisconnectAll(DISCONNECT_BY_USER);
  controller_->EndSessions(SessionKind::Chat);
  EXPECT_EQ(diary_.Take(), "close4 close1:chats");
}

}  // namespace
