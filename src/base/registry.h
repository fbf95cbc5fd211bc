#pragma once

#include <boost/signals2/signal.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// New texts of keys; without one, the key goes.
using SettingChanges = std::map<std::string, std::optional<std::string>>;

/// The configuration store "config/global.conf", shared with the other programs of an
/// installation.
///
/// Nothing is cached: every access reads the whole file under flock, every write
/// rewrites it in place. A missing key, group or file gives the caller's default; any
/// other failure is logged and gives the default too. Writes return whether they
/// reached the file. Never destroyed.
class Registry {
 public:
  static Registry& Instance();

  /// Uses another file from now on, creating it and its directory when missing. Comes
  /// before StartWatch.
  bool SetPath(const std::string& path);
  std::string Path() const;
  bool MakeConfigDir();

  bool HasKey(const char* key, const char* group = "DEFAULT");
  bool HasGroup(const char* group);
  int ReadInt(const char* key, int fallback = 0, const char* group = "DEFAULT");
  bool ReadBool(const char* key, bool fallback = false, const char* group = "DEFAULT");
  uint64_t ReadUint64(const char* key, uint64_t fallback = 0, const char* group = "DEFAULT");
  std::string ReadString(const char* key, const std::string& fallback = "",
                         const char* group = "DEFAULT");

  /// The text of a key, or `value` when there is none, which is stored if the file can be
  /// written. Empty when it cannot be read just now: the key is then unknown, not missing.
  std::string ReadOrStoreString(const char* key, const std::string& value,
                                const char* group = "DEFAULT");

  bool WriteInt(const char* key, int value, const char* group = "DEFAULT");
  bool WriteBool(const char* key, bool value, const char* group = "DEFAULT");
  bool WriteUint64(const char* key, uint64_t value, const char* group = "DEFAULT");
  bool WriteString(const char* key, const std::string& value, const char* group = "DEFAULT");

  /// Makes all of the changes or, when the file cannot be written, none.
  bool Change(const SettingChanges& changes, const char* group = "DEFAULT");

  /// True when a key was removed and the file saved. Group "*": removes the key from
  /// every group.
  bool RemoveKey(const char* key, const char* group = "DEFAULT");
  bool RemoveKeys(const std::vector<std::string>& keys, const char* group = "DEFAULT");
  bool RemoveGroup(const char* group);
  /// Empties "DEFAULT", apart from the few keys that say which back end this is.
  bool Clear();

  /// Decoded passwords; empty when missing or not decodable.
  std::string ReadGroupPwd(const char* group);
  std::string ReadRmmSessionPwd();
  std::string ReadCloudUserPwd();
  std::string ReadCloudProxyAuthPassword();

  /// Starts the thread "DetRegModified", which applies "LogLevel" and fires Changed
  /// after each modification of the file.
  void StartWatch();
  /// Slots run on the watcher thread and must not write when nothing changed.
  boost::signals2::signal<void()>& Changed();

 private:
  Registry();
  ~Registry() = delete;
  struct Impl;
  Impl* const impl_;
};

/// The form in which passwords stand in the configuration file. Empty on failure.
std::string EncodePassword(const std::string& password);
/// Empty for text that is not of this form.
std::string DecodePassword(const std::string& stored);
