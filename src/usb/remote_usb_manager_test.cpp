#include "usb/remote_usb_manager.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <filesystem>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"

namespace {

using namespace std::chrono_literals;

std::string Message(const std::string& device, uint8_t kind, const std::string& payload) {
  std::string bytes(2, '\0');
  PutLe(bytes, device.size() + 1, 2);
  PutLe(bytes, kind, 1);
  PutLe(bytes, payload.size(), 4);
  return bytes + device + '\0' + payload;
}

/// Works with the stand-in of the program; what viewers are told is kept.
class UsbTest : public testing::Test {
 protected:
  UsbTest() { std::filesystem::copy(USB_PROGRAM, program_); }
  ~UsbTest() override { usb_->Stop(); }

  void Fault(const char* fault) { SetProcessEnv("USB_FAULT", fault); }
  void Request(const char* request, const std::string& device, int channel = 1,
               const std::string& data = "", int64_t session = 4711) {
    usb_->HandleStubRequest(request, device, data.data(), data.size(), channel, session);
  }
  /// "channel JSON", and "+" with the data's payload. Started, the program takes a moment to say
  /// that it is ready.
  bool Told(const std::string& text) {
    return Eventually([&] {
      std::lock_guard lock(mutex_);
      return std::erase(told_, text) > 0;
    });
  }
  void Attach(const std::string& device, int channel = 1) {
    const std::string refused = std::to_string(channel) +
                                R"({"request":"usbAttach","errorCode":-1,"hardwareID":")" + device +
                                "\"}";
    ASSERT_TRUE(Eventually([&] {
      Request("usbAttach", device, channel);
      std::lock_guard lock(mutex_);
      return std::erase(told_, refused) == 0;
    }));
  }
  bool Send(int channel, const std::string& json, const void* data, size_t size) {
    std::string entry = std::to_string(channel) + json;
    if (const auto message = DeviceData::Parse(data, size)) {
      entry.append("+").append(reinterpret_cast<const char*>(message->payload.data()),
                               message->payload.size());
    }
    std::lock_guard lock(mutex_);
    told_.push_back(entry);
    return true;
  }

  TestDir directory_;
  const std::string program_ = directory_.path() + "/QMUsb";
  std::mutex mutex_;  // guards told_
  std::vector<std::string> told_;
  std::shared_ptr<CRemoteUSBManager> usb_ = std::make_shared<CRemoteUSBManager>(
      std::make_shared<BoostAsio>("POOL", 1),
      CRemoteUSBManager::Links{
          .may_lend = [](int64_t id) { return id == 4711; },
          .send = [this](int channel, const std::string& json, const void* data,
                         size_t size) { return Send(channel, json, data, size); }},
      program_);
};

TEST_F(UsbTest, LeadsDevicesThrough) {
  Fault("flood");
  ASSERT_TRUE(usb_->Start());
  EXPECT_TRUE(usb_->Start());
  Attach("dev1");
  EXPECT_TRUE(Told(R"(1{"request":"usbAttach","hardwareID":"dev1","errorCode":0})"));
  EXPECT_TRUE(Told(R"(1{"request":"usbData","hardwareID":"dev1"}+hello)"));
  Request("usbData", "dev1", 1, Message("dev1", 9, "ping"));
  EXPECT_TRUE(Told(R"(1{"request":"usbData","hardwareID":"dev1"}+ping)"));

  // Others can neither take the device, nor speak to it.
  const std::string refused = R"("errorCode":-1,"hardwareID":"dev1"})";
  Request("usbAttach", "dev1", 2);
  EXPECT_TRUE(Told(R"(2{"request":"usbAttach",)" + refused));
  Request("usbDetach", "dev1", 2);
  EXPECT_TRUE(Told(R"(2{"request":"usbDetach",)" + refused));
  Request("usbAttach", "dev2", 2, "", 7);
  EXPECT_TRUE(Told(R"(2{"request":"usbAttach","errorCode":-1,"hardwareID":"dev2"})"));
  Request("usbData", "dev1", 2, Message("dev1", 9, "stranger"), 7);
  Request("usbData", "dev2", 1, Message("dev1", 9, "disguised"));
  std::string cut = Message("dev1", 9, "cut off");
  cut.pop_back();
  Request("usbData", "dev1", 1, cut);

  // A device that was pulled out may come back on another channel.
  const std::string notice = Message("dev1", DeviceData::DETACH, std::string("\0\0\1", 3));
  Request("usbData", "dev1", 1, notice);
  Attach("dev1", 2);
  EXPECT_TRUE(Told(R"(2{"request":"usbAttach","hardwareID":"dev1","errorCode":0})"));
  Request("usbDetach", "dev1", 2);
  Attach("dev3", 3);
  EXPECT_TRUE(Told(R"(3{"request":"usbAttach","hardwareID":"dev3","errorCode":0})"));
  // Nor does one whose channel breaks stay taken.
  usb_->DetachChannelDevices(3);
  Attach("dev3", 5);
  EXPECT_TRUE(Told(R"(5{"request":"usbAttach","hardwareID":"dev3","errorCode":0})"));
  // The next session may attach a device before the program has let go of it.
  usb_->DetachSessionDevices(4711);
  Attach("dev3", 4);
  EXPECT_TRUE(Told(R"(4{"request":"usbAttach","hardwareID":"dev3","errorCode":0})"));
  usb_->DetachSessionDevices(4711);
  usb_->Stop();
  std::lock_guard lock(mutex_);
  for (const std::string& text : told_) {
    EXPECT_EQ(text.find("stranger"), text.npos);
    EXPECT_EQ(text.find("disguised"), text.npos);
    EXPECT_EQ(text.find("cut off"), text.npos);
    EXPECT_EQ(text.find(R"("usbDetach","hardwareID")"), text.npos) << text;
  }
}

TEST_F(UsbTest, ADeviceThatComesBackWhileItIsAttachedWorks) {
  Fault("slow");
  ASSERT_TRUE(usb_->Start());
  Attach("dev1");
  usb_->DetachChannelDevices(1);
  Attach("dev1", 2);
  EXPECT_TRUE(Told(R"(2{"request":"usbAttach","hardwareID":"dev1","errorCode":0})"));
  Request("usbData", "dev1", 2, Message("dev1", 9, "ping"));
  EXPECT_TRUE(Told(R"(2{"request":"usbData","hardwareID":"dev1"}+ping)"));
}

/// The program has let go of it already, and may have nothing to answer any more.
TEST_F(UsbTest, ADeviceThatWasPulledOutComesBack) {
  Fault("mute");
  ASSERT_TRUE(usb_->Start());
  const std::string notice = Message("dev1", DeviceData::DETACH, std::string("\0\0\1", 3));
  const std::function<void()> ends[] = {[&] { Request("usbDetach", "dev1"); },
                                        [&] { usb_->DetachChannelDevices(1); }};
  for (const auto& end : ends) {
    Attach("dev1");
    EXPECT_TRUE(Told(R"(1{"request":"usbAttach","hardwareID":"dev1","errorCode":0})"));
    Request("usbData", "dev1", 1, notice);
    end();
  }
  Attach("dev1", 2);
  EXPECT_TRUE(Told(R"(2{"request":"usbAttach","hardwareID":"dev1","errorCode":0})"));
}

TEST_F(UsbTest, StartsAProgramThatDiedAnew) {
  Fault("die");
  ASSERT_TRUE(usb_->Start());
  Attach("dev1");
  EXPECT_TRUE(Told(R"(1{"request":"usbDetach","hardwareID":"dev1"})"));
  Fault("");
  Request("usbAttach", "dev1");
  EXPECT_TRUE(Told(R"(1{"request":"usbAttach","hardwareID":"dev1","errorCode":0})"));
}

TEST_F(UsbTest, EndsTheProgramOfAKilledService) {
  const std::string next = program_ + ".next";
  std::filesystem::rename(program_, next);
  std::filesystem::copy("/bin/sleep", program_);
  const pid_t stale = Spawn(program_, {"60"}, {});
  ASSERT_TRUE(Eventually([&] {  // it has begun
    return std::filesystem::read_symlink("/proc/" + std::to_string(stale) + "/exe") == program_;
  }));
  std::filesystem::rename(next, program_);  // by an update
  EXPECT_TRUE(usb_->Start());
  int status = 0;
  EXPECT_EQ(waitpid(stale, &status, WNOHANG), stale);
  EXPECT_TRUE(WIFSIGNALED(status));
}

TEST_F(UsbTest, IsNotHeldUpByAProgramThatHangs) {
  Fault("hang");
  ASSERT_TRUE(usb_->Start());
  Attach("dev1");
  std::thread viewer([this] {
    for (int i = 0; i < 100; ++i)
      Request("usbData", "dev1", 1, Message("dev1", 9, std::string(100000, 'x')));
  });
  std::this_thread::sleep_for(200ms);
  const auto begin = std::chrono::steady_clock::now();
  usb_->Stop();
  viewer.join();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 6s);
}

TEST_F(UsbTest, GivesUpWhereNobodyListens) {
  Fault("deaf");
  EXPECT_FALSE(usb_->Start());
  Fault("");
  EXPECT_TRUE(usb_->Start());
  usb_->Stop();
  std::filesystem::remove(program_);
  EXPECT_FALSE(usb_->IsInstalled());
  EXPECT_FALSE(usb_->Start());
}

}  // namespace
