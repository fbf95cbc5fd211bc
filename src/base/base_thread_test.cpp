#include "base/base_thread.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <future>
#include <stdexcept>

#include "base/base_event.h"
#include "base/job_threads.h"
#include "base/test_eventually.h"
#include "base/unique_fd.h"

using namespace std::chrono_literals;

namespace {

class Worker : public CBaseThread {
 public:
  explicit Worker(std::function<void(Worker&)> body) : body_(std::move(body)) { Init(0); }
  ~Worker() override {
    Join(-1);
    gone_.set_value();
  }
  std::future<void> gone() { return gone_.get_future(); }

 private:
  void Run() override { body_(*this); }

  std::function<void(Worker&)> body_;
  std::promise<void> gone_;
};

TEST(BaseThread, RunsAgainAfterAnExceptionOrAnEnd) {
  Worker worker([](Worker& self) {
    EXPECT_EQ(self.Join(0), -8);
    throw std::runtime_error("body failed");
  });
  EXPECT_EQ(worker.Join(0), -5);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(worker.Start(), 0);
    EXPECT_EQ(worker.Join(10000), 0);
    EXPECT_FALSE(worker.running());
    worker.Uninit();
  }
}

TEST(BaseThread, InitLeavesALiveThreadAlone) {
  CBaseEvent go;
  go.Init();
  Worker worker([&](Worker&) { go.Wait(); });
  worker.Start();
  worker.Stop();
  worker.Init(5);
  EXPECT_TRUE(worker.running());
  EXPECT_TRUE(worker.stop_requested());
  EXPECT_EQ(worker.parameter(), 0u);
  EXPECT_EQ(worker.Start(), -1);
  go.Uninit();
  EXPECT_EQ(worker.Join(-1), 0);
}

TEST(BaseThread, JoinWakesAWaitThatNobodyElseWould) {
  CBaseEvent never;
  never.Init();
  Worker worker([&](Worker&) { EXPECT_EQ(never.Wait(), 1); });
  worker.Start();
  EXPECT_EQ(worker.Join(1), 0);
}

TEST(BaseThread, JoinLeavesAThreadInAnEndlessReadBehind) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  UniqueFd read_end(ends[0]), write_end(ends[1]);
  auto worker = std::make_shared<Worker>([&](Worker& self) {
    char byte;
    EXPECT_EQ(read(read_end.get(), &byte, 1), 1);
    EXPECT_TRUE(self.running());  // the object is still there
  });
  auto gone = worker->gone();
  worker->Start();
  EXPECT_EQ(worker->Join(1), -110);
  worker.reset();
  EXPECT_EQ(gone.wait_for(0s), std::future_status::timeout);

  EXPECT_EQ(write(write_end.get(), "x", 1), 1);
  EXPECT_EQ(gone.wait_for(10s), std::future_status::ready);
}

TEST(BaseEvent, CountsAndWakesAllWhenClosed) {
  CBaseEvent event;
  EXPECT_EQ(event.Set(), 1);
  EXPECT_EQ(event.Wait(), 1);
  event.Init();
  event.Set();
  event.Set();
  EXPECT_EQ(event.Wait(), 0);
  EXPECT_EQ(event.Wait(), 0);
  auto wait = [&] { return event.Wait(); };
  auto first = std::async(std::launch::async, wait);
  auto second = std::async(std::launch::async, wait);
  event.Uninit();
  EXPECT_EQ(first.get(), 1);
  EXPECT_EQ(second.get(), 1);
}

TEST(JobThreads, RunBesideEachOtherUntilTheyAreStopped) {
  std::atomic<int> running = 0, ended = 0;
  JobThreads jobs("Jobs");
  for (int i = 0; i < 3; ++i) {
    jobs.Start([&] {
      ++running;
      while (!ThreadInterrupted()) std::this_thread::sleep_for(1ms);
      ++ended;
      while (ended < 3) std::this_thread::sleep_for(1ms);  // all are interrupted at once
    });
  }
  EXPECT_TRUE(Eventually([&] { return running == 3; }));
  EXPECT_TRUE(jobs.Stop());
  EXPECT_EQ(ended, 3);
  jobs.Start([&] { ++running; });
  EXPECT_TRUE(jobs.Stop());
  EXPECT_EQ(running, 3);
}

}  // namespace
