#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>

#include "base/json.h"

/// What became of one file.
enum FileOutcome : int {
  FILE_PLACED = 2,
  FILE_THERE = 1,  // the destination held it already
  FILE_NOT_TRIED = 0,
  FILE_EXISTS = -1,  // another one, which may not be replaced
  FILE_NO_FOLDER = -2,
  FILE_NOT_DOWNLOADED = -3,
  FILE_CUT_OFF = -4,
  FILE_WRONG_CHECKSUM = -5,
  FILE_CHMOD_FAILED = -6,
  FILE_CHGRP_FAILED = -7,
  FILE_CHOWN_FAILED = -8,
  FILE_MKDIR_FAILED = -9,
  FILE_NOT_WRITTEN = -10,
  FILE_NO_SPACE = -11,
};

/// What became of an order to place files.
struct FilesResult {
  int result = 0;
  std::string user;                     // as whom; empty: root
  std::map<std::string, int> outcomes;  // by the destination's path
};

/// Downloads the files of an order, checks them and moves them to their destinations, as a local
/// user or as root. Blocks for as long as that takes. `progress` has the state before and after
/// each file.
///
/// Each file is written beside its destination, into one that did not exist. Folder and file stay
/// open, and all that happens to them goes through their descriptors, whoever else can write
/// there.
FilesResult RunFileOrder(const Json& order, std::chrono::nanoseconds second,
                         const std::function<void(const FilesResult&)>& progress);

/// Removes the part of a file that an order leaves when the service is killed. `user`: as above.
void RemovePartialFile(const std::string& destination, const std::string& action_id,
                       const std::string& action_log_id, const std::string& user);
