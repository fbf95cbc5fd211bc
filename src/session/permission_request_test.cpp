#include "session/permission_request.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/registry.h"
#include "base/test_dir.h"
#include "desktop/active_session_monitor.h"
#include "pipe/testing/program.h"
#include "session/testing/viewer.h"
#include "sessiontable/session_mgr.h"

namespace {

using namespace std::chrono_literals;

class PermissionRequestTest : public testing::Test {
 protected:
  PermissionRequestTest() {
    Registry::Instance().SetPath(directory_.path() + "/global.conf");
    SessionMgr::Instance().SetExecutor(std::make_shared<BoostAsio>("POOL", 1));
    session_ = SessionMgr::Instance().CreateSession(6, SESSION_REMOTE, 0, "", false, false);
    session_->UpdateViewer([](ViewerInfo& viewer) { viewer.display_name = "Ann"; });
  }
  ~PermissionRequestTest() override { SessionMgr::Instance().DeleteSession(session_->handle()); }

  /// Answers every notice until the channel closes.
  static std::thread Patience(const TestViewer& viewer, int* notices = nullptr) {
    return std::thread([viewer, notices] {
      while (viewer.link->IsConnected()) {
        const std::string notice = viewer.Receive(TLV_ZEPAMSG, 1);
        if (notice.empty()) continue;
        EXPECT_EQ(notice, std::string("\0\0\0\x48\x10", 5) + std::string(71, '\0'));
        if (notices) ++*notices;
        viewer.Send(std::string("\0\0\0\1\0", 5));
      }
    });
  }

  TestDir directory_;
  std::shared_ptr<Session> session_;
  TestProgram gui_{
      PIPE_GUI, [](auto...) {}, {.uid = Systemd::ActiveSessionMonitor::Instance().ActiveUid()}};
  PermissionRequest permission_;
};

TEST_F(PermissionRequestTest, TheUserDecides) {
  const struct {
    int answer;
    int result;
  } cases[] = {{-3, AUTH_OK}, {-2, AUTH_PERMISSION_REFUSED}, {-7, AUTH_PERMISSION_REFUSED}};
  for (const auto& c : cases) {
    TestViewer viewer;
    std::thread patience = Patience(viewer);
    std::thread user([&] {
      const TestProgram::Message question = gui_.Receive();
      EXPECT_EQ(question.type, 24);
      EXPECT_EQ(question.cmd_id, 286);
      EXPECT_EQ(question.text, "Ann");
      permission_.SetResponse(c.answer);  // at once
    });
    EXPECT_EQ(permission_.Request(viewer.stream, 1, true, *session_), c.result);
    const std::string token = session_->viewer().permission_token;
    EXPECT_EQ(permission_.HasToken(token), c.result == AUTH_OK);
    session_->UpdateViewer([](ViewerInfo& info) { info.permission_token.clear(); });
    viewer.link->Close();
    user.join();
    patience.join();
  }
}

TEST_F(PermissionRequestTest, TheSettingDecidesForASilentUser) {
  TestViewer allowed, rejected;
  int notices = 0;
  std::thread patience[] = {Patience(allowed, &notices), Patience(rejected)};
  PermissionRequest other;
  std::thread second([&] {
    EXPECT_EQ(other.Request(rejected.stream, 2, false, *session_), AUTH_PERMISSION_EXPIRED);
  });
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(permission_.Request(allowed.stream, 1, false, *session_), AUTH_OK);
  EXPECT_GE(std::chrono::steady_clock::now() - start, 12s);
  second.join();
  EXPECT_TRUE(allowed.stream->connected());
  allowed.link->Close();
  rejected.link->Close();
  for (auto& thread : patience) thread.join();
  EXPECT_EQ(notices, 2);
}

TEST_F(PermissionRequestTest, ALostViewerFreesTheDialogForTheNext) {
  TestViewer lost, next;
  std::thread patience[] = {Patience(lost), Patience(next)};
  std::thread first([&] {
    EXPECT_EQ(permission_.Request(lost.stream, 2, true, *session_), AUTH_PERMISSION_REFUSED);
  });
  EXPECT_EQ(gui_.Receive().type, 24);
  std::thread second(
      [&] { EXPECT_EQ(permission_.Request(next.stream, 2, true, *session_), AUTH_OK); });
  lost.link->Close();
  EXPECT_EQ(gui_.Receive().type, 25);
  const auto closed = std::chrono::steady_clock::now();
  EXPECT_EQ(gui_.Receive().type, 24);
  EXPECT_GE(std::chrono::steady_clock::now() - closed, 900ms) << "the first may yet be answered";
  permission_.SetResponse(-3);
  first.join();
  second.join();
  next.link->Close();
  for (auto& thread : patience) thread.join();
}

TEST(PermissionTokens, LastADay) {
  auto now = PermissionTokens::Clock::now();
  PermissionTokens tokens([&now] { return now; });
  const std::string token = tokens.Generate();
  EXPECT_EQ(token.size(), 20u);
  EXPECT_NE(tokens.Generate(), token);
  EXPECT_FALSE(tokens.Has(""));
  now += 24h;
  EXPECT_TRUE(tokens.Has(token));
  now += 1s;
  EXPECT_FALSE(tokens.Has(token));
  const std::string next = tokens.Generate();
  now -= 1h;
  EXPECT_FALSE(tokens.Has(next));
}

}  // namespace
