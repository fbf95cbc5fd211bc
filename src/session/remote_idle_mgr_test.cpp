#include "session/remote_idle_mgr.h"

#include <gtest/gtest.h>

#include "base/registry.h"
#include "base/test_dir.h"

namespace {

using namespace std::chrono_literals;

struct TestInput : SessionInput {
  void ReleaseAll() override {}
  void SyncKeyboardLocks(bool, bool, bool) override {}
  Time last_input() const override { return last; }
  Time last = kNever;
};

class RemoteIdleMgrTest : public testing::Test {
 protected:
  RemoteIdleMgrTest() {
    Registry::Instance().SetPath(directory_.path() + "/global.conf");
    Registry::Instance().WriteInt("IdleSessionTimeout", 5);
  }

  TestDir directory_;
  SessionPart::Time now_{1000h};
  int ended_ = 0;
  std::shared_ptr<TestInput> input_ = std::make_shared<TestInput>();
  std::shared_ptr<RemoteIdleMgr> idle_ = std::make_shared<RemoteIdleMgr>(
      std::make_shared<BoostAsio>("POOL", 1), [this] { ++ended_; }, [this] { return now_; });
};

TEST_F(RemoteIdleMgrTest, EndsSessionsOnceNobodyIsActive) {
  idle_->AddSession(1, nullptr, input_);
  idle_->AddSession(2, nullptr, nullptr);
  now_ += 4min;
  EXPECT_TRUE(idle_->Check());
  input_->last = now_;
  now_ += 4min;
  EXPECT_TRUE(idle_->Check());
  idle_->MarkFileTransfer(2, true);
  now_ += 15min;
  EXPECT_TRUE(idle_->Check());
  idle_->MarkFileTransfer(2, false);
  now_ += 4min;
  EXPECT_TRUE(idle_->Check());
  idle_->AddSession(3, nullptr, nullptr);
  now_ += 4min;
  EXPECT_TRUE(idle_->Check());
  EXPECT_EQ(ended_, 0);
  now_ += 1min;
  EXPECT_FALSE(idle_->Check());
  EXPECT_EQ(ended_, 1);
  idle_->MarkFileTransfer(2, true);  // and never goes on
  now_ += 19min;
  EXPECT_TRUE(idle_->Check());
  now_ += 1min;
  EXPECT_FALSE(idle_->Check());
}

TEST_F(RemoteIdleMgrTest, EachRoundOfSessionsHasItsOwnTime) {
  input_->last = now_;
  idle_->AddSession(1, nullptr, input_);
  idle_->DelSession(1);
  now_ += 1h;
  EXPECT_FALSE(idle_->Check());
  idle_->AddSession(2, nullptr, nullptr);
  EXPECT_TRUE(idle_->Check());
  idle_->DelSession(2);
  Registry::Instance().WriteInt("IdleSessionTimeout", 0);
  idle_->AddSession(3, nullptr, nullptr);
  now_ += 100h;
  EXPECT_FALSE(idle_->Check());
  EXPECT_EQ(ended_, 0);
}

TEST(FormatDuration, LeavesOutWhatIsZero) {
  const std::pair<std::chrono::milliseconds, const char*> cases[] = {
      {0ms, "0s"},     {1500ms, "1.5s"},        {59950ms, "59.9s"}, {61s, "1m1s"},
      {3600s, "1h0s"}, {3660250ms, "1h1m0.2s"}, {2h, "2h0s"}};
  for (const auto& [time, text] : cases) EXPECT_EQ(FormatDuration(time), text);
}

}  // namespace
