#include "presence/waiting_states.h"

#include <sys/file.h>

#include <boost/asio/post.hpp>
#include <future>

#include "base/unique_fd.h"
#include "presence/testing/mach_fixture.h"

namespace {

using std::chrono::steady_clock;

struct EndedLogin {
  const char* name;
  const char* key;  // the request whose answer ends each login
  Json answer;
  friend void PrintTo(const EndedLogin& login, std::ostream* out) { *out << login.name; }
};

class EndedLogins : public BackendMachTest, public testing::WithParamInterface<EndedLogin> {};

TEST_P(EndedLogins, ArePacedFromTheSecondOneOn) {
  Registry::Instance().WriteString("rmm_code", "RMM1", "RMM");
  backend_.Answer(GetParam().key, GetParam().answer);
  backend_.Answer("DELETE /servers", kOk);
  const auto begin = steady_clock::now();
  Start(50ms);
  ASSERT_TRUE(Eventually([this] {
    // The removal of a device forgets its gateway, which a region would outlive.
    Registry& settings = Registry::Instance();
    if (Setting("CloudUserServer").empty()) {
      settings.WriteInt("CloudUserPort", backend_.port());
      settings.WriteString("CloudUserServer", "localhost");
    }
    return backend_.Count("PUT /user") >= 3;
  }));
  EXPECT_GE(steady_clock::now() - begin, 20 * 50ms);
}
INSTANTIATE_TEST_SUITE_P(
    , EndedLogins,
    testing::Values(EndedLogin{"Expired", "PUT /servers", {{"result", 41406}}},
                    EndedLogin{"ExpiredAtOnce", "POST /servers", {{"result", 41406}}},
                    EndedLogin{"Refused", "PUT /user", {{"result", 40401}}},
                    EndedLogin{"WithoutRmm",
                               "POST /servers",
                               {{"result", 20200}, {"commands", {{"rm_rmm", true}}}}},
                    EndedLogin{"ForANewId",
                               "PUT /servers",
                               {{"result", 20200}, {"commands", {{"change_uuid", true}}}}}),
    [](const auto& info) { return info.param.name; });

TEST_F(BackendMachTest, ViewersDoNotWaitForTheFirstNewLogin) {
  const struct {
    const char* key;  // the request that finds the login expired
    BackendSignal cause;
  } cases[] = {{"POST /relay", PROSIG_NONE},
               {"GET /policy_cmd", PROSIG_SYS2BE_POLICY_UPDATE},
               {"POST /servers", PROSIG_SYS2BE_INITHB_UPDATE}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.key);
    Start(200ms);
    ASSERT_TRUE(Present(1));
    ASSERT_TRUE(Rests());
    const int logins = backend_.Count("PUT /user"), requests = backend_.Count(c.key);
    backend_.Answer(c.key, {{"result", 41406}});
    const auto begin = steady_clock::now();
    if (c.cause == PROSIG_NONE) {
      mach_->ReportLoginExpired();
    } else {
      mach_->Signal(c.cause, 1);
      ASSERT_TRUE(backend_.WaitFor(c.key, requests + 1));
    }
    backend_.AnswerAsUsual(c.key);
    EXPECT_TRUE(backend_.WaitFor("PUT /user", logins + 1));
    EXPECT_LT(steady_clock::now() - begin, 20 * 200ms);
    mach_.reset();
  }
}

TEST_F(BackendMachTest, TheEndDuringABackOffLogsOutToo) {
  backend_.Answer("DELETE /servers", kOk);
  Start(50ms);
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());
  mach_->Disconnect(10);
  ASSERT_TRUE(Eventually([this] { return mach_->env_.retry_countdown_ > 0; }));
  g_QuitRequested = true;
  mach_->Shutdown();
  EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::EXIT; }));
  g_QuitRequested = false;
  EXPECT_EQ(backend_.Count("DELETE /servers"), 1);
}

TEST_F(BackendMachTest, ALoginEndsWhereItBegan) {
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Present(1));
  Registry::Instance().WriteInt("CloudUserPort", 1);  // as an enrolment elsewhere does
  mach_->env_.user_offline_ = true;
  mach_->Offline();
  EXPECT_TRUE(backend_.WaitFor("DELETE /servers"));
}

TEST_F(BackendMachTest, MovesWithTheSettingsToABackEndThatAnswers) {
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Present(1));
  Registry::Instance().WriteInt("CloudUserPort", 1);  // nobody is there
  ASSERT_TRUE(Present(3));
  backend_.Answer("GET /echo", 503, "<html>");  // somebody is, but no back end that works
  Registry::Instance().WriteInt("CloudUserPort", backend_.port());
  Registry::Instance().WriteString("CloudUserServer", "127.0.0.1");
  ASSERT_TRUE(backend_.WaitFor("GET /echo", 2));
  EXPECT_EQ(backend_.Count("PUT /user"), 1);
  backend_.AnswerAsUsual("GET /echo");
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 2));
  EXPECT_EQ(backend_.Count("DELETE /servers"), 1);

  // The next heartbeat may be far, but viewers need the relay.
  backend_.Answer("PUT /servers", kOk);
  ASSERT_TRUE(Present(2));
  Registry::Instance().WriteString("CloudUserServer", "localhost");
  backend_.Fail("POST /relay", "CUT");
  RelayInfo info("command", 0);
  mach_->GetRelayInfo(info, "");
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 3, 5s));
}

TEST_F(BackendMachTest, WhoAsksForALoginEndsTheBackOff) {
  backend_.Answer("GET /team", 500, "");
  Start(1s);
  ASSERT_TRUE(Eventually([this] { return mach_->env_.retry_countdown_ > 0; }));
  backend_.AnswerAsUsual("GET /team");
  mach_->Signal(PROSIG_SYS2BE_LOGIN);
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 1, 10s));
}

TEST_F(BackendMachTest, IdThatCannotBeStoredCostsNoLogin) {
  backend_.Answer("PUT /servers", kShortInterval);
  Start();
  ASSERT_TRUE(Present());
  const UniqueFd file(open((directory_ / "config/global.conf").c_str(), O_RDONLY | O_CLOEXEC));
  ASSERT_EQ(flock(file.get(), LOCK_SH), 0);  // it can still be read
  backend_.Answer("PUT /servers", {{"result", 20200}, {"commands", {{"change_uuid", true}}}});
  EXPECT_TRUE(backend_.WaitFor("PUT /servers", backend_.Count("PUT /servers") + 2, 20s));
  EXPECT_EQ(backend_.Count("PUT /user"), 1);
  EXPECT_EQ(Setting("ServerUUID"), kUuid);
}

TEST_F(BackendMachTest, ManyChangesOfTheUserAreToldOnceAndHoldNothingUp) {
  Start();
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());
  backend_.AnswerLate("POST /servers");
  for (int change = 0; change < 10; ++change) ChangeUser();
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 2));
  for (int change = 0; change < 10; ++change) ChangeUser();
  std::promise<void> ran;
  boost::asio::post(pool_->context(), [&ran] { ran.set_value(); });
  EXPECT_EQ(ran.get_future().wait_for(500ms), std::future_status::ready);
  EXPECT_TRUE(backend_.WaitFor("POST /servers", 3));
  EXPECT_FALSE(backend_.WaitFor("POST /servers", 4, 2s));
}

TEST_F(BackendMachTest, ChangesOfTheUserPutNoHeartbeatOff) {
  backend_.Answer("PUT /servers", kShortInterval);
  Start(20ms);
  ASSERT_TRUE(Present(1));
  const int heartbeats = backend_.Count("PUT /servers");
  EXPECT_TRUE(Eventually([&] {
    ChangeUser();
    std::this_thread::sleep_for(100ms);
    return backend_.Count("PUT /servers") > heartbeats + 1;
  }));
}

}  // namespace
