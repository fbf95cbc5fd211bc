#include "presence/be_mach.h"

#include <signal.h>
#include <sys/file.h>

#include "base/identity.h"
#include "base/test_kiv_edition.h"
#include "base/unique_fd.h"
#include "pipe/testing/program.h"
#include "presence/testing/mach_fixture.h"

namespace {

class BothBackEnds : public BackendMachTest, public testing::WithParamInterface<bool> {};

TEST_P(BothBackEnds, LogInAndSendHeartbeats) {
  if (GetParam()) UseRegion();
  backend_.Answer("PUT /servers", kShortInterval);
  Start();
  ASSERT_TRUE(Present());

  EXPECT_EQ(backend_.Requests("GET /team")[0].path, "/team/TEAM1");
  auto login = backend_.Requests("PUT /user")[0];
  EXPECT_EQ(login.query["dev_uuid"], kUuid);
  EXPECT_EQ(login.query["auth_m"], GetParam() ? "E1" : "E2");
  EXPECT_EQ(login.query["capability_hex"], "400000001002480003180050F9827D20020020D8F43EF1");
  auto info = backend_.Requests("POST /servers")[0];
  EXPECT_EQ(info.authorization, "Bearer A");
  EXPECT_EQ(Json::parse(info.body)["server"].contains("on_premise"), !GetParam());
  // The first policy answer is applied, the second one only read.
  auto policies = backend_.Requests("PUT /policy");
  ASSERT_EQ(policies.size(), 2u);
  EXPECT_EQ(Json::parse(policies[0].body)["read_only"], false);
  EXPECT_EQ(Json::parse(policies[1].body)["read_only"], true);
  EXPECT_EQ(SessionMgr::Instance().remote_limit_, 5u);
  EXPECT_EQ(relay_.reconnects, 1);
  EXPECT_EQ(DBus::Service::GetTeamName(), "T");
}
INSTANTIATE_TEST_SUITE_P(, BothBackEnds, testing::Bool(),
                         [](const auto& info) { return info.param ? "Region" : "Gateway"; });

struct Fault {
  const char* name;
  const char* key;  // the request that fails; null: every one, for the certificate
  std::function<void(StandInBackend&)> cause;
  friend void PrintTo(const Fault& fault, std::ostream* out) { *out << fault.name; }
};

class BackendFault : public BackendMachTest, public testing::WithParamInterface<Fault> {};

TEST_P(BackendFault, ComesBackWithoutBusyLoop) {
  const Fault& fault = GetParam();
  backend_.Answer("PUT /servers", kShortInterval);
  fault.cause(backend_);
  Start();
  ASSERT_TRUE(Eventually([this] { return mach_->env_.retry_count_ >= 2; }));
  EXPECT_FALSE(DBus::Service::GetBackendConnected());
  if (fault.key) {
    // Two tries, then a pause that grows.
    int tries = backend_.Count(fault.key);
    EXPECT_LE(tries, 2 * (static_cast<int>(mach_->env_.retry_count_) + 1));
    backend_.AnswerAsUsual(fault.key);
  } else {
    EXPECT_EQ(backend_.Count("GET /team"), 0) << "an unverified peer was spoken to";
    backend_.UseCertificate("localhost", 30);
  }
  EXPECT_TRUE(Present());
  EXPECT_EQ(Setting("ServerUUID"), kUuid);
  EXPECT_EQ(Setting("CloudTeamCode"), "TEAM1");
}

template <typename... Args>
std::function<void(StandInBackend&)> Answers(const char* key, Args... args) {
  return [=](StandInBackend& backend) { backend.Answer(key, args...); };
}
INSTANTIATE_TEST_SUITE_P(
    , BackendFault,
    testing::Values(
        Fault{"Status401", "PUT /user", Answers("PUT /user", 401, "<html>no</html>")},
        Fault{"Status407", "GET /team", Answers("GET /team", 407, "")},
        Fault{"Status500", "POST /servers", Answers("POST /servers", 500, R"({"result":50000})")},
        Fault{"Garbage", "PUT /policy", Answers("PUT /policy", 200, R"({"result":20200,)")},
        Fault{"OddJson", "POST /service",
              Answers("POST /service", 200, R"({"result":20200,"data":[1,"\ud83d\ude00"]})")},
        Fault{"Cut", "POST /servers", [](auto& backend) { backend.Fail("POST /servers", "CUT"); }},
        Fault{"Expired", nullptr, [](auto& backend) { backend.UseCertificate("localhost", -1); }},
        Fault{"WrongName", nullptr,
              [](auto& backend) { backend.UseCertificate("other.example", 30); }}),
    [](const auto& info) { return info.param.name; });

TEST_F(BackendMachTest, SilentBackEndEndsInARetry) {
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.Fail("PUT /policy", "SILENT");
  Start();
  ASSERT_TRUE(backend_.WaitFor("PUT /policy"));
  backend_.AnswerAsUsual("PUT /policy");
  ASSERT_TRUE(backend_.WaitFor("PUT /user", 2, 40s));
  EXPECT_TRUE(Present());
}

TEST_F(BackendMachTest, HeartbeatFailureShowsUntilTheNextOneIsAnswered) {
  backend_.Answer("PUT /servers", kShortInterval);
  Start();
  ASSERT_TRUE(Present());
  backend_.Answer("PUT /servers", 500, "");
  EXPECT_TRUE(Eventually([] { return !DBus::Service::GetBackendConnected(); }));
  backend_.Answer("PUT /servers", kShortInterval);
  EXPECT_TRUE(Present());
  EXPECT_EQ(backend_.Count("PUT /user"), 1);
}

TEST_F(BackendMachTest, HeartbeatWithoutIntervalIsNotRepeatedAtOnce) {
  backend_.Answer("PUT /servers", kOk);
  Start();
  ASSERT_TRUE(backend_.WaitFor("PUT /servers"));
  EXPECT_FALSE(backend_.WaitFor("PUT /servers", 2, 1s));
}

TEST_F(BackendMachTest, NewInfrastructureCostsAtMostANewLogin) {
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.Answer("PUT /policy",
                  {{"result", 20200}, {"commands", {{"update_infra_gen", 0x03020003}}}});
  Start();
  ASSERT_TRUE(Present(5));
  EXPECT_EQ(backend_.Count("PUT /policy"), 2);
  EXPECT_EQ(backend_.Count("POST /service"), 1);

  backend_.Answer("GET /policy_cmd",
                  {{"result", 20200}, {"commands", {{"update_infra_gen", 0x03020003}}}});
  mach_->Signal(PROSIG_SYS2BE_POLICY_UPDATE, 1);
  EXPECT_TRUE(backend_.WaitFor("POST /service", 2));  // later it does
}

TEST_F(BackendMachTest, RefusedDeviceIsUnlinked) {
  struct {
    const char* key;
    Json answer;
  } orders[] = {
      {"PUT /user", {{"result", 40401}}},
      {"POST /servers", {{"result", 20200}, {"commands", {{"force_logoff", true}}}}},
      {"PUT /policy", {{"result", 20200}, {"commands", {{"force_logoff", true}}}}},
  };
  for (const auto& order : orders) {
    SCOPED_TRACE(order.key);
    int unlinked = backend_.Count("DELETE /unlink_qms");
    backend_.Answer(order.key, order.answer);
    Start();
    EXPECT_TRUE(backend_.WaitFor("DELETE /unlink_qms", unlinked + 1));
    EXPECT_TRUE(Eventually([this] { return Setting("CloudTeamCode").empty(); }));
    EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; }));
    mach_.reset();
    backend_.AnswerAsUsual(order.key);
    UseGateway();
  }
}

TEST_F(BackendMachTest, SettingsOfAnotherBackEndAreForgottenOnlyAfterALogin) {
  signal(SIGINT, SIG_IGN);
  struct Case {
    const char* name;
    bool logged_in;
    const char* team;  // while the device waits for a login
    bool kept;
  };
  for (const Case& c :
       {Case{"just set up", false, "TEAM1", true}, Case{"moved", true, "TEAM1", false},
        Case{"moved and enrolled", true, "TEAM2", true}}) {
    SCOPED_TRACE(c.name);
    UseRegion();
    Registry::Instance().WriteInt("AutoStart", 0);
    Start();
    auto waits = [this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; };
    ASSERT_TRUE(Eventually(waits));
    if (c.logged_in) {
      mach_->Signal(PROSIG_SYS2BE_LOGIN);
      ASSERT_TRUE(Rests());
      mach_->env_.user_offline_ = true;
      mach_->Offline();
      ASSERT_TRUE(Eventually(waits));
    }
    UseGateway();
    Registry::Instance().WriteString("CloudTeamCode", c.team);
    const int logins = backend_.Count("PUT /user");
    mach_->env_.user_offline_ = false;
    mach_->Signal(PROSIG_SYS2BE_LOGIN);
    if (c.kept)
      EXPECT_TRUE(backend_.WaitFor("PUT /user", logins + 1));
    else
      EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::EXIT; }));
    EXPECT_EQ(Setting("CloudTeamCode"), c.kept ? c.team : "");
    mach_.reset();
  }
  signal(SIGINT, SIG_DFL);
}

TEST_F(BackendMachTest, SettingsThatCannotBeReadForAWhileAreKept) {
  Start();
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());
  const fs::path file = directory_ / "config/global.conf";
  fs::copy(file, directory_ / "good");
  std::ofstream(file, std::ios::app) << "a line without its sign\n";
  mach_->Signal(PROSIG_SYS2BE_DISCONNECT);
  std::this_thread::sleep_for(300ms);  // until the machine has given up on its first look
  // In one step: an empty file could be read, and would be stored with a new identity.
  fs::rename(directory_ / "good", file);
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 2));
  EXPECT_EQ(Setting("CloudTeamCode"), "TEAM1");
}

TEST_F(BackendMachTest, TheOldTeamsOrderToLeaveKeepsTheNewEnrolment) {
  Start();
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());
  const std::string id = CreateServerUUID();
  Registry::Instance().WriteString("CloudTeamCode", "TEAM2");
  Registry::Instance().WriteString("CloudTeamTag", "tag2");
  mach_->Signal(PROSIG_SYS2BE_INITHB_UPDATE);
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 2));
  ASSERT_TRUE(Rests());
  mach_->Signal(PROSIG_SYS2BE_FORCE_RESTART);
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 3));
  EXPECT_EQ(backend_.Requests("DELETE /unlink_qms")[0].path, std::string("/unlink_qms/") + kUuid);
  EXPECT_EQ(backend_.Requests("GET /team").back().path, "/team/TEAM2");
  const Json server = Json::parse(backend_.Requests("POST /servers")[2].body)["server"];
  EXPECT_EQ(server["dev_uuid"], id);
  EXPECT_EQ(server["business_team"]["deployed_tag_id"], "tag2");
}

TEST_F(BackendMachTest, SignalsLeadToTheirRequests) {
  Start();
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());

  backend_.Answer("GET /policy_cmd",
                  {{"result", 20200}, {"commands", {{"disconn_sessions", "12, x,0,7"}}}});
  backend_.AnswerLate("GET /policy_cmd");
  mach_->Signal(PROSIG_SYS2BE_POLICY_UPDATE, 5);
  ASSERT_TRUE(backend_.WaitFor("GET /policy_cmd"));
  EXPECT_EQ(backend_.Requests("GET /policy_cmd")[0].path, "/policy_cmd/5");
  mach_->Signal(PROSIG_SYS2BE_POLICY_UPDATE, 6);  // while the machine is busy with the first
  ASSERT_TRUE(backend_.WaitFor("GET /policy_cmd", 2));
  EXPECT_EQ(backend_.Requests("GET /policy_cmd")[1].path, "/policy_cmd/6");
  ASSERT_TRUE(Rests());
  EXPECT_EQ(sessions_.disconnected, (std::vector<int64_t>{12, 7}));

  mach_->Signal(PROSIG_SYS2BE_INITHB_UPDATE);
  EXPECT_TRUE(backend_.WaitFor("POST /servers", 2));
  ASSERT_TRUE(Rests());
  EXPECT_EQ(backend_.Count("PUT /user"), 1);

  mach_->Disconnect(20);
  EXPECT_EQ(mach_->CurrentIndex(), Mach::WAIT_LOGOUT);
  mach_->Disconnect(10);
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 2));
}

TEST_F(BackendMachTest, OrdersOfThePolicyAreCarriedOut) {
  ASSERT_NO_FATAL_FAILURE(Replace("reboot"));
  Json commands = {{"force_disconn", true},
                   {"upload_log", true},
                   {"wake_up", {{{"ip_addr", "192.0.2.1"}, {"mac_addr", "0a"}, {"port", "9"}}}},
                   {"reset_relay", true},
                   {"redeploy", {{"code", "ABC"}, {"reset", true}, {"team_id", 7}}}};
  backend_.Answer("PUT /policy", {{"result", 20200}, {"commands", commands}});
  Start();
  ASSERT_TRUE(Present(1));
  std::string orders;
  EXPECT_TRUE(Eventually([&] { return (orders += sessions_.TakeOrders()).ends_with("LOGOUT;"); }));
  EXPECT_EQ(
      orders,
      "disconnect 3;upload;wake 192.0.2.1 9 0a 255.255.255.0;redeploy ABC true 7 in WAIT_LOGOUT;");
  EXPECT_EQ(relay_.stops, 1);
  EXPECT_FALSE(fs::exists(directory_ / "called"));

  // Sessions keep the device from moving to another team, but not from a restart, after which
  // the process ends so that a new one begins.
  SessionMgr::Instance().SetExecutor(pool_);
  const auto session = SessionMgr::Instance().CreateSession(6, SESSION_FILE, 9, "", true, true);
  backend_.Answer(
      "GET /policy_cmd",
      {{"result", 20200}, {"commands", {{"reboot", 2}, {"redeploy", {{"code", "ABC"}}}}}});
  static std::atomic<int> interrupts;
  interrupts = 0;
  auto before = signal(SIGINT, [](int) { ++interrupts; });
  backend_.Answer("DELETE /servers", kOk);
  ASSERT_TRUE(Rests());
  mach_->Signal(PROSIG_SYS2BE_POLICY_UPDATE, 1);
  EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::EXIT; }));
  EXPECT_TRUE(Eventually([] { return interrupts == 1; }));
  signal(SIGINT, before);
  EXPECT_EQ(Called(), "-f|");
  EXPECT_EQ(sessions_.TakeOrders(), "");
  SessionMgr::Instance().DeleteSession(session->handle());
}

TEST_F(BackendMachTest, RmmCodeAloneLogsInUntilTheBackEndTakesItBack) {
  Registry::Instance().RemoveKey("CloudTeamCode");
  Registry::Instance().WriteString("rmm_code", "RMM1", "RMM");
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Present());
  EXPECT_EQ(backend_.Count("GET /team"), 0);
  Json server = Json::parse(backend_.Requests("POST /servers")[0].body)["server"];
  EXPECT_EQ(server["rmm"]["rmm_code"], "RMM1");
  EXPECT_EQ(server["extra_info"]["force_auth_rmm"], 16 | 32);

  backend_.Answer("POST /servers", {{"result", 50000}, {"commands", {{"rm_rmm", true}}}});
  ASSERT_TRUE(Rests());
  while (backend_.Count("POST /servers") < 2) {
    mach_->Signal(PROSIG_SYS2BE_INITHB_UPDATE);
    std::this_thread::sleep_for(10ms);
  }
  ASSERT_TRUE(backend_.WaitFor("DELETE /servers"));
  EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; }));
  EXPECT_FALSE(Registry::Instance().HasGroup("RMM"));
  EXPECT_FALSE(backend_.WaitFor("PUT /user", 2, 1s)) << "nothing is left to log in with";
  EXPECT_FALSE(DBus::Service::GetBackendConnected());
}

TEST_F(BackendMachTest, UserDecidesWhetherTheDeviceIsOnline) {
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.Answer("DELETE /servers", kOk);
  Start();
  // Whatever the machine is doing when the user says so.
  for (int round = 1; round <= 3; ++round) {
    ASSERT_TRUE(Present(round));
    mach_->env_.user_offline_ = true;
    mach_->Offline();
    ASSERT_TRUE(backend_.WaitFor("DELETE /servers", round));
    ASSERT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; }));
    mach_->Offline();  // again, which must not cost the next login
    int published = backend_.Count("POST /servers");
    ChangeUser();
    EXPECT_FALSE(backend_.WaitFor("PUT /user", round + 1, 1s));
    EXPECT_EQ(backend_.Count("POST /servers"), published) << "another user put it back on the list";
    if (round == 3) {
      mach_->Signal(PROSIG_SYS2BE_LOGIN);  // as a new RMM code does
      break;
    }
    mach_->env_.user_offline_ = false;
    mach_->Signal(PROSIG_SYS2BE_LOGIN);
  }
  EXPECT_TRUE(Present());

  // Offline also ends the retries against a back end that fails.
  backend_.Answer("PUT /user", 500, "");
  ASSERT_TRUE(Eventually([this] {
    if (mach_->CurrentIndex() == Mach::WAIT_LOGOUT) mach_->Disconnect(10);
    return mach_->env_.retry_count_ >= 2;
  }));
  mach_->env_.user_offline_ = true;
  mach_->Offline();
  int tries = -1;
  EXPECT_TRUE(Eventually([&] {
    int before = std::exchange(tries, backend_.Count("PUT /user"));
    std::this_thread::sleep_for(1s);
    return before == tries;
  }));
  backend_.AnswerAsUsual("PUT /user");
  EXPECT_FALSE(backend_.WaitFor("PUT /user", tries + 1, 1s));
  mach_->env_.user_offline_ = false;
  mach_->Signal(PROSIG_SYS2BE_LOGIN);
  EXPECT_TRUE(Present());

  // The same while it pauses between two of them.
  backend_.Answer("PUT /user", 500, "");
  ASSERT_TRUE(Eventually([this] {
    if (mach_->CurrentIndex() == Mach::WAIT_LOGOUT) mach_->Disconnect(10);
    return mach_->env_.retry_count_ >= 2 && mach_->env_.retry_countdown_ > 50;
  }));
  const int logouts = backend_.Count("DELETE /servers");
  mach_->env_.user_offline_ = true;
  mach_->Offline();
  EXPECT_TRUE(backend_.WaitFor("DELETE /servers", logouts + 1)) << "viewers still see it online";
  tries = backend_.Count("PUT /user");
  backend_.AnswerAsUsual("PUT /user");
  EXPECT_FALSE(backend_.WaitFor("PUT /user", tries + 1, 1s));
}

TEST_F(BackendMachTest, LogoutHasTheLastWord) {
  const Json tokens = {{"access_token", "A"}, {"refresh_token", "R"}};
  backend_.Answer("PUT /user",
                  {{"result", 20200}, {"data", {{"user", {{"auth_tokens", tokens}}}}}});
  backend_.Answer("POST /refresh_token", {{"result", 20200}, {"data", tokens}});
  backend_.AnswerLate("POST /refresh_token");
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Present(1));
  backend_.AnswerLate("POST /servers");
  ASSERT_TRUE(backend_.WaitFor("POST /refresh_token"));
  ChangeUser();
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 2));
  const auto published = std::chrono::steady_clock::now();
  mach_->env_.user_offline_ = true;
  mach_->Offline();
  ASSERT_TRUE(backend_.WaitFor("DELETE /servers"));
  EXPECT_GE(std::chrono::steady_clock::now() - published, 500ms) << "it is back on the list";
  ASSERT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; }));
  const int renewals = backend_.Count("POST /refresh_token");
  EXPECT_FALSE(backend_.WaitFor("POST /refresh_token", renewals + 1, 1s));
  EXPECT_EQ(mach_->env_.access_token_.Get(), "");

  mach_->env_.user_offline_ = false;
  mach_->Signal(PROSIG_SYS2BE_LOGIN);
  EXPECT_TRUE(Present());
  EXPECT_EQ(backend_.Count("DELETE /servers"), 1) << "the last request to leave ended it too";
}

TEST_F(BackendMachTest, LogsOutTheIdThatIsOnline) {
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());
  const std::string second = CreateServerUUID();  // as the utility does for a new enrolment
  mach_->Signal(PROSIG_SYS2BE_INITHB_UPDATE);
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 2));
  EXPECT_EQ(Json::parse(backend_.Requests("POST /servers")[1].body)["server"]["dev_uuid"], kUuid);
  ASSERT_TRUE(Rests());
  mach_->Signal(PROSIG_SYS2BE_DISCONNECT);
  ASSERT_TRUE(backend_.WaitFor("DELETE /servers"));
  ASSERT_TRUE(Rests());
  CreateServerUUID();
  mach_->env_.user_offline_ = true;
  mach_->Offline();
  ASSERT_TRUE(backend_.WaitFor("DELETE /servers", 2));
  const auto logouts = backend_.Requests("DELETE /servers");
  EXPECT_EQ(logouts[0].path, std::string("/servers/") + kUuid);
  EXPECT_EQ(logouts[1].path, "/servers/" + second);
}

TEST_F(BackendMachTest, SessionsReportTheirEndBeforeTheLoginIsGone) {
  backend_.Answer("DELETE /servers", kOk);
  SessionMgr::Instance().SetExecutor(pool_);
  Start(200ms);
  auto expect_last = [this](const char* key, auto leave) {
    SCOPED_TRACE(key);
    ASSERT_TRUE(Present(1));
    const auto session = SessionMgr::Instance().CreateSession(6, SESSION_FILE, 9, "", true, true);
    leave();
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(backend_.Count(key), 0);
    SessionMgr::Instance().DeleteSession(session->handle());
    EXPECT_TRUE(backend_.WaitFor(key));
  };
  expect_last("DELETE /servers", [this] {
    mach_->env_.user_offline_ = true;
    mach_->Offline();
  });
  ASSERT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; }));
  mach_->env_.user_offline_ = false;
  mach_->Signal(PROSIG_SYS2BE_LOGIN);
  expect_last("DELETE /unlink_qms", [this] { mach_->Signal(PROSIG_SYS2BE_FORCE_RESTART); });
}

TEST_F(BackendMachTest, OrderToLeaveDuringAHeartbeatIsKept) {
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.AnswerLate("PUT /servers");
  Start();
  ASSERT_TRUE(backend_.WaitFor("PUT /servers"));
  mach_->Signal(PROSIG_SYS2BE_FORCE_RESTART);
  EXPECT_TRUE(backend_.WaitFor("DELETE /unlink_qms"));
  EXPECT_EQ(backend_.Count("PUT /servers"), 1);
}

TEST_F(BackendMachTest, ComesBackFromALogoutForANewLogin) {
  Registry::Instance().WriteInt("AutoStart", 0);
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGIN; }));
  mach_->Signal(PROSIG_SYS2BE_LOGIN);
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Rests());
  mach_->env_.RequestNewLogin();
  mach_->Signal(PROSIG_SYS2BE_LOGOUT);
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 2));
}

TEST_F(BackendMachTest, HeartbeatAnswerIsCarriedOut) {
  backend_.Answer("DELETE /servers", kOk);
  backend_.Answer("PUT /servers", {{"result", 20200},
                                   {"data",
                                    {{"notifications",
                                      {{{"text", ""}},
                                       {{"text", "old"}, {"until", "2020-01-31 18:00:00"}},
                                       {{"text", "odd"}, {"until", "soon"}},
                                       {{"text", "shown"}, {"until", "2999-01-31 18:00:00"}},
                                       {{"text", "later"}}}}}},
                                   {"commands", {{"change_uuid", true}, {"update_policy", true}}}});
  Start();
  ASSERT_TRUE(backend_.WaitFor("PUT /servers"));
  backend_.Answer("PUT /servers", kShortInterval);
  EXPECT_TRUE(Eventually([this] { return Setting("ServerUUID") != kUuid; }));
  EXPECT_EQ(DBus::Service::GetNotification(), "shown");
  ASSERT_TRUE(backend_.WaitFor("PUT /user", 2));
  EXPECT_EQ(backend_.Requests("PUT /user").back().query["dev_uuid"], Setting("ServerUUID"));
}

TEST_F(BackendMachTest, OnDemandEditionKeepsItsShareCode) {
  if (!InKivEdition()) return;
  TestProgram window(PIPE_GUI);
  backend_.Answer("PUT /servers", kShortInterval);
  Start();
  ASSERT_TRUE(Present());
  EXPECT_EQ(backend_.Requests("POST /service")[0].query["category"], "8");
  EXPECT_EQ(window.Receive(QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN).text, "SECRET1");

  ASSERT_TRUE(Eventually([this] {
    if (mach_->CurrentIndex() == Mach::WAIT_LOGOUT) mach_->Disconnect(10);
    return backend_.Count("PUT /user") >= 2;
  }));
  EXPECT_EQ(window.Receive(QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN).text, "SECRET1");
  EXPECT_EQ(backend_.Count("POST /service"), 1);
  EXPECT_GE(relay_.reconnects, 2);

  // Another gateway does not know it.
  Registry::Instance().WriteString("CloudUserServer", "127.0.0.1");
  EXPECT_TRUE(Eventually([this] {
    if (mach_->CurrentIndex() == Mach::WAIT_LOGOUT) mach_->Disconnect(10);
    return backend_.Count("POST /service") >= 2;
  }));
}

TEST_F(BackendMachTest, OnDemandEditionWithoutItsWindowShowsTheCodeAndEndsWithIt) {
  if (!InKivEdition()) return;
  ASSERT_NO_FATAL_FAILURE(Replace("zenity"));
  static std::atomic<int> terminations;
  signal(SIGTERM, [](int) { ++terminations; });
  Start();
  EXPECT_TRUE(Eventually([] { return terminations == 1; }));
  EXPECT_THAT(Called(), testing::EndsWith("|--text=" + std::string(23, ' ') +
                                          "SECRET1\nShare this code with your technician|"));
  Json server = Json::parse(backend_.Requests("POST /servers")[0].body)["server"];
  EXPECT_EQ(server["business_team"]["deployed"], false);
  EXPECT_FALSE(server["business_team"].contains("team_code"));
  EXPECT_FALSE(server.contains("aes_key"));
  EXPECT_EQ(backend_.Count("GET /team"), 0);
}

TEST_F(BackendMachTest, LockedConfigurationCostsNoIdentity) {
  backend_.Answer("PUT /servers", kShortInterval);
  UniqueFd file(open((directory_ / "config/global.conf").c_str(), O_RDWR | O_CLOEXEC));
  ASSERT_EQ(flock(file.get(), LOCK_EX), 0);
  std::thread unlock([&file] {
    std::this_thread::sleep_for(8s);  // longer than readers wait
    file.reset();
  });
  Start();
  unlock.join();
  EXPECT_TRUE(Present());
  EXPECT_EQ(Setting("ServerUUID"), kUuid);
  EXPECT_EQ(Setting("CloudTeamCode"), "TEAM1");
}

TEST_F(BackendMachTest, TheEndDuringALoginLogsOutToo) {
  backend_.Answer("DELETE /servers", kOk);
  backend_.AnswerLate("PUT /policy");
  Start();
  ASSERT_TRUE(backend_.WaitFor("PUT /policy"));
  g_QuitRequested = true;
  mach_->Shutdown();
  EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::EXIT; }));
  g_QuitRequested = false;
  EXPECT_EQ(backend_.Count("DELETE /servers"), 1);
  EXPECT_LE(backend_.Count("POST /service"), 1);
}

TEST_F(BackendMachTest, StopsInEveryState) {
  backend_.Answer("PUT /servers", kShortInterval);
  backend_.Answer("DELETE /servers", kOk);
  Start();
  ASSERT_TRUE(Present());
  std::atomic<bool> done = false;
  std::thread users([&] {  // republishes beside the machine's own requests
    while (!done) {
      ChangeUser();
      std::this_thread::sleep_for(20ms);
    }
  });
  std::this_thread::sleep_for(300ms);
  g_QuitRequested = true;
  mach_->Shutdown();
  EXPECT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::EXIT; }));
  EXPECT_EQ(backend_.Count("DELETE /servers"), 1);
  EXPECT_GE(relay_.stops, 1);
  mach_.reset();
  done = true;
  users.join();
  g_QuitRequested = false;

  for (int delay = 0; delay < 400; delay += 40) {
    Start();
    std::this_thread::sleep_for(std::chrono::milliseconds(delay));
    mach_.reset();
  }
}

}  // namespace
