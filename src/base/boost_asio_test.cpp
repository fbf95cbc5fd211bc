#include "base/boost_asio.h"

#include <gtest/gtest.h>

#include <boost/asio/post.hpp>
#include <future>
#include <stdexcept>

using namespace std::chrono_literals;

namespace {

TEST(BoostAsio, RunsQueuedWorkBeforeItEnds) {
  std::atomic<int> done = 0;
  {
    BoostAsio pool("TEST", 2);
    for (int i = 0; i < 100; ++i)
      boost::asio::post(pool.context(), [&] {
        ++done;
        throw std::runtime_error("must not end the thread");
      });
  }
  EXPECT_EQ(done, 100);
}

TEST(BoostAsio, BusyThreadDelaysOnlyTheJoin) {
  std::promise<void> busy, release;
  BoostAsio pool("TEST", 1);
  bool queued_ran = false;
  boost::asio::post(pool.context(), [&] {
    busy.set_value();
    release.get_future().wait();
  });
  boost::asio::post(pool.context(), [&] { queued_ran = true; });
  busy.get_future().wait();
  pool.ForceStop(0);
  EXPECT_TRUE(pool.stopped());
  EXPECT_FALSE(pool.JoinFor(20));
  release.set_value();
  EXPECT_TRUE(pool.JoinFor(10000));
  EXPECT_FALSE(queued_ran);
}

TEST(BoostAsio, LastReferenceMayGoOnAPoolThread) {
  auto pool = std::make_shared<BoostAsio>("TEST", 2);
  std::promise<void> posted, gone;
  boost::asio::post(pool->context(), [pool, &posted, &gone]() mutable {
    posted.get_future().wait();
    pool->ForceStop(0);
    pool.reset();
    gone.set_value();
  });
  pool.reset();
  posted.set_value();
  EXPECT_EQ(gone.get_future().wait_for(10s), std::future_status::ready);
}

}  // namespace
