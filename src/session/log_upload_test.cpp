#include "session/log_upload.h"

#include <sys/stat.h>
#include <unistd.h>

#include <future>

#include "backend/testing/cloud_fixture.h"
#include "base/paths.h"
#include "pipe/testing/program.h"
#include "session/session_chat.h"
#include "session/testing/links.h"
#include "sessiontable/session_mgr.h"

namespace {

namespace fs = std::filesystem;

class UploadTest : public CloudTest {
 protected:
  UploadTest() {
    UseGateway();
    SessionMgr::Instance().SetLinks(std::make_shared<SessionLinks>());
    SessionMgr::Instance().SetExecutor(std::make_shared<BoostAsio>("POOL", 1));
  }
  static void Write(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
  }
  /// With that HTTP status for each file. Returns what its caller is told.
  bool Upload(int status) {
    Answer({{"POST /api/varnok/v3/upload_log",
             {{"body", R"({"result":20200,"data":{"session_code":"S1",
                      "upload_url":"https://logs.quillmere.test/up"}})"}}},
            {"POST /up", {{"status", status}}},
            {"PUT /api/varnok/v3/upload_log", {{"body", R"({"result":20200})"}}}});
    LogUpload upload(links_);
    std::promise<bool> uploaded;
    upload.UploadLogs(LogUpload::FOR_BACKEND, [&](bool result) { uploaded.set_value(result); });
    return uploaded.get_future().get();
  }
  const std::shared_ptr<ControllerLinks> links_ = std::make_shared<TestLinks>();
};

TEST_F(UploadTest, SendsWhatItCollects) {
  const fs::path program = GetExeDir(), log = program / "log", user = log / "user";
  Write(user / "one.log", "first");
  Write(log / "qmf.log", "the service's");
  Write(user / "qmf.log", "forged");
  Write(user / "two;.log", "skipped");
  Write(user / "agent_db.txt", "private");
  Write(program / "config/ssl/key.pem", "private");
  Write(program / "config/global.conf",
        "[INSTALL]\nFallbackPassword=private\n[RMM]\nrmm_code=private\nPW=private\n"
        "PortalScreencastRestoreToken=private\n");
  fs::create_symlink("/etc/passwd", user / "link.log");
  Write(user / "holes.log", "grows");
  fs::resize_file(user / "holes.log", 300 << 20);
  EXPECT_TRUE(Upload(200));
  const auto requests = Requests();
  EXPECT_FALSE(Upload(503)) << "no file arrives";
  fs::remove_all(log);
  fs::remove_all(program / "config");

  ASSERT_EQ(requests.size(), 5u);
  std::string uploaded;
  for (size_t i = 1; i < 4; ++i) uploaded += requests[i].value("body", "");
  EXPECT_THAT(uploaded, testing::HasSubstr("first"));
  EXPECT_THAT(uploaded, testing::HasSubstr("the service's"));
  EXPECT_THAT(uploaded, testing::Not(testing::HasSubstr("forged")));
  EXPECT_THAT(uploaded, testing::HasSubstr("rmm_code=******"));
  EXPECT_THAT(uploaded, testing::Not(testing::HasSubstr("private")));
  EXPECT_THAT(requests[4].value("query", ""), testing::HasSubstr("session_code=S1&result=2"));
  EXPECT_FALSE(fs::exists(program / "uploads"));
}

/// Any local user can say that the record of a chat is ready, and name a file.
TEST_F(UploadTest, TakesOnlyTheChatRecordThatItAskedFor) {
  Answer({{"PUT /chat", {{"status", 200}}}});
  const fs::path wanted = directory_ / "record.txt", other = directory_ / "other.txt";
  Write(other, "private");
  const auto session = SessionMgr::Instance().CreateSession(6, SESSION_CHAT, 42, "", true, false);
  DesktopPrograms desktop(links_);
  desktop.HandleChatTranscript(geteuid(), "42", other);
  session->UpdateTranscript([&](ChatTranscript& transcript) {
    transcript = {"https://logs.quillmere.test/chat", wanted, true};
  });
  desktop.HandleChatTranscript(geteuid(), "42", other);
  fs::create_symlink(other, wanted);
  desktop.HandleChatTranscript(geteuid(), "42", wanted);
  fs::remove(wanted);
  ASSERT_EQ(mkfifo(wanted.c_str(), 0600), 0);
  desktop.HandleChatTranscript(geteuid(), "42", wanted);
  fs::remove(wanted);
  EXPECT_TRUE(Requests().empty());
  EXPECT_TRUE(fs::exists(other));
  EXPECT_EQ(session->transcript().copy, "");

  Write(wanted, "hello");
  desktop.HandleChatTranscript(geteuid(), "abc", wanted);
  desktop.HandleChatTranscript(geteuid(), "42", wanted);
  EXPECT_FALSE(AwaitsTranscript(*session));  // the next user need not wait for the upload
  FinishTranscript(*session, std::chrono::seconds(10));
  const auto requests = Requests();
  ASSERT_GE(requests.size(), 1u);
  EXPECT_EQ(requests[0].value("body", ""), "hello");
  EXPECT_TRUE(session->transcript().uploaded);
  EXPECT_FALSE(fs::exists(wanted));

  session->UpdateTranscript([&](ChatTranscript& transcript) { transcript.path = wanted; });
  const auto start = std::chrono::steady_clock::now();
  FinishTranscript(*session, std::chrono::seconds(30));  // there is no window that could write it
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  SessionMgr::Instance().DeleteSession(session->handle());
}

TEST_F(UploadTest, CollectsTheChatRecordsOfAllWindows) {
  Answer({{"PUT /chat", {{"status", 200}}}});
  const auto session = SessionMgr::Instance().CreateSession(6, SESSION_REMOTE, 42, "", true, false);
  session->UpdateViewer([](ViewerInfo& viewer) { viewer.display_name = "Ann"; });
  session->UpdateTranscript(
      [](ChatTranscript& transcript) { transcript.url = "https://logs.quillmere.test/chat"; });
  const auto desktop = std::make_shared<DesktopPrograms>(links_);
  SessionChat chat(session, desktop);
  for (const char* record : {"one, ", "two"}) {  // the user of the desktop changes in between
    TestProgram window(PIPE_CHAT, [](auto...) {}, {0, geteuid(), 0});
    chat.Show("Hello");
    chat.Show("Are you there?");
    EXPECT_EQ(window.Receive().type, QMFEAT_NOTIFY_QMCHAT_MESSAGE);
    const TestProgram::Message request = window.Receive();
    EXPECT_EQ(request.type, QMFEAT_NOTIFY_QMCHAT_CHAT_TRANSCRIPT);
    EXPECT_THAT(request.text, testing::HasSubstr("/chat_transcript_42.txt"));
    EXPECT_EQ(window.Receive().type, QMFEAT_NOTIFY_QMCHAT_MESSAGE);
    const fs::path path = directory_ / record;
    session->UpdateTranscript([&](ChatTranscript& transcript) { transcript.path = path; });
    Write(path, record);
    desktop->CloseChat();
    EXPECT_FALSE(g_PipeMgrs.IsRunning(PIPE_CHAT));
  }
  FinishTranscript(*session, std::chrono::seconds(10));
  EXPECT_EQ(Requests().at(0).value("body", ""), "one, two");
  SessionMgr::Instance().DeleteSession(session->handle());
}

}  // namespace
