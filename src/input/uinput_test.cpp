// The virtual mice, with recorded system calls in place of the kernel's.
#include "input/uinput.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <linux/uinput.h>
#include <unistd.h>

#include <cstring>
#include <map>
#include <set>
#include <thread>

#include "input/input_injector.h"

namespace {

struct Device {
  uinput_user_dev record{};
  bool created = false;
  int destroyed = 0;
  std::set<std::pair<unsigned long, uintptr_t>> capabilities;
  std::string events;  // "type:code=value "
};

class UInputTest : public testing::Test {
 protected:
  InputDeviceCalls Calls() {
    return {
        .open =
            [this](const char* path) {
              EXPECT_STREQ(path, "/dev/uinput");
              if (fail_open) return -1;
              const int fd = ::open("/dev/null", O_WRONLY | O_CLOEXEC);
              devices[fd] = {};
              return fd;
            },
        .ioctl =
            [this](int fd, unsigned long request, void* argument) {
              Device& device = devices.at(fd);
              if (request == UI_DEV_CREATE) {
                if (fail_create) return -1;
                device.created = true;
              } else if (request == UI_DEV_DESTROY) {
                ++device.destroyed;
                last_removed = device;
                devices.erase(fd);
              } else {
                device.capabilities.emplace(request, reinterpret_cast<uintptr_t>(argument));
              }
              return 0;
            },
        .write = [this](int fd, const void* data, size_t size) -> ssize_t {
          Device& device = devices.at(fd);  // throws for one that is closed
          if (size == sizeof device.record) {
            std::memcpy(&device.record, data, size);
          } else {
            input_event event;
            EXPECT_EQ(size, sizeof event);
            std::memcpy(&event, data, size);
            device.events += fmt::format("{}:{}={} ", event.type, event.code, event.value);
          }
          return static_cast<ssize_t>(size);
        },
    };
  }
  Device& Find(int product) {
    for (auto& [fd, device] : devices)
      if (device.record.id.product == product) return device;
    throw std::runtime_error("no such device");
  }

  std::map<int, Device> devices;  // guarded by the mice's own mutex
  Device last_removed;
  bool fail_open = false;
  bool fail_create = false;
};

constexpr int kRelative = 1, kAbsolute = 2;

TEST_F(UInputTest, InputReachesItsDevice) {
  UInput mice(Calls());
  mice.Create(1920, 1080);
  ASSERT_TRUE(mice.IsReady());
  const uinput_user_dev& record = Find(kAbsolute).record;
  EXPECT_STREQ(record.name, "Quillmere virtual mouse (absolute)");
  EXPECT_EQ(record.id.bustype, BUS_VIRTUAL);
  EXPECT_EQ(record.id.vendor, 0x1054);
  EXPECT_EQ(record.absmax[ABS_X], 5759);
  EXPECT_EQ(record.absmax[ABS_Y], 3239);
  using Capability = std::pair<unsigned long, uintptr_t>;
  for (Capability capability : {Capability{UI_SET_EVBIT, EV_ABS},
                                {UI_SET_ABSBIT, ABS_Y},
                                {UI_SET_KEYBIT, BTN_EXTRA},
                                {UI_SET_RELBIT, REL_HWHEEL}})
    EXPECT_TRUE(Find(kAbsolute).capabilities.contains(capability)) << capability.second;
  for (Capability capability : {Capability{UI_SET_EVBIT, EV_REL},
                                {UI_SET_RELBIT, REL_Y},
                                {UI_SET_KEYBIT, KEY_ESC},
                                {UI_SET_KEYBIT, 255}})
    EXPECT_TRUE(Find(kRelative).capabilities.contains(capability)) << capability.second;

  InputInjector injector(false, mice);
  injector.Key(38, true);
  injector.Key(38, false);
  injector.Move(-3, 4, true);
  EXPECT_EQ(Find(kRelative).events, "1:30=1 0:0=0 1:30=0 0:0=0 2:0=-3 2:1=4 0:0=0 ");
  injector.Move(100, 200, false);
  injector.Button(3, true);
  injector.Wheel(-1, 120);
  injector.Button(7, true);  // has no code
  injector.ReleaseAll();
  EXPECT_EQ(Find(kAbsolute).events,
            "3:0=301 3:1=601 0:0=0 1:273=1 0:0=0 2:6=1 2:8=-1 0:0=0 1:273=0 0:0=0 ");

  EXPECT_FALSE(mice.ResizeAbsoluteMouse(0, 768));
  EXPECT_EQ(Find(kAbsolute).record.absmax[ABS_X], 5759);
  EXPECT_TRUE(mice.ResizeAbsoluteMouse(1024, 768));
  EXPECT_EQ(last_removed.destroyed, 1);
  EXPECT_EQ(Find(kAbsolute).record.absmax[ABS_X], 3071);
  mice.Destroy();
  EXPECT_FALSE(mice.IsReady());
  EXPECT_TRUE(devices.empty());
  mice.SendKey(30, 1);
}

TEST_F(UInputTest, NoDeviceIsNotReady) {
  UInput mice(Calls());
  fail_create = true;
  mice.Create(1920, 1080);
  EXPECT_FALSE(mice.IsReady());
  fail_open = true;
  EXPECT_FALSE(mice.ResizeAbsoluteMouse(800, 600));
  mice.MoveAbsolute(1, 1);
  fail_open = fail_create = false;
  ASSERT_EQ(seteuid(65534), 0);
  mice.Create(1920, 1080);
  EXPECT_FALSE(mice.IsReady());
  ASSERT_EQ(seteuid(0), 0);
}

TEST_F(UInputTest, DeviceMayChangeWhileOthersSend) {
  UInput mice(Calls());
  mice.Create(1920, 1080);
  std::thread sender([&] {
    for (int i = 0; i < 2000; ++i) mice.MoveAbsolute(i, i);
  });
  for (int i = 1; i < 200; ++i) mice.ResizeAbsoluteMouse(i, i);
  sender.join();
  EXPECT_TRUE(mice.IsReady());
}

}  // namespace
