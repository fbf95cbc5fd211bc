#include "base/process.h"

#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/base_thread.h"
#include "base/paths.h"
#include "base/test_dir.h"
#include "base/text.h"

using namespace std::chrono_literals;
using Lines = std::vector<std::string>;

namespace {

TEST(Process, GivesStatusAndLines) {
  struct {
    const char* command;
    const char* input;
    int status;
    Lines lines;
  } cases[] = {
      {"", "", 1, {}},
      {"exit 7", "", 7, {}},
      {"kill -9 $$", "", 1, {}},
      {"printf 'one\\n\\nthree'; exit 2", "", 2, {"one", "", "three"}},
      {"cat", "from\ninput\n", 0, {"from", "input"}},
      {"cat", "", 0, {}},
      {"head -c 4095 /dev/zero | tr '\\0' x; echo; head -c 4097 /dev/zero | tr '\\0' y",
       "",
       0,
       {std::string(4095, 'x'), std::string(4095, 'y'), "yy"}},
      // Default SIGPIPE ends the writer; a service that ignores it must not pass that on.
      {"(yes; echo ignored >&2) 2>&1 | head -n 1", "", 0, {"y"}},
  };
  signal(SIGPIPE, SIG_IGN);
  for (const auto& each : cases) {
    Lines lines{"old"};
    EXPECT_EQ(System(each.command, &lines, each.input), each.status) << each.command;
    EXPECT_EQ(lines, each.lines) << each.command;
  }
  EXPECT_EQ(SystemFull("/no/such/program", {}), 1);
}

TEST(Process, ProgramsKeepTheUsualLimitOfFiles) {
  rlimit before{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  const rlimit usual = {.rlim_cur = 200, .rlim_max = before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  RaiseFileLimit();
  Lines lines;
  System("sleep 0.2; ulimit -Sn", &lines);  // it is set just after the start
  EXPECT_EQ(lines, Lines{"200"});
  rlimit own{};
  getrlimit(RLIMIT_NOFILE, &own);
  EXPECT_EQ(own.rlim_cur, own.rlim_max);
  setrlimit(RLIMIT_NOFILE, &before);
}

TEST(Process, PassesNeitherDescriptorsNorShellCharactersOn) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);  // not close-on-exec
  Lines lines;
  System("ls /proc/$$/fd", &lines);
  EXPECT_EQ(lines, (Lines{"0", "1", "2"}));

  std::string word = "a'b $(id) \"\\ ; *\n";
  SystemFull("printf", {"%s", word}, "", &lines);
  EXPECT_EQ(lines, (Lines{word.substr(0, word.size() - 1)}));
  System("printf %s " + ShellQuote(word), &lines);
  EXPECT_EQ(lines, (Lines{word.substr(0, word.size() - 1)}));
}

TEST(Process, InterruptedCallerEndsItsProgram) {
  auto begin = std::chrono::steady_clock::now();
  for (bool reads : {false, true}) {
    InterruptFlag interrupt;
    std::thread caller([&] {
      interrupt.Adopt();
      Lines lines;
      EXPECT_EQ(SystemFull("sleep", {"60"}, "", reads ? &lines : nullptr), 1);
    });
    interrupt.Set();
    caller.join();
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 30s);
}

/// A computer account of this process alone: the account files lie under others in a mount
/// namespace of its own.
bool MakePrivateAccount(const std::string& directory, const std::string& user,
                        const std::string& password) {
  if (geteuid() != 0 || unshare(CLONE_NEWNS) != 0) return false;
  if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) return false;
  Lines hash;
  if (SystemFull("openssl", {"passwd", "-6", "-stdin"}, password + "\n", &hash) != 0) return false;
  for (std::string name : {"passwd", "shadow"}) {
    std::string path = directory + "/" + name;
    std::filesystem::copy_file("/etc/" + name, path);
    std::ofstream(path, std::ios::app)
        << user
        << (name == "passwd" ? ":x:54321:54321::/:/bin/sh" : ":" + hash[0] + ":19000:0:99999:7:::")
        << "\n";
    if (mount(path.c_str(), ("/etc/" + name).c_str(), nullptr, MS_BIND, nullptr) != 0) return false;
  }
  return true;
}

TEST(Process, PamAuthChecksThePassword) {
  TestDir directory;
  // First, since in a chroot this program's path reads otherwise from another namespace.
  const std::string tool = GetExeDir() + "/pamtester";
  if (!MakePrivateAccount(directory.path(), "qm-tester", "right word"))
    GTEST_SKIP() << "needs a mount namespace";
  std::error_code exists;
  std::filesystem::create_symlink("/usr/bin/pamtester", tool, exists);

  EXPECT_EQ(pam_auth("qm-tester", "right word"), 0);
  for (const char* wrong : {"wrong word", "right word\nmore", ""})
    EXPECT_NE(pam_auth("qm-tester", wrong), 0) << wrong;
  for (const char* user : {"", "nobody-here", "--help", "-v"})
    EXPECT_NE(pam_auth(user, "right word"), 0) << user;
}

}  // namespace
