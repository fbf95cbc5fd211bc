#include "base/base_obj.h"

#include <gtest/gtest.h>

#include <future>
#include <string>
#include <thread>

#include "base/obj_mgr.h"

using namespace std::chrono_literals;

namespace {

/// Notes what it receives in a log that several receivers share.
class Receiver : public CBaseObj {
 public:
  Receiver(std::string name, std::string* log, CBaseObj* parent = nullptr)
      : CBaseObj(parent), name_(std::move(name)), log_(log) {}
  void HandleEvent(const ObjEvent* event) override {
    *log_ += name_ + std::to_string(event->type) + " ";
  }

 private:
  std::string name_;
  std::string* log_;
};

TEST(BaseObj, SignalReachesLinksNewestFirstElseTheParent) {
  std::string log;
  Receiver parent("parent", &log);
  parent.SetOwnThread(true);
  Receiver sender("sender", &log, &parent);
  auto a = std::make_shared<Receiver>("a", &log);
  auto b = std::make_shared<Receiver>("b", &log);
  sender.Connect("Exit", a.get());
  sender.Connect("Exit", b.get());
  sender.Connect("Exit", a.get());
  sender.Connect("Other", &parent);

  ObjEvent event{.type = 1};
  sender.SendSignal("Exit", &event, false);
  EXPECT_EQ(log, "b1 a1 ");
  EXPECT_FALSE(parent.ProcessEvent());

  // With all links gone the parent gets it: queued, or at once when it carries a pointer.
  a.reset();
  b.reset();
  log.clear();
  event.type = 2;
  sender.SendSignal("Exit", &event, false);
  EXPECT_EQ(log, "");
  EXPECT_TRUE(parent.ProcessEvent());
  EXPECT_EQ(log, "parent2 ");
  event = {.type = 3, .data = 1};
  sender.SendSignal("Exit", &event, false);
  EXPECT_EQ(log, "parent2 parent3 ");
}

TEST(BaseObj, OwnThreadQueueKeepsTheNewestEvents) {
  std::string log;
  Receiver receiver("", &log);
  receiver.SetOwnThread(true);
  for (ObjEvent event; event.type < 300; ++event.type) receiver.PostEvent(&event, true);
  int count = 0;
  while (receiver.ProcessEvent()) ++count;
  EXPECT_EQ(count, 256);
  EXPECT_TRUE(log.starts_with("44 "));
}

/// Gives up its last owner from its own handler, then still uses itself.
class Ending : public CBaseObj {
 public:
  Ending(std::shared_ptr<Ending>* owner, std::promise<int>* ended) : owner_(owner), ended_(ended) {}
  ~Ending() override { ended_->set_value(handled_); }
  void HandleEvent(const ObjEvent* event) override {
    owner_->reset();
    handled_ = event->type;
  }

 private:
  std::shared_ptr<Ending>* owner_;
  std::promise<int>* ended_;
  int handled_ = 0;
};

TEST(BaseObj, ObjectMayEndItselfInItsHandler) {
  CObjMgr::Instance().SetPassInterval(1ms);
  for (bool async : {false, true}) {
    std::promise<int> ended;
    CBaseObj sender;
    std::shared_ptr<Ending> owner;
    owner = std::make_shared<Ending>(&owner, &ended);
    sender.Connect("End", owner.get());
    ObjEvent event{.type = 7};
    sender.SendSignal("End", &event, async);
    auto result = ended.get_future();
    ASSERT_EQ(result.wait_for(10s), std::future_status::ready);
    EXPECT_EQ(result.get(), 7);
  }
}

TEST(BaseObj, ReceiversComeAndGoWhileOthersSend) {
  CObjMgr::Instance().SetPassInterval(1ms);
  std::atomic<int> handled = 0;
  struct Counter : CBaseObj {
    explicit Counter(std::atomic<int>* count) : count(count) {}
    void HandleEvent(const ObjEvent*) override { ++*count; }
    std::atomic<int>* count;
  };
  CBaseObj sender;
  std::atomic<bool> done = false;
  std::thread sending([&] {
    for (ObjEvent event; !done; ++event.type) sender.SendSignal("Frame", &event, event.type % 2);
  });
  while (handled < 1000) {
    auto receiver = std::make_shared<Counter>(&handled);
    sender.Connect("Frame", receiver.get());
    std::this_thread::yield();
  }
  done = true;
  sending.join();
  EXPECT_TRUE(CObjMgr::Instance().Stop());
}

}  // namespace
