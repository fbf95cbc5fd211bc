#include "base/user_rights.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/process.h"
#include "base/test_dir.h"
#include "base/unique_fd.h"

namespace {

bool CanRead(const std::string& path) { return bool(UniqueFd(open(path.c_str(), O_RDONLY))); }

TEST(UserRights, HoldForOneThreadAndEndWithTheObject) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  TestDir dir;
  std::filesystem::permissions(dir.path(), std::filesystem::perms::all);
  const std::string roots = dir.path() + "/root's", groups = dir.path() + "/root group's";
  for (const auto& path : {roots, groups}) std::ofstream(path) << "secret";
  chmod(roots.c_str(), 0600);
  chmod(groups.c_str(), 0640);

  const auto nobody = UserAccount::Find("nobody");
  ASSERT_TRUE(nobody);
  const std::string made = dir.path() + "/made";
  {
    UserRights rights(*nobody);
    ASSERT_TRUE(rights);
    EXPECT_FALSE(CanRead(roots));
    EXPECT_FALSE(CanRead(groups));
    std::ofstream{made};

    UserRights nested(*UserAccount::Find(0));
    EXPECT_TRUE(CanRead(roots));
  }
  EXPECT_TRUE(CanRead(roots));
  EXPECT_TRUE(CanRead(groups));
  struct stat status{};
  ASSERT_EQ(stat(made.c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, nobody->uid);
  EXPECT_EQ(status.st_gid, nobody->gid);
}

TEST(UserRights, LeadToNothingThatThisProcessHasOpen) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  TestDir dir;  // closed to others
  const std::string path = dir.path() + "/readable";
  std::ofstream(path) << "secret";
  const UniqueFd file(open(path.c_str(), O_RDONLY)), secret = MemoryFile("secret");
  const std::string links = "/proc/self/fd/";
  const std::string others = "/proc/" + std::to_string(getppid()) + "/cwd";

  const UserRights rights(*UserAccount::Find("nobody"));
  ASSERT_TRUE(rights);
  EXPECT_TRUE(CanRead(links + std::to_string(file.get())));  // whatever his rights are
  EXPECT_FALSE(OpenNamed(links + std::to_string(file.get()), O_RDONLY));
  EXPECT_FALSE(CanRead(links + std::to_string(secret.get())));
  EXPECT_FALSE(CanRead(others));
  EXPECT_TRUE(OpenNamed("/etc/passwd", O_RDONLY));
}

TEST(UserRights, KnowsTheAccountsOfThisComputer) {
  EXPECT_EQ(UserAccount::Find("root")->uid, 0u);
  EXPECT_EQ(UserAccount::Find(0)->home, "/root");
  EXPECT_FALSE(UserAccount::Find("no such user"));
}

}  // namespace
