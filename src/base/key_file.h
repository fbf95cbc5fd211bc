#pragma once

#include <glib.h>

#include <chrono>
#include <memory>
#include <string>

#include "base/unique_fd.h"

/// One locked look at a configuration file that several programs share.
///
/// The file lock is held from Open until destruction, so that a change between reading
/// and saving is impossible. Every program locks and rewrites the same file: replacing
/// it by another one would leave them locking different files.
class KeyFile {
 public:
  enum class Access { Read, Write };
  enum class Result { Ok, Missing, Failed };

  /// Reads the file; Write creates it when missing. Gives up on the lock, which every
  /// reader of the file can hold, at the deadline. Failures are logged.
  Result Open(const std::string& path, Access access,
              std::chrono::steady_clock::time_point deadline);
  /// Writes everything back. The old contents stay when the disk is full.
  bool Save();

  GKeyFile* get() const { return keys_.get(); }
  /// The file had no group "DEFAULT"; the keys have it now.
  bool inserted_default() const { return inserted_default_; }

 private:
  bool Lock(Access access, std::chrono::steady_clock::time_point deadline);
  bool ReadAll();
  bool Parse();
  bool WriteAt(std::string_view text, size_t offset);

  std::string path_;
  UniqueFd file_;
  std::string text_;
  std::unique_ptr<GKeyFile, decltype(&g_key_file_free)> keys_{g_key_file_new(), g_key_file_free};
  bool inserted_default_ = false;
};
