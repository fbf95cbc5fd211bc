#include "base/timer.h"

#include <gtest/gtest.h>

#include <boost/asio/post.hpp>
#include <future>
#include <optional>
#include <string>
#include <thread>

using namespace std::chrono_literals;

namespace {

/// The one thread of the pool is busy while the time of a waiting action runs out.
TEST(Timer, TakesBackAnActionThatHasExpiredButNotRun) {
  BoostAsio pool("TEST", 1);
  std::string ran;
  std::promise<void> release, done;
  Timer again(pool), cancelled(pool);
  std::optional<Timer> gone(std::in_place, pool);
  boost::asio::post(pool.context(), [&] { release.get_future().wait(); });
  again.Arm(0ms, [&] { ran += "old "; });
  cancelled.Arm(0ms, [&] { ran += "cancelled "; });
  gone->Arm(0ms, [&] { ran += "gone "; });
  RunLater(pool, 0ms, [&] { ran += "once "; });
  std::this_thread::sleep_for(20ms);
  again.Arm(50ms, [&] {
    ran += "new";
    done.set_value();
  });
  cancelled.Cancel();
  gone.reset();
  EXPECT_TRUE(again.armed());
  EXPECT_FALSE(cancelled.armed());
  release.set_value();
  done.get_future().wait();
  EXPECT_EQ(ran, "once new");
  EXPECT_FALSE(again.armed());
}

}  // namespace
