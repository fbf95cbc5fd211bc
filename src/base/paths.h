#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>

/// The running executable, and its directory without a trailing "/" (the program
/// directory).
std::string GetExePath();
std::string GetExeDir();

/// True in the on-demand edition: the executable's file name contains "KIV".
bool IsKivEdition();

/// The runtime directory of this edition, found and created on first use.
std::string GetRuntimePath();

/// Creates "{stem}.XXXXXX" in the runtime directory, or in `subdir` below it. With an
/// empty stem the file is named after the sub-directory and stands beside it. Returns
/// the path, empty on failure; `fd` receives the open descriptor, the caller's to
/// close, or -1.
std::string CreateRuntimeTmpFile(const std::string& stem, const std::string& subdir,
                                 int* fd = nullptr);

constexpr uint64_t kLargestCopy = 1 << 30;
/// Writes the content of a file at a place where others can write: only a plain one of at most
/// `limit` bytes, no link to one, and of `owner` if given. A part may be written on failure.
bool AppendPlainFile(const std::string& from, int to, std::optional<uid_t> owner = {},
                     uint64_t limit = kLargestCopy);
/// The same into a new file, which only its owner may read.
bool CopyPlainFile(const std::string& from, const std::string& to, std::optional<uid_t> owner = {},
                   uint64_t limit = kLargestCopy);

/// A directory of the user as ~/.config/user-dirs.dirs names it ("DESKTOP"). Empty when it names
/// none.
std::string GetXdgUserDir(const std::string& home, const std::string& name);
