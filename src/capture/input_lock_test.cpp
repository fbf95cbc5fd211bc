#include "capture/input_lock.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "base/test_dir.h"

namespace {

struct Device {
  std::string name;
  uint16_t bus = BUS_USB;
  std::vector<int> types, keys, axes;
  int lit_led = -1;
  int held_key = -1;
};

/// Input devices behind the table of system calls, in a directory with an empty file for each.
class InputLockTest : public testing::Test {
 protected:
  void Add(const std::string& entry, Device device) {
    devices_[directory_ / entry] = std::move(device);
    std::ofstream(directory_ / entry).put('x');
  }

  InputDeviceCalls Calls() {
    return {
        .open =
            [this](const char* path) {
              const int fd = ::open(path, O_RDWR | O_CLOEXEC);
              std::lock_guard lock(mutex_);
              open_[fd] = path;
              return fd;
            },
        .ioctl = [this](int fd, unsigned long request,
                        void* argument) { return Ioctl(fd, request, argument); },
        .write =
            [this](int fd, const void* data, size_t size) {
              input_event event;
              std::memcpy(&event, data, sizeof event);
              std::lock_guard lock(mutex_);
              written_.push_back({devices_[open_[fd]].name, event.type, event.code, event.value});
              return static_cast<ssize_t>(size);
            },
    };
  }

  int Ioctl(int fd, unsigned long request, void* argument) {
    std::lock_guard lock(mutex_);
    const Device& device = devices_[open_[fd]];
    auto set = [&](const std::vector<int>& bits) {
      for (int bit : bits) static_cast<uint8_t*>(argument)[bit / 8] |= 1 << (bit % 8);
      return 0;
    };
    if (request == EVIOCGRAB) {
      if (argument)
        grabbed_.insert(device.name);
      else
        grabbed_.erase(device.name);
      return 0;
    }
    if (request == EVIOCGID) {
      static_cast<input_id*>(argument)->bustype = device.bus;
      return 0;
    }
    switch (_IOC_NR(request)) {
      case 0x06:
        std::strcpy(static_cast<char*>(argument), device.name.c_str());
        return 0;
      case 0x18:
        return device.held_key < 0 ? 0 : set({device.held_key});
      case 0x19:
        return device.lit_led < 0 ? 0 : set({device.lit_led});
      case 0x20:
        return set(device.types);
      case 0x20 + EV_KEY:
        return set(device.keys);
      case 0x20 + EV_REL:
        return set(device.axes);
      case 0x20 + EV_LED:
        return set({LED_NUML, LED_CAPSL});
      default:
        return -1;
    }
  }

  std::set<std::string> Grabbed() {
    std::lock_guard lock(mutex_);
    return grabbed_;
  }

  struct Written {
    std::string device;
    int type, code, value;
    bool operator==(const Written&) const = default;
  };

  const TestDir home_;
  const std::filesystem::path directory_ = home_.path();
  std::mutex mutex_;  // guards all below
  std::map<std::string, Device> devices_;
  std::map<int, std::string> open_;
  std::set<std::string> grabbed_;
  std::vector<Written> written_;
};

TEST_F(InputLockTest, TakesLocalInputAndLightsTheLampsAgain) {
  const std::vector<int> letters = {KEY_ESC, KEY_ENTER};
  Add("event0", {"AT set 2", BUS_I8042, {EV_KEY, EV_REP, EV_LED}, letters, {}, LED_CAPSL});
  Add("event1", {"Pointer", BUS_USB, {EV_KEY, EV_REL}, {BTN_LEFT, BTN_RIGHT}, {REL_X, REL_Y}});
  Add("event2", {"Panel", BUS_I2C, {EV_KEY, EV_ABS}, {BTN_TOUCH}, {}});
  Add("event3", {"Some Keyboard", BUS_BLUETOOTH, {}, {}, {}});
  Add("event4", {"Power Keyboard", BUS_HOST, {EV_KEY, EV_REP}, letters, {}});
  Add("event5", {"Quillmere virtual mouse (absolute)", BUS_VIRTUAL, {}, {}, {}});
  Add("event6", {"Lid", BUS_USB, {EV_KEY}, {KEY_ESC}, {}});
  Add("mouse0", {"Old Mouse", BUS_USB, {}, {}, {}});
  InputLock lock(directory_, Calls());
  lock.Grab();
  EXPECT_EQ(Grabbed(), (std::set<std::string>{"AT set 2", "Pointer", "Panel", "Some Keyboard"}));

  lock.Release();
  EXPECT_TRUE(Grabbed().empty());
  lock.Grab([] { return false; });  // they have been freed meanwhile
  EXPECT_TRUE(Grabbed().empty());
  lock.Grab();  // waits for the lamps
  EXPECT_EQ(written_, (std::vector<Written>{{"AT set 2", EV_LED, LED_CAPSL, 1},
                                            {"AT set 2", EV_SYN, SYN_REPORT, 0}}));
  EXPECT_EQ(Grabbed().size(), 4u);
}

TEST_F(InputLockTest, LetsGoOfWhatSomebodyHolds) {
  Add("event0", {.name = "Some Mouse", .held_key = BTN_LEFT});
  InputLock lock(directory_, Calls());
  lock.Grab();
  EXPECT_EQ(written_, (std::vector<Written>{{"Some Mouse", EV_KEY, BTN_LEFT, 0},
                                            {"Some Mouse", EV_SYN, SYN_REPORT, 0}}));
}

TEST_F(InputLockTest, AGrabUnderWayNeverOutlivesTheClose) {
  for (int i = 0; i < 8; ++i) Add("event" + std::to_string(i), {"Keyboard " + std::to_string(i)});
  InputLock lock(directory_, Calls());
  std::thread grab([&] { lock.Grab(); });
  while (Grabbed().empty()) std::this_thread::yield();
  lock.Close();
  grab.join();
  EXPECT_TRUE(Grabbed().empty());
  lock.Grab();
  EXPECT_TRUE(Grabbed().empty());
}

TEST_F(InputLockTest, NoticesNewDevices) {
  InputLock lock(directory_, Calls());
  EXPECT_FALSE(lock.DevicesChanged());
  lock.Watch();
  Add("js0", {"Joystick"});
  EXPECT_FALSE(lock.DevicesChanged());
  Add("event0", {"Keyboard"});
  EXPECT_TRUE(lock.DevicesChanged());
  EXPECT_FALSE(lock.DevicesChanged());
}

}  // namespace
