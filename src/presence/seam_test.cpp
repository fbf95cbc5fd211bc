#include "presence/seam.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(Seam, TargetStaysUntilItsCallsReturn) {
  struct Target {
    std::atomic<int>* alive;
    ~Target() { --*alive; }
    int Alive() { return *alive; }
  };
  std::atomic<int> alive = 0;
  Seam<Target> seam;
  EXPECT_FALSE(seam.Use());

  std::atomic<bool> done = false;
  std::thread caller([&] {
    while (!done) {
      if (auto target = seam.Use()) {
        EXPECT_EQ(target->Alive(), 1);
      }
    }
  });
  for (int i = 0; i < 1000; ++i) {
    auto target = std::make_unique<Target>(&alive);
    ++alive;
    seam.Set(target.get());
    std::this_thread::yield();
    seam.Set(nullptr);
    target.reset();
  }
  done = true;
  caller.join();
}
