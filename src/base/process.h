#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "base/unique_fd.h"

/// Runs a command line through the shell, with default signal handling and no inherited
/// descriptors. `output` receives the lines of standard output (in pieces of at most
/// 4095 bytes). Returns the exit status; 1 when it is empty, did not start or was
/// killed. Values of others go into `command` through ShellQuote only; where no shell
/// is needed use SystemFull.
int System(const std::string& command, std::vector<std::string>* output = nullptr,
           const std::string& input = "");

/// The same without a shell: a program (looked up on PATH), its arguments and the text
/// for its standard input.
int SystemFull(const std::string& program, const std::vector<std::string>& arguments,
               const std::string& input = "", std::vector<std::string>* output = nullptr);

/// Starts a program (looked up on PATH) and leaves the waiting for it to the caller. It gets
/// the descriptors as its 0 (standard input), 1, 2 and so on, shares those of the first three
/// that are not given, and has default signal handling. `environment` null: this process's.
/// `own_group`: it leads a process group of its own, which can be ended as a whole. -1, with
/// errno, on failure.
pid_t Spawn(const std::string& program, const std::vector<std::string>& arguments,
            const std::vector<int>& descriptors,
            const std::vector<std::string>* environment = nullptr, bool own_group = false);

/// Lets this process open as many files as the system allows. Programs that it starts get the limit
/// it had before, just after their start: with a high one some fail, and others take long to close
/// what they don't have.
void RaiseFileLimit();

/// A file with the text, at its beginning, for a program to read. It has no name, so only this
/// user's processes can reach it. Empty, with errno, on failure.
UniqueFd MemoryFile(const std::string& text);

/// Checks a computer account. 0 when the password is right and the account may log in.
int pam_auth(const std::string& user, const std::string& password);

/// The process environment, behind one lock that starting programs takes too: getenv
/// may crash beside another thread's setenv.
void SetProcessEnv(const char* name, const std::string& value);
void UnsetProcessEnv(const char* name);
std::optional<std::string> GetProcessEnv(const char* name);

/// Keeps the environment unchanged while a library that reads it runs (an X connect,
/// say).
class EnvironmentLock {
 public:
  EnvironmentLock();
  ~EnvironmentLock();
  EnvironmentLock(const EnvironmentLock&) = delete;
  EnvironmentLock& operator=(const EnvironmentLock&) = delete;
};
