#pragma once

#include <chrono>
#include <string>

#include "base/json.h"

/// What became of an order to run a program.
struct ScriptResult {
  int result = 0;
  bool log_uploaded = false;
};

/// Downloads a program, checks it and runs it once, as a local user or as root, and uploads what
/// it wrote. Removes all of its files. Blocks for as long as that takes.
///
/// The program lies in a folder of its own in /tmp, named after the order. The folder is root's
/// until the program in it was checked; only then, when it is to run as a user, it becomes his.
/// The log never is: it stays in a second folder, and the program has no more of it than a pipe.
///
/// `second`: the length of one second in every wait and limit. Tests make it shorter.
ScriptResult RunScriptOrder(const Json& order, std::chrono::nanoseconds second);

/// What an order leaves behind when the service is killed.
void RemoveScriptFolders(const std::string& action_id, const std::string& action_log_id);
