// The viewer's files as programs of the desktop see them, through the real kernel.
#include "dragdrop/fuse_mount.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>

#include "base/process.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "dragdrop/nautilus.h"

namespace {

namespace fs = std::filesystem;

class FuseMountTest : public testing::Test {
 protected:
  FuseMountTest() {
    // Mounts of its own, so that nobody else's are cleaned up.
    if (access("/dev/fuse", W_OK) != 0 || unshare(CLONE_NEWNS) != 0) return;
    mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
    chmod(directory_.path().c_str(), 0755);
    runtime_ = directory_.path() + "/run";
    place_ = runtime_ + "/quillmerefuse";
    mkdir(runtime_.c_str(), 0700);
    EXPECT_EQ(chown(runtime_.c_str(), user_.uid, user_.gid), 0);
    files_ = std::make_shared<UploadFiles>([this](const UploadFiles::Info& file) {
      std::lock_guard lock(mutex_);
      wanted_.push_back(file.client_path);
    });
  }
  void SetUp() override {
    if (!files_) GTEST_SKIP() << "needs root and /dev/fuse";
  }
  void Add(const std::string& name, uint64_t size, bool is_folder = false) {
    EXPECT_TRUE(files_->Add(
        {.name = name, .client_path = "C:\\" + name, .size = size, .is_folder = is_folder}));
  }
  void Mount() {
    mount_ = FuseMount::Create(place_, user_, files_);
    ASSERT_TRUE(mount_);
  }
  std::vector<std::string> Wanted() {
    std::lock_guard lock(mutex_);
    return wanted_;
  }
  /// Does with the file system what an upload does.
  UniqueFd BeginUpload(const std::string& id, uint64_t size, const std::string& name) {
    files_->BindUpload(id, size, name);
    const UserRights rights(user_);
    const std::string folder = fs::path(place_ + "/" + name).parent_path();
    return UniqueFd(
        open((folder + "/" + id).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0666));
  }
  /// The exit status of a program that a user of this computer runs.
  static int RunAs(uid_t uid, std::vector<std::string> command) {
    const std::string id = std::to_string(uid);
    command.insert(command.begin(), {"--reuid", id, "--regid", id, "--clear-groups"});
    return SystemFull("setpriv", command);
  }
  std::future<int> Copy(const std::string& name) {
    return std::async(std::launch::async, [this, name] {
      return RunAs(user_.uid, {"cp", place_ + "/" + name, runtime_ + "/copy"});
    });
  }
  std::string Copied() const {
    std::ostringstream bytes;
    bytes << std::ifstream(runtime_ + "/copy", std::ios::binary).rdbuf();
    return bytes.str();
  }

  TestDir directory_;
  const UserAccount user_ = {.name = "test", .uid = 4242, .gid = 4242, .groups = {4242}};
  std::string runtime_, place_;
  std::shared_ptr<UploadFiles> files_;
  std::unique_ptr<FuseMount> mount_;
  std::mutex mutex_;  // guards wanted_
  std::vector<std::string> wanted_;
};

TEST_F(FuseMountTest, ContentComesWhenItIsRead) {
  std::string content;
  while (content.size() < 1'000'000) content += std::to_string(content.size()) + ' ';
  Add("docs", 0, true);
  Add("docs/C# x?.txt", content.size());
  Add("docs/empty", 0);
  Mount();
  EXPECT_EQ(fs::file_size(place_ + "/docs/C# x?.txt"), content.size());
  EXPECT_TRUE(Wanted().empty());

  auto copy = Copy("docs/C# x?.txt");
  ASSERT_TRUE(Eventually([&] { return !Wanted().empty(); }));
  const UniqueFd upload = BeginUpload("17", content.size(), "docs/C# x?.txt");
  ASSERT_TRUE(upload);
  const size_t half = content.size() / 2;
  const auto put = [&](size_t offset, size_t size) {
    return pwrite(upload.get(), content.data() + offset, size, static_cast<off_t>(offset)) ==
           static_cast<ssize_t>(size);
  };
  // A repeated block is not the missing one.
  EXPECT_TRUE(put(half, content.size() - half) && put(half, content.size() - half));
  EXPECT_EQ(copy.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
  EXPECT_TRUE(put(0, half));
  EXPECT_EQ(copy.get(), 0);
  EXPECT_TRUE(Copied() == content);
  EXPECT_EQ(Wanted(), (std::vector<std::string>{"C:\\docs/C# x?.txt"}));
  EXPECT_EQ(Copy("docs/empty").get(), 0);
  EXPECT_EQ(RunAs(user_.uid, {"ls", place_ + "/docs/17"}), 2) << "the upload's own name shows";
}

TEST_F(FuseMountTest, ACutUploadIsAnError) {
  Add("a", 100000);
  Add("b", 5);
  Mount();
  auto copy = Copy("a");
  ASSERT_TRUE(Eventually([&] { return Wanted().size() == 1; }));
  UniqueFd upload = BeginUpload("1", 100000, "a");
  EXPECT_EQ(write(upload.get(), "xxxxx", 5), 5);
  upload.reset();
  EXPECT_NE(copy.get(), 0);
  copy = Copy("a");  // asks for it anew
  ASSERT_TRUE(Eventually([&] { return Wanted().size() == 2; }));
  upload = BeginUpload("2", 100000, "a");
  // Whoever loses patience can leave.
  EXPECT_EQ(RunAs(user_.uid, {"timeout", "0.2", "cat", place_ + "/b"}), 124);
  mount_.reset();
  EXPECT_NE(copy.get(), 0);
  EXPECT_FALSE(fs::exists(place_));
}

TEST_F(FuseMountTest, IsNoDoorIntoTheService) {
  const std::string secret = directory_.path() + "/secret";
  std::ofstream(secret) << "of root";
  chmod(secret.c_str(), 0600);
  std::string deep = "a";  // takes a hundred times its size, were it taken
  while (deep.size() < 10000) deep += "/a";
  for (const std::string& name :
       {std::string("../x"), std::string("/etc/x"), std::string("a//b"), std::string("."),
        std::string("a/.."), std::string(), std::string(300, 'x'), deep})
    EXPECT_FALSE(files_->Add({.name = name, .size = 1})) << name;
  Add("a", 5);

  // A link in the folder's place leads nowhere.
  const std::string victim = directory_.path() + "/victim";
  mkdir(victim.c_str(), 0755);
  fs::create_directory_symlink(victim, place_);
  EXPECT_FALSE(FuseMount::Create(place_, user_, files_));
  EXPECT_TRUE(fs::is_empty(victim));
  fs::remove(place_);

  Mount();
  chmod(runtime_.c_str(), 0755);
  files_->BindUpload("7", 5, "a");
  const std::string a = place_ + "/a";
  const std::vector<std::string> attacks[] = {
      {"sh", "-c", "echo x > " + a},
      {"sh", "-c", "echo x > " + place_ + "/7"},
      {"ln", "-s", secret, place_ + "/link"},
      {"ln", secret, place_ + "/link"},
      {"mkfifo", place_ + "/fifo"},
      {"chown", "4242", a},
      {"chmod", "777", a},
      {"rm", "-f", a},
      {"mv", a, place_ + "/b"},
  };
  for (const auto& attack : attacks) EXPECT_NE(RunAs(user_.uid, attack), 0) << attack.back();
  EXPECT_NE(RunAs(4243, {"ls", place_}), 0) << "another user looks in";
  struct stat status = {};
  EXPECT_EQ(stat(secret.c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, 0u);
  EXPECT_TRUE(Wanted().empty());
}

TEST_F(FuseMountTest, CoversWhatAProgramHasSavedInItsPlace) {
  fs::create_directory(place_);
  EXPECT_EQ(chown(place_.c_str(), user_.uid, user_.gid), 0);
  std::ofstream(place_ + "/saved") << "later";
  Add("a", 0);
  Mount();
  EXPECT_TRUE(fs::exists(place_ + "/a"));
  mount_.reset();
  EXPECT_TRUE(fs::exists(place_ + "/saved"));
}

TEST_F(FuseMountTest, CleansUpAfterAKilledRun) {
  Add("a", 5);
  const pid_t service = fork();
  if (service == 0) {
    const auto mount = FuseMount::Create(place_, user_, files_);
    _exit(mount ? 0 : 1);
  }
  int status = 1;
  waitpid(service, &status, 0);
  ASSERT_EQ(status, 0);
  EXPECT_EQ(access((place_ + "/a").c_str(), F_OK), -1);
  EXPECT_EQ(errno, ENOTCONN);

  // Another user gives one of his own the same name, and its place the rest of the words.
  const std::string foreign = directory_.path() + "/user_id=0,";
  mkdir(foreign.c_str(), 0755);
  const UniqueFd driver(open("/dev/fuse", O_RDWR | O_CLOEXEC));
  const std::string options =
      "rootmode=40000,user_id=4243,group_id=0,fd=" + std::to_string(driver.get());
  ASSERT_EQ(mount("quillmerefuse", foreign.c_str(), "fuse", 0, options.c_str()), 0);
  FuseMount::CleanUp();
  EXPECT_FALSE(fs::exists(place_));
  EXPECT_EQ(umount2(foreign.c_str(), MNT_DETACH), 0);
}

TEST(Nautilus, DragsFromItsThirdVersionOn) {
  for (const char* line : {"Version: 1:3.38.2-1", "Version : 40.2", "Version: 3.26"})
    EXPECT_TRUE(CanNautilusDrag(line)) << line;
  for (const char* line : {"Version: 3.25.9", "Version: 1:3.18.4", "Version: unknown", ""})
    EXPECT_FALSE(CanNautilusDrag(line)) << line;
}

}  // namespace
