/*
 * Crashes a forked child once for each listed signal, then checks from the parent what the handler
 * left behind. The crash has to happen in a child, so that the test process lives on to read the
 * exit status and the dump directory. An external stack walker turns the dump into text, in which
 * the signal's name and the crashed thread must appear. A separate test asks for a directory that
 * can't be made and expects a refusal.
 */
#include "crash/crash_handler.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

namespace {

namespace fs = std::filesystem;

std::string OutputOf(const std::string& command) {
  std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
  std::string output;
  std::array<char, 4096> part;
  while (size_t n = fread(part.data(), 1, part.size(), pipe.get())) output.append(part.data(), n);
  return output;
}

// A sanitizer would report the write in its own way, so both are switched off here. The pointer
// itself is volatile, which keeps the compiler from seeing the null and dropping the store.
__attribute__((no_sanitize("address", "undefined"))) void WriteToNull() {
  int* volatile nowhere = nullptr;
  *nowhere = 1;
}

struct Crash {
  int signal;
  const char* reason;
  void (*run)();
};

class CrashHandler : public testing::TestWithParam<Crash> {};

TEST_P(CrashHandler, LeavesADumpThatCanBeRead) {
  std::string dir = (fs::temp_directory_path() / "crash-XXXXXX").string();
  ASSERT_TRUE(mkdtemp(dir.data()));
  const std::string dumps = dir + "/dump/user";  // both levels are new

  const pid_t child = fork();
  if (child == 0) {
    // Reaching _exit means that the handler refused or the crash returned; the parent then sees a
    // normal exit and fails on WIFSIGNALED.
    if (InstallCrashHandler(dumps)) GetParam().run();
    _exit(1);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(WTERMSIG(status), GetParam().signal);

  ASSERT_TRUE(fs::exists(dumps));
  int count = 0;
  for (const fs::directory_entry& dump : fs::directory_iterator(dumps)) {
    ++count;
    struct stat info;
    ASSERT_EQ(stat(dump.path().c_str(), &info), 0);
    // 077 selects the bits of group and others: 0600 leaves 0, while 0644 would leave 044.
    EXPECT_EQ(info.st_mode & 077, 0u) << "others may read it";
    const std::string text = OutputOf("'" STACKWALK "' " + dump.path().string() + " 2>/dev/null");
    EXPECT_NE(text.find(GetParam().reason), std::string::npos) << text;
    EXPECT_NE(text.find("(crashed)"), std::string::npos) << text;
    EXPECT_NE(text.find("crash_test"), std::string::npos) << text;
  }
  EXPECT_EQ(count, 1);
  fs::remove_all(dir);
}

INSTANTIATE_TEST_SUITE_P(Signals, CrashHandler,
                         testing::Values(Crash{SIGSEGV, "SIGSEGV", WriteToNull},
                                         Crash{SIGABRT, "SIGABRT", std::abort}));

TEST(CrashHandlerSetUp, RefusesADirectoryThatCannotBe) {
  EXPECT_FALSE(InstallCrashHandler("/dev/null/dump"));
}

}  // namespace
