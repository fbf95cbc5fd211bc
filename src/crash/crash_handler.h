#pragma once

#include <string>

/// From now on a crash of this process leaves a minidump in `dump_dir`, which is created
/// when missing, and its path on standard error; then the process dies of the signal as it
/// would have anyway. Call it once, before other threads start.
///
/// A dump holds memory of the process, secrets included: only its owner may read it.
/// Returns false, and does nothing, when the directory can't be made.
bool InstallCrashHandler(const std::string& dump_dir);
