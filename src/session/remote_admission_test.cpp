#include "session/remote_admission.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/registry.h"
#include "base/test_dir.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "session/testing/links.h"
#include "session/testing/viewer.h"
#include "sessiontable/session_mgr.h"

namespace {

using Wishes = TestViewer::Wishes;

struct Sessions : RunningSessions {
  bool stopping() const override { return is_stopping; }
  bool CanRedirectUsb() const override { return has_usb; }
  void HandleInAll(const CommandMsg& command) override { last_profile = command.lparam; }
  bool StopEnvMgr(uint32_t) override { return false; }
  void UpdateRmmSessionPwdTtl() override {}

  bool is_stopping = false;
  bool has_usb = true;
  std::atomic<uint32_t> last_profile = 99;
};

class RemoteAdmissionTest : public testing::Test {
 protected:
  RemoteAdmissionTest() {
    Registry::Instance().SetPath(directory_.path() + "/global.conf");
    SessionMgr::Instance().SetExecutor(pool_);
    SessionMgr::Instance().remote_limit_ = 5;
  }
  ~RemoteAdmissionTest() override {
    for (uint32_t handle = 1; handle < kHandles; ++handle) {
      SessionMgr::Instance().DeleteSession(handle);
    }
    ScreenMgr::SetInstance(nullptr);
  }

  static int CountSessions() {
    int count = 0;
    for (uint32_t handle = 1; handle < kHandles; ++handle) {
      count += SessionMgr::Instance().GetSession(handle) != nullptr;
    }
    return count;
  }

  /// The answer's bytes. Refusals leave nothing behind.
  std::string Refuse(const Wishes& wishes, int result) {
    TestViewer viewer;
    EXPECT_EQ(admission_.Admit(viewer.stream, TestViewer::RemoteRequest(wishes)), result);
    EXPECT_EQ(admission_.Take(viewer.stream).env, nullptr);
    EXPECT_EQ(CountSessions(), 0);
    EXPECT_TRUE(viewer.stream->connected());
    return viewer.Receive(TLV_ZEPAMSG, 0);
  }

  static constexpr uint32_t kHandles = 200;  // more than all tests make
  TestDir directory_;
  std::shared_ptr<BoostAsio> pool_ = std::make_shared<BoostAsio>("POOL", 2);
  Sessions sessions_;
  std::shared_ptr<TestLinks> links_ = std::make_shared<TestLinks>();
  RemoteAdmission admission_{links_, sessions_, pool_, [] {}};
};

TEST_F(RemoteAdmissionTest, RefusesAndStartsNothing) {
  std::string wrong(TestViewer::kProof, 20);
  wrong.back() ^= 1;
  const std::string code(TestViewer::kCodeProof, 20);
  const std::string none(20, '\0');
  const std::string account = R"({"osAcct":"nobody","osPwd":"x"})";
  const struct {
    const char* name;
    uint32_t required_password;
    Wishes wishes;
    int result;
  } cases[] = {
      {"wrong proof", 16, {.proof = wrong}, 1},
      {"no proof", 16, {.proof = none}, 1},
      {"proof with a code that is not wanted", 16, {.proof = code}, 1},
      {"no code is set", 20, {.proof = code}, 1},
      {"unknown method", 17, {}, 1},
      {"wrong proof and account", 24, {.proof = wrong, .json = account}, 1},
      {"wrong account", 24, {.json = account}, 12},
      {"required feature", 16, {.required = 1}, 3},
      {"required feature without proof", 16, {.proof = wrong, .required = 1}, 3},
      {"unreadable wishes", 16, {.proof = wrong, .json = std::string(1500, '[')}, 1},
  };
  for (const auto& c : cases) {
    links_->backend.env_.req_password_ = c.required_password;
    const std::string answer = Refuse(c.wishes, c.result);
    ASSERT_EQ(answer.size(), 28u) << c.name;
    EXPECT_EQ(answer[4], c.result) << c.name;
    EXPECT_EQ(ScreenMgr::Instance(), nullptr) << c.name;
  }
  links_->backend.env_.req_password_ = 16;
  EXPECT_EQ(Refuse({.required = 1}, 3).substr(12, 4), std::string("\0\0\0\1", 4));
  EXPECT_EQ(Refuse({.proof = wrong, .json = R"({"ackWithJson":true})"}, 1).size(), 29u);
  SessionMgr::Instance().remote_limit_ = 0;
  EXPECT_EQ(Refuse({}, 2).size(), 28u);
}

TEST_F(RemoteAdmissionTest, RefusesWhatDoesNotGoWithTheRunningSession) {
  auto server = XServer::Virtual(800, 600);
  const Wishes several = {.json = R"({"multiVideoStream":true})"};
  TestViewer one, other, next;
  EXPECT_EQ(admission_.Admit(one.stream, TestViewer::RemoteRequest({})), AUTH_OK);
  EXPECT_EQ(admission_.Admit(other.stream, TestViewer::RemoteRequest(several)), AUTH_LIMIT);
  admission_.Take(one.stream);
  EXPECT_EQ(admission_.Admit(next.stream, TestViewer::RemoteRequest(several)), AUTH_OK);
}

TEST_F(RemoteAdmissionTest, ExplainsAMissingScreen) {
  setenv("DISPLAY", ":999", 1);
  const std::string answer = Refuse({.json = R"({"ackWithJson":true})"}, 1);
  EXPECT_EQ(answer.substr(28), std::string(R"({"error":2,"message":"Failed to capture screen, )"
                                           R"(display is incompatible with X server"})") +
                                   '\0');
}

TEST_F(RemoteAdmissionTest, AdmitsByTheSecurityCode) {
  auto server = XServer::Virtual(800, 600);
  links_->backend.env_.req_password_ = 20;
  Registry::Instance().WriteString("PW", EncodePassword("1234"));
  Refuse({}, 1);
  TestViewer viewer;
  const Wishes wishes = {.proof = {TestViewer::kCodeProof, 20}};
  EXPECT_EQ(admission_.Admit(viewer.stream, TestViewer::RemoteRequest(wishes)), 0);
}

TEST_F(RemoteAdmissionTest, AdmitsInTheOldForm) {
  auto server = XServer::Virtual(800, 600);
  TestViewer viewer;
  ASSERT_EQ(admission_.Admit(viewer.stream, TestViewer::RemoteRequest({})), 0);
  EXPECT_EQ(viewer.Receive(),
            std::string("\x00\x0e\x00\x18\x00\x10\x00\x00\x24\x3e\x7a\x5b\x00\x00\x00\x10"
                        "\x00\x03\x00\x08\x00\x02\x00\x00\x03\x20\x02\x58",
                        28));
  auto admitted = admission_.Take(viewer.stream);
  ASSERT_TRUE(admitted.env && admitted.screen);
  EXPECT_EQ(admission_.Take(viewer.stream).env, nullptr);
  EXPECT_EQ(admitted.env->features_, 0x10u);
  EXPECT_EQ(admitted.env->current_size_.width, 800);
  EXPECT_TRUE(admitted.env->session_->admitted());
  EXPECT_EQ(admitted.env->session_->viewer().display_name, "viewer");
  EXPECT_EQ(admitted.env->session_->category(), SESSION_REMOTE);
}

TEST_F(RemoteAdmissionTest, NegotiatesInJson) {
  auto server = XServer::Virtual(800, 600);
  TestViewer viewer;
  const Wishes wishes = {.json = R"({"ackWithJson":true,"dispName":"a@b.c","featureOp":"81000",
      "featureVersion":50659840,"multiVideoType":true,"ppConfig":3,"encoderProfile":5,
      "remoteUSB":true,"usbOp":2,"osPwd":"secret"})"};
  ASSERT_EQ(admission_.Admit(viewer.stream, TestViewer::RemoteRequest(wishes)), 0);
  const std::string answer = viewer.Receive();
  ASSERT_EQ(answer.substr(0, 2), std::string("\0\x13", 2));
  auto admitted = admission_.Take(viewer.stream);
  ASSERT_TRUE(admitted.env);
  const std::string key = admitted.env->session_->key();
  EXPECT_EQ(key.size(), 26u);
  EXPECT_EQ(answer.substr(28),
            R"({"featureOp":"0x085000","file64":false,"fileCP":false,"fileDrag":false,)"
            R"("fileSessionID":"0","multiVideoStream":false,"multiVideoType":true,"ppConfig":1,)"
            R"("remoteUSB":true,"sessionKey":")" +
                key + R"(","usbOp":"0x00000002"})" + '\0');
  EXPECT_EQ(admitted.env->encoder_profile_, 5u);
  EXPECT_EQ(sessions_.last_profile, 5u);
  const ViewerInfo info = admitted.env->session_->viewer();
  EXPECT_EQ(info.qlid, "a@b.c");
  EXPECT_EQ(info.account.password, "");

  sessions_.has_usb = false;
  TestViewer other;
  ASSERT_EQ(admission_.Admit(other.stream, TestViewer::RemoteRequest(wishes)), 0);
  const std::string plain = other.Receive();
  EXPECT_NE(plain.find(R"("featureOp":"0x081000")"), plain.npos) << plain;
  EXPECT_EQ(plain.find("remoteUSB"), plain.npos) << plain;
}

TEST_F(RemoteAdmissionTest, RecognisesTheRmmSecret) {
  auto server = XServer::Virtual(800, 600);
  links_->backend.env_.req_password_ = 17;
  Registry::Instance().WriteString("rmm_session_pwd", EncodePassword("SECRET1"), "RMM");
  Registry::Instance().WriteString("rmm_code", "C", "RMM");
  TestViewer viewer;
  ASSERT_EQ(admission_.Admit(viewer.stream, TestViewer::RemoteRequest({})), 0);
  EXPECT_TRUE(admission_.Take(viewer.stream).env->session_->IsRmmRemoteSession());
}

TEST_F(RemoteAdmissionTest, ForgetsAViewerThatVanished) {
  auto server = XServer::Virtual(800, 600);
  TestViewer viewer;
  viewer.link->Close();
  EXPECT_NE(admission_.Admit(viewer.stream, TestViewer::RemoteRequest({})), 0);
  sessions_.is_stopping = true;
  TestViewer late;
  EXPECT_NE(admission_.Admit(late.stream, TestViewer::RemoteRequest({})), 0);
  EXPECT_EQ(late.Receive(TLV_ZEPAMSG, 0), "");
  EXPECT_EQ(CountSessions(), 0);
}

TEST_F(RemoteAdmissionTest, ViewersShareTheScreenUntilTheLastLeaves) {
  auto server = XServer::Virtual(800, 600);
  const auto admit = [this](const TestViewer& viewer) {
    EXPECT_EQ(admission_.Admit(viewer.stream, TestViewer::RemoteRequest({})), 0);
    return admission_.Take(viewer.stream);
  };
  TestViewer one, two, three;
  auto first = admit(one);
  const auto screen = ScreenMgr::Instance();
  ScreenLease::PrepareScreen(pool_);  // of a start-up that took longer than the viewer
  auto second = admit(two);
  EXPECT_TRUE(second.env->use_server_resolution_);
  EXPECT_EQ(ScreenMgr::Instance(), screen);
  first = {};
  auto third = admit(three);
  EXPECT_EQ(ScreenMgr::Instance(), screen);
  second = {};
  third = {};
  TestViewer four;
  auto fourth = admit(four);
  EXPECT_NE(ScreenMgr::Instance(), screen);
}

TEST_F(RemoteAdmissionTest, ViewersDoNotMixWhenTheyComeAtOnce) {
  auto server = XServer::Virtual(800, 600);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this, i] {
      const std::string name = "viewer " + std::to_string(i);
      for (int round = 0; round < 5; ++round) {
        TestViewer viewer;
        const Wishes wishes = {.json = R"({"dispName":")" + name + "\"}"};
        if (round % 2) viewer.link->Close();
        const int result = admission_.Admit(viewer.stream, TestViewer::RemoteRequest(wishes));
        auto admitted = admission_.Take(viewer.stream);
        ASSERT_EQ(result == 0, round % 2 == 0);
        ASSERT_EQ(admitted.env != nullptr, result == 0);
        if (!admitted.env) continue;
        EXPECT_EQ(admitted.env->session_->viewer().display_name, name);
        SessionMgr::Instance().DeleteSession(admitted.env->session_->handle());
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(CountSessions(), 0);
}

}  // namespace
