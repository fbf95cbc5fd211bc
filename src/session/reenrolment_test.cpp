#include "session/reenrolment.h"

#include <gtest/gtest.h>

#include <thread>

#include "backend/testing/cloud_fixture.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "session/rmm_password.h"
#include "session/testing/links.h"

namespace {

using namespace std::chrono_literals;

/// Belongs to the team 7.
struct Links : TestLinks {
  Links() { backend.env_.team_id_ = 7; }
  /// What was done since the last call.
  std::string Done() {
    std::string done;
    for (const BackendSignal signal : backend.TakeSignals())
      done += signal == PROSIG_SYS2BE_LOGIN ? "login " : "logout ";
    return std::exchange(restarts, 0) ? done + "restart " : done;
  }
};

class ReenrolmentTest : public testing::Test {
 protected:
  ReenrolmentTest() {
    registry_.SetPath(directory_.path() + "/global.conf");
    SetProcessEnv("https_proxy", "http://127.0.0.1:1");  // requests fail at once
  }
  TestDir directory_;
  Registry& registry_ = Registry::Instance();
  Links links_;
};

TEST_F(ReenrolmentTest, FollowsAChangedRmmCode) {
  const struct {
    const char* code;
    int state;
    const char* region;  // of a team's computer; null: belongs to no team
    const char* done;
    bool keeps_settings;
  } cases[] = {{"", 2, nullptr, "restart ", true}, {"", 5, nullptr, "logout ", true},
               {"C", 2, "EU", "restart ", false},  {"C", 2, "US", "login ", true},
               {"C", 2, nullptr, "login ", true},  {"C", 5, "EU", "logout restart ", false},
               {"C", 5, nullptr, "logout ", true}, {"C", -1, "EU", "restart ", false},
               {"C", 1, nullptr, "restart ", true}};
  for (const auto& c : cases) {
    registry_.WriteString("rmm_code", c.code, "RMM");
    registry_.WriteString("rmm_session_pwd", "x", "RMM");
    registry_.WriteString("Setting", "x");
    for (const char* key : {"CloudTeamName", "CloudTeamOwner", "CloudDCode"})
      registry_.WriteString(key, c.region ? "x" : "");
    registry_.WriteString("CloudRegion", c.region ? c.region : "EU");
    links_.backend.state = c.state;
    UpdateRmmCode(links_);
    const std::string name = std::string(c.code) + std::to_string(c.state);
    EXPECT_EQ(links_.Done(), c.done) << name;
    EXPECT_EQ(registry_.HasKey("Setting"), c.keeps_settings) << name;
    EXPECT_EQ(registry_.HasGroup("RMM"), *c.code != 0) << name;
    if (!c.keeps_settings) {
      EXPECT_EQ(registry_.ReadString("CloudRegion"), "US") << name;
    }
  }
}

TEST_F(ReenrolmentTest, IgnoresOrdersForOthers) {
  Redeploy(links_, "", true, 0);
  Redeploy(links_, "ABCDEFGHIJKL", true, 8);
  Redeploy(links_, "no code", false, 7);
  EXPECT_EQ(links_.Done(), "");
}

TEST_F(CloudTest, RedeploysAndRestarts) {
  UseGateway();
  registry_.WriteString("CloudTeamName", "the team before");
  const std::string device = registry_.ReadString("ServerUUID");
  Answer({{"*", {{"body", R"({"result":20200,"data":{"team_code":"TC",
      "deployment_settings":{"idle_session_timeout":{"setting":"90"}}}})"}}}});
  Links links;
  Redeploy(links, "abcdefghijkl", true, 7);
  EXPECT_EQ(links.Done(), "restart ");
  EXPECT_THAT(RequestLines(), testing::ElementsAre("DELETE /api/varnok/v3/unlink_qms/" + device,
                                                   "GET /api/varnok/v3/deploy/ABCDEFGHIJKL"));
  EXPECT_EQ(registry_.ReadString("CloudTeamCode"), "TC");
  EXPECT_EQ(registry_.ReadString("CloudTeamName"), "");
}

TEST_F(ReenrolmentTest, RmmPasswordLivesWhileItIsUsed) {
  std::atomic<int> looks = 0;
  auto pool = std::make_shared<BoostAsio>("POOL", 1);
  auto password = std::make_shared<RmmPassword>(pool, [&looks] { return ++looks < 2; });
  registry_.WriteString("rmm_session_pwd", "x", "RMM");
  password->UpdateRmmSessionPwdTtl();  // no lifetime: it stays
  registry_.WriteInt("rmm_session_pwd_ttl", 1, "RMM");
  password->UpdateRmmSessionPwdTtl();
  const auto deadline = std::chrono::steady_clock::now() + 10s;
  while (looks < 1 && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(5ms);
  EXPECT_TRUE(registry_.HasKey("rmm_session_pwd", "RMM"));
  while (registry_.HasKey("rmm_session_pwd_ttl", "RMM") &&
         std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(5ms);
  EXPECT_FALSE(registry_.HasKey("rmm_session_pwd", "RMM"));
  EXPECT_EQ(looks, 2);
}

}  // namespace
