#include "base/finite_mach.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <thread>

using namespace std::chrono_literals;

namespace {

enum : int { END, FIRST, SECOND, COUNT };

/// A state whose behaviour a test fills in; codes are the next state's index.
struct TestState : MachState {
  using MachState::MachState;
  int Redirect(int to) override { return redirect ? redirect(to) : to; }
  bool Enter() override { return !enter || enter(); }
  int OnEvent(int code) override {
    if (code < 0) throw std::runtime_error("cannot tell");
    return code;
  }
  void OnSignal(MachSignal* signal) override { signalled.set_value(signal->type); }
  void DoCleanUp() override { ++clean_ups; }

  std::function<int(int)> redirect;
  std::function<bool()> enter;
  std::promise<int> signalled;
  int clean_ups = 0;
};

struct Machine : FiniteMach {
  Machine() : FiniteMach(COUNT, "TEST") {
    for (int i = 0; i < COUNT; ++i) {
      auto state = std::make_unique<TestState>("state", this, FIRST);
      states[i] = state.get();
      RegisterState(i, std::move(state));
    }
  }
  ~Machine() override { Stop(); }
  TestState* states[COUNT];
};

void WaitFor(const std::function<bool()>& condition) {
  auto deadline = std::chrono::steady_clock::now() + 20s;
  while (!condition() && std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(1ms);
  ASSERT_TRUE(condition());
}

TEST(FiniteMach, GoesWhereItsStatesSay) {
  Machine machine;
  machine.Transition(FIRST);
  machine.Start();
  machine.PostEvent(-1);  // an exception: stays, without entering again
  machine.PostEvent(99);  // no such state
  machine.PostEvent(SECOND);
  WaitFor([&] { return machine.CurrentIndex() == SECOND; });
  machine.PostEvent(END);
  WaitFor([&] { return machine.CurrentIndex() == END; });
  EXPECT_TRUE(machine.IsRunning());
  EXPECT_EQ(machine.Stop(), 0);
  EXPECT_FALSE(machine.IsRunning());
  EXPECT_EQ(machine.states[FIRST]->clean_ups, 1);
}

TEST(FiniteMach, SignalReachesTheStateThatWaitsInRedirect) {
  Machine machine;
  TestState* waiting = machine.states[FIRST];
  waiting->redirect = [&](int) {
    EXPECT_EQ(waiting->signalled.get_future().get(), 7);
    return SECOND;
  };
  machine.Transition(SECOND);
  machine.Start();
  machine.PostEvent(FIRST);
  WaitFor([&] { return machine.CurrentIndex() == FIRST; });
  MachSignal signal(7, nullptr, 0);
  machine.DeliverSignal(&signal);
  WaitFor([&] { return machine.CurrentIndex() == SECOND; });
}

TEST(FiniteMach, StateThatFallsBackToItselfIsTriedAgain) {
  Machine machine;
  std::atomic<int> tries = 0;
  machine.states[FIRST]->enter = [&]() -> bool {
    if (++tries == 1) throw std::runtime_error("counts as a failure");
    return false;
  };
  machine.Transition(SECOND);
  machine.Start();
  machine.PostEvent(FIRST);
  WaitFor([&] { return tries == 2; });
  machine.Stop();  // ends the pause between two tries
  EXPECT_LE(tries, 3);
  EXPECT_EQ(machine.CurrentIndex(), FIRST);
}

}  // namespace
