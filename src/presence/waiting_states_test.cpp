#include "presence/waiting_states.h"

#include <boost/asio/post.hpp>
#include <future>

#include "presence/testing/mach_fixture.h"

namespace {

TEST_F(BackendMachTest, ManyChangesOfTheUserAreToldOnceAndHoldNothingUp) {
  Start();
  ASSERT_TRUE(Present(1));
  ASSERT_TRUE(Eventually([this] { return mach_->CurrentIndex() == Mach::WAIT_LOGOUT; }));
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

}  // namespace
