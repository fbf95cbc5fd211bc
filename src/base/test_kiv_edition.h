#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "base/paths.h"
#include "base/process.h"

/// For tests of the on-demand edition, which a program is by its name. They begin with
/// `if (!InKivEdition()) return;`: the test then runs in a second process that is.
inline bool InKivEdition() {
  if (IsKivEdition()) return true;
  const auto* test = testing::UnitTest::GetInstance()->current_test_info();
  const std::string program = GetExePath() + "_KIV" + std::to_string(getpid());
  std::filesystem::create_hard_link(GetExePath(), program);
  std::vector<std::string> output;
  const std::string filter = std::string(test->test_suite_name()) + "." + test->name();
  const int status = SystemFull(program, {"--gtest_filter=" + filter}, "", &output);
  std::filesystem::remove(program);
  if (status != 0)
    for (const auto& line : output) puts(line.c_str());
  EXPECT_EQ(status, 0);
  return false;
}
