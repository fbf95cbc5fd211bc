#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

/// Copies a file that lies where other users may write, and who may put a link or a pipe in its
/// place at any moment, to the end of `target`. False unless it is a regular file, of `owner` if
/// given, and all of it was copied.
bool CopyForeignFile(const std::string& path, int target, std::optional<uid_t> owner = {});
