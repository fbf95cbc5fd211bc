// The service's side of the screencast program, against one that says what the test wants.
#include "screencast/portal_manager.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "pipe/abstract_socket.h"
#include "screencast/shared_memory.h"

namespace {

class PortalTest : public testing::Test {
 protected:
  void SetUp() override {
    Registry::Instance().SetPath(dir_.path() + "/global.conf");
    Registry::Instance().WriteString("PortalScreencastRestoreToken", "old token");
    SetProcessEnv("PATH", dir_.path() + ":" + GetProcessEnv("PATH").value_or(""));
    // "rm" would take the objects of tests that run beside this one.
    for (const char* name : {"systemd-run", "systemctl", "rm", "QMPortal"}) {
      const std::string path = dir_.path() + "/" + name;
      std::ofstream(path) << "#!/bin/sh\necho \"${0##*/} $*\" >> " << dir_.path() << "/calls\n";
      std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    }
    listener_ = NewUnixSocket();
    const AbstractAddress address(program_);
    ASSERT_EQ(bind(listener_.get(), address.get(), address.size), 0);
    ASSERT_EQ(listen(listener_.get(), 1), 0);
    portal_.emplace(program_);
    portal_->MonitorLayoutChanged.connect([this] { ++layouts_; });
    portal_->Disconnected.connect([this] { ++losses_; });
    ASSERT_TRUE(portal_->Start());
    client_ = UniqueFd(accept(listener_.get(), nullptr, nullptr));
  }

  void Say(uint32_t command, const std::string& argument) {
    Say(command, argument, argument.size());
  }
  void Say(uint32_t command, const std::string& argument, size_t told_size) {
    std::string message;
    PutLe(message, command, 4);
    PutLe(message, 77, 4);
    PutLe(message, told_size, 4);
    message += argument;
    for (char byte : message) ASSERT_EQ(write(client_.get(), &byte, 1), 1);
  }
  std::string Hear(size_t size) {
    std::string bytes(size, '\0');
    const ssize_t count = recv(client_.get(), bytes.data(), size, MSG_WAITALL);
    bytes.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
    return bytes;
  }

  const TestDir dir_;
  const std::string program_ = dir_.path() + "/QMPortal";
  UniqueFd listener_, client_;
  std::atomic<int> layouts_ = 0, losses_ = 0;
  std::optional<PortalManager> portal_;
};

TEST_F(PortalTest, CommandsAndNewsAreUnderstood) {
  using std::string_literals::operator""s;
  ASSERT_TRUE(portal_->SendStart(2));
  EXPECT_EQ(Hear(21), "\0\0\0\0\2\0\0\0\x09\0\0\0old token"s);
  ASSERT_TRUE(portal_->SendShowCursor(true));
  EXPECT_EQ(Hear(12), "\3\0\0\0\1\0\0\0\0\0\0\0"s);
  EXPECT_FALSE(portal_->SendSetMonitorResolution({.output = "DP-1", .refresh_rate = 60}));
  ASSERT_TRUE(portal_->SendSetMonitorResolution({.output = std::string(40, 'x'),
                                                 .width = 1280,
                                                 .height = 720,
                                                 .nearest = true,
                                                 .requested = true,
                                                 .refresh_rate = 60}));
  EXPECT_EQ(Hear(64), "\4\0\0\0\0\0\0\0\x34\0\0\0"s + std::string(31, 'x') +
                          "\0\0\5\0\0\xD0\2\0\0\1\0\0\0\0\0\0N@\1\0\0"s);

  Say(0x10000, R"({"outputs": [{"name": "DP-1", "output_width": 3840, "output_height": "2160",
      "scale_factor": 2, "fractal_scale_factor": 1.5}, {"fractal_scale_factor": 1}, 7]})");
  ASSERT_TRUE(Eventually([&] { return layouts_ == 1; }));
  PortalLayout layout = portal_->layout();
  ASSERT_EQ(layout.outputs.size(), 3u);
  EXPECT_EQ(layout.outputs[0].name, "DP-1");
  EXPECT_EQ(layout.outputs[0].output_height, 2160);
  EXPECT_EQ(layout.outputs[0].fractal_scale_factor, 1.5f);
  EXPECT_EQ(layout.outputs[1].fractal_scale_factor, 0);
  Say(0, "no JSON");
  Say(0, "[]");
  Say(0, "{}");
  ASSERT_TRUE(Eventually([&] { return layouts_ == 2; }));
  EXPECT_EQ(portal_->layout().outputs.size(), 3u);

  Say(1, "new token");
  EXPECT_TRUE(Eventually([] {
    return Registry::Instance().ReadString("PortalScreencastRestoreToken") == "new token";
  }));
  client_.reset();
  EXPECT_TRUE(Eventually([&] { return losses_ == 1; }));
  EXPECT_FALSE(portal_->SendStop());

  portal_.reset();
  std::ifstream calls(dir_.path() + "/calls");
  const std::string text(std::istreambuf_iterator<char>(calls), {});
  EXPECT_NE(text.find(program_ + "\n"), std::string::npos) << text;
  EXPECT_NE(text.find("systemctl stop QMPortal\n"), std::string::npos) << text;
}

TEST_F(PortalTest, NonsenseEndsTheConnection) {
  struct Case {
    uint32_t command;
    std::string argument;
    size_t told_size;
  };
  for (const Case& c : {Case{7, "x", 1}, Case{0, "", 0}, Case{1, "", 0}, Case{0, "", 1u << 31}}) {
    SCOPED_TRACE(testing::Message() << c.command << " " << c.told_size);
    Say(c.command, c.argument, c.told_size);
    EXPECT_EQ(Hear(1), "");
    portal_.emplace(program_);
    ASSERT_TRUE(portal_->Start());
    client_ = UniqueFd(accept(listener_.get(), nullptr, nullptr));
  }
}

TEST(SharedMemory, SurvivesWhatItsWriterDoes) {
  const std::string name = "/qm_test_" + std::to_string(getpid());
  EXPECT_FALSE(SharedMemory(name, getuid()).IsCurrent());
  const UniqueFd writer(shm_open(name.c_str(), O_RDWR | O_CREAT | O_EXCL, 0600));
  ASSERT_EQ(ftruncate(writer.get(), 100000), 0);
  EXPECT_FALSE(SharedMemory(name, getuid() + 1).IsCurrent());
  const SharedMemory memory(name, getuid());
  std::vector<char> bytes(100000);
  EXPECT_TRUE(memory.Read(0, bytes.data(), bytes.size()));
  ASSERT_EQ(ftruncate(writer.get(), 10), 0);
  EXPECT_FALSE(memory.Read(0, bytes.data(), bytes.size()));
  EXPECT_FALSE(ShmFrameHeader::Read(memory));
  EXPECT_TRUE(memory.IsCurrent());
  shm_unlink(name.c_str());
  EXPECT_FALSE(memory.IsCurrent());
}

}  // namespace
