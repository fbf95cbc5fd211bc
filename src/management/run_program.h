#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// The words of an argument text, split as a shell would: blanks part them, quotes and backslashes
/// hold them together. No other character means anything. Nothing when a quote is not closed.
std::optional<std::vector<std::string>> SplitWords(const std::string& text);

/// Seconds. No order may ask for more, which would overflow the clock.
inline constexpr uint64_t kLongestLimit = 100'000'000;

/// Sleeps, or returns at once on a thread that is to end.
void Pause(std::chrono::nanoseconds time);

enum class ProgramEnd { SUCCEEDED, FAILED, TIMED_OUT };

/// Where standard output and error of a program go.
struct ProgramOutput {
  int file = -1;                // none: nowhere
  uint64_t limit = UINT64_MAX;  // bytes; the rest is dropped
};

/// Runs a program and waits for its end. `user` empty: as the service's own. `words`: the program
/// and its arguments, which every local user can read. `file`: its descriptor 3, if any.
///
/// At the deadline, or when the calling thread is interrupted, it is ended with all that it
/// started and that did not leave its process group.
ProgramEnd RunProgram(const std::string& user, std::vector<std::string> words,
                      ProgramOutput output = {}, int file = -1,
                      std::optional<std::chrono::steady_clock::time_point> deadline = {});
