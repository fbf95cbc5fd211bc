#include "base/registry.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>

#include "base/test_dir.h"
#include "base/unique_fd.h"

using namespace std::chrono_literals;

namespace {

class RegistryTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(store_.SetPath(path_)); }

  std::string Text() {
    std::ostringstream text;
    text << std::ifstream(path_).rdbuf();
    return text.str();
  }
  void SetText(const std::string& text) { std::ofstream(path_) << text; }

  Registry& store_ = Registry::Instance();
  TestDir directory_;
  std::string path_ = directory_.path() + "/config/global.conf";
};

TEST_F(RegistryTest, NewFileIsSharedWithItsGroup) {
  EXPECT_EQ(Text(), "[DEFAULT]\n");
  struct stat status;
  ASSERT_EQ(stat(path_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0660u);
  ASSERT_EQ(stat((directory_.path() + "/config").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 02775u);
}

TEST_F(RegistryTest, ValuesComeBackAndTheRestOfTheFileStays) {
  SetText("Region=EU\n# by hand\n[RMM]\nrmm_code=x\nPath=C:\\Users\\q\n");
  std::string text = " first\nAutoStart=1\\end ";
  EXPECT_TRUE(store_.WriteString("Text", text));
  EXPECT_TRUE(store_.WriteUint64("Big", UINT64_MAX, "RMM"));
  EXPECT_TRUE(store_.WriteInt("Number", -5));
  EXPECT_TRUE(store_.WriteBool("Flag", true));

  EXPECT_EQ(store_.ReadString("Text"), text);
  EXPECT_FALSE(store_.HasKey("AutoStart"));
  EXPECT_EQ(store_.ReadUint64("Big", 0, "RMM"), UINT64_MAX);
  EXPECT_EQ(store_.ReadInt("Big", 3, "RMM"), 3);
  EXPECT_EQ(store_.ReadInt("Number"), -5);
  EXPECT_FALSE(store_.ReadBool("Number", true));
  EXPECT_TRUE(store_.ReadBool("Flag"));
  EXPECT_TRUE(store_.ReadBool("Missing", true));
  EXPECT_EQ(store_.ReadString("Region"), "EU");
  EXPECT_EQ(store_.ReadString("Path", "", "RMM"), "C:\\Users\\q");
  EXPECT_NE(Text().find("# by hand"), std::string::npos);

  std::string before = Text();
  EXPECT_TRUE(store_.WriteBool("Flag", true));
  EXPECT_EQ(Text(), before);
}

TEST_F(RegistryTest, RemovesKeys) {
  SetText("[DEFAULT]\nCloudServerID=245\nSysOSName=x\nA=1\nB=1\n[Z]\nA=1\n[RMM]\nA=1\n");
  EXPECT_FALSE(store_.RemoveKey("*"));
  EXPECT_TRUE(store_.RemoveKey("A", "*"));
  EXPECT_FALSE(store_.RemoveKey("A", "*"));
  EXPECT_TRUE(store_.RemoveGroup("Z"));
  std::string before;
  for (int i = 0; i < 3; ++i) {
    before = Text();
    EXPECT_TRUE(store_.WriteInt("A", 1));
    EXPECT_TRUE(store_.RemoveKey("A"));
  }
  EXPECT_EQ(Text(), before);  // it doesn't grow by each change
  EXPECT_TRUE(store_.Clear());
  // GLib 2.74 sets an empty line between groups, 2.84 does not.
  EXPECT_THAT(Text(), testing::AnyOf("[DEFAULT]\nCloudServerID=245\nSysOSName=x\n[RMM]\n",
                                     "[DEFAULT]\nCloudServerID=245\nSysOSName=x\n\n[RMM]\n"));
}

TEST_F(RegistryTest, TwoProcessesLoseNoChange) {
  constexpr int kRounds = 100;
  auto write = [&](const char* name) {
    for (int i = 0; i < kRounds; ++i)
      if (!store_.WriteInt((name + std::to_string(i)).c_str(), i)) return false;
    return true;
  };
  pid_t child = fork();
  if (child == 0) _exit(write("child") ? 0 : 1);
  EXPECT_TRUE(write("parent"));
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  for (const char* name : {"parent", "child"})
    for (int i = 0; i < kRounds; ++i)
      EXPECT_EQ(store_.ReadInt((name + std::to_string(i)).c_str(), -1), i);
}

TEST_F(RegistryTest, FullDiskKeepsTheOldContents) {
  store_.WriteString("Key", "value");
  std::string before = Text();

  signal(SIGXFSZ, SIG_IGN);
  rlimit old_limit;
  getrlimit(RLIMIT_FSIZE, &old_limit);
  rlimit limit{before.size() + 10, old_limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  bool written = store_.WriteString("Another", std::string(1000, 'x'));
  bool changed = store_.Change({{"Another", std::string(1000, 'x')}, {"Key", std::nullopt}});
  setrlimit(RLIMIT_FSIZE, &old_limit);

  EXPECT_FALSE(written || changed);
  EXPECT_EQ(Text(), before);
}

TEST_F(RegistryTest, FileLockedForGoodIsNotTakenForAnEmptyOne) {
  store_.WriteString("ServerUUID", "old");
  UniqueFd holder(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
  ASSERT_EQ(flock(holder.get(), LOCK_EX), 0);
  EXPECT_EQ(store_.ReadOrStoreString("ServerUUID", "new"), "");
  ASSERT_EQ(flock(holder.get(), LOCK_SH), 0);
  EXPECT_EQ(store_.ReadString("ServerUUID"), "old");  // readers share
  EXPECT_EQ(store_.ReadOrStoreString("Other", "unstored"), "unstored");
  holder.reset();
  EXPECT_EQ(store_.ReadOrStoreString("ServerUUID", "new"), "old");
  EXPECT_EQ(store_.ReadOrStoreString("Other", "new"), "new");
  EXPECT_EQ(store_.ReadString("Other"), "new");
}

TEST_F(RegistryTest, TellsOfEachChangeOnceAndSurvivesARename) {
  std::mutex mutex;
  std::condition_variable changed;
  std::atomic<int> changes = 0;
  boost::signals2::scoped_connection connection = store_.Changed().connect([&] {
    std::lock_guard lock(mutex);
    ++changes;
    changed.notify_all();
  });
  auto wait_for = [&](int count) {
    std::unique_lock lock(mutex);
    return changed.wait_for(lock, 10s, [&] { return changes >= count; });
  };

  store_.StartWatch();
  // The watch stands when the first change is seen.
  for (int i = 0; !changes && i < 1000; ++i) {
    store_.WriteInt("Ready", i);
    std::this_thread::sleep_for(20ms);
  }
  ASSERT_TRUE(wait_for(1));
  std::this_thread::sleep_for(100ms);  // lets the last of those writes be told

  {
    std::lock_guard lock(mutex);
    changes = 0;
  }
  std::ofstream(path_ + ".new") << "[DEFAULT]\nNew=1\n";
  std::filesystem::rename(path_ + ".new", path_);
  ASSERT_TRUE(wait_for(1));
  store_.WriteString("Long", std::string(1000, 'x'));
  ASSERT_TRUE(wait_for(2));
  store_.RemoveKey("Missing");
  std::this_thread::sleep_for(100ms);
  std::lock_guard lock(mutex);
  EXPECT_EQ(changes, 2);
}

TEST(Password, StoredFormIsReadBack) {
  for (std::string password : {"", "a", "fifteen letters", "sixteen  letters", "S3cret! päss"})
    EXPECT_EQ(DecodePassword(EncodePassword(password)), password);
  EXPECT_NE(EncodePassword("same"), EncodePassword("same"));

  // Made with another program.
  std::string stored = "716C3030000102030405060708090A0B0C0D0E0F3282E03D60DBA663557976A1C7C59A9F";
  EXPECT_EQ(DecodePassword(stored), "S3cret! päss");
  for (std::string broken : {stored.substr(1), stored.substr(0, 40), stored + "00",
                             "00" + stored.substr(2), stored.substr(0, 70) + "-F"})
    EXPECT_EQ(DecodePassword(broken), "") << broken;
}

}  // namespace
