#include "base/registry.h"

#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <string_view>
#include <thread>

#include "base/base_thread.h"
#include "base/key_file.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/unique_fd.h"

using Access = KeyFile::Access;
using Result = KeyFile::Result;

namespace {

constexpr char kTag[] = "Registry";
constexpr std::chrono::seconds kLockLimit{5};
// Long enough for the writer to finish, so that one change counts once.
constexpr std::chrono::milliseconds kSettleTime{10};
constexpr std::string_view kKeptByClear[] = {"CloudServerID", "CloudRegion", "CloudVersion",
                                             "SysOSName"};

using GText = std::unique_ptr<char, decltype(&g_free)>;
using GTexts = std::unique_ptr<char*, decltype(&g_strfreev)>;

/// Whether a read found its key. Everything but a missing key is worth a line.
bool Found(GError* raw_error, const char* operation, const char* group, const char* key) {
  if (!raw_error) return true;
  std::unique_ptr<GError, decltype(&g_error_free)> error(raw_error, g_error_free);
  if (!g_error_matches(raw_error, G_KEY_FILE_ERROR, G_KEY_FILE_ERROR_KEY_NOT_FOUND) &&
      !g_error_matches(raw_error, G_KEY_FILE_ERROR, G_KEY_FILE_ERROR_GROUP_NOT_FOUND))
    LogError(LOG_OBJ, "[{}] {}([{}]\"{}\") failed: {}", kTag, operation, group, key,
             error->message);
  return false;
}

std::string TextOf(GKeyFile* keys, const char* key, const std::string& fallback,
                   const char* group) {
  GText value(g_key_file_get_string(keys, group, key, nullptr), g_free);
  if (value) return value.get();
  // A backslash written by hand need not begin an escape: then the text stands as it
  // is.
  GError* error = nullptr;
  value.reset(g_key_file_get_value(keys, group, key, &error));
  return Found(error, "g_key_file_get_value", group, key) ? value.get() : fallback;
}

}  // namespace

struct Registry::Impl {
  std::mutex mutex;  // guards path, and lets one thread at a time at the file
  std::string path = GetExeDir() + "/config/global.conf";
  boost::signals2::signal<void()> changed;
  std::once_flag watching;

  bool MakeDir() {
    std::string directory = path.substr(0, path.rfind('/'));
    struct stat status;
    if (stat(directory.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) return true;
    // The group, which the desktop programs run in, is handed on to new files.
    return mkdir(directory.c_str(), 02775) == 0 && chmod(directory.c_str(), 02775) == 0;
  }

  /// Runs `read(GKeyFile*)` on the file as it is now, or gives the fallback.
  template <typename Value, typename Reader>
  Value Read(const Value& fallback, Reader read) {
    auto deadline = std::chrono::steady_clock::now() + kLockLimit;
    std::lock_guard lock(mutex);
    KeyFile file;
    return file.Open(path, Access::Read, deadline) == Result::Ok ? read(file.get()) : fallback;
  }

  /// Runs `change(GKeyFile*)`, which returns whether it changed anything. True when it
  /// did and the file was saved.
  template <typename Change>
  bool Write(Change change) {
    auto deadline = std::chrono::steady_clock::now() + kLockLimit;
    std::lock_guard lock(mutex);
    MakeDir();
    KeyFile file;
    if (file.Open(path, Access::Write, deadline) != Result::Ok) return false;
    if (file.inserted_default()) LogInfo(LOG_OBJ, "[{}] Insert [{}] to {}", kTag, "DEFAULT", path);
    bool changed_keys = change(file.get());
    if (!changed_keys && !file.inserted_default()) return false;
    return file.Save() && changed_keys;
  }

  void Watch();
};

Registry& Registry::Instance() {
  static Registry* registry = new Registry;
  return *registry;
}

Registry::Registry() : impl_(new Impl) {}

bool Registry::SetPath(const std::string& path) {
  {
    std::lock_guard lock(impl_->mutex);
    impl_->path = path;
  }
  impl_->Write([](GKeyFile*) { return false; });  // gives a new file its first group
  return impl_->Read(false, [](GKeyFile*) { return true; });
}

std::string Registry::Path() const {
  std::lock_guard lock(impl_->mutex);
  return impl_->path;
}

bool Registry::MakeConfigDir() {
  std::lock_guard lock(impl_->mutex);
  return impl_->MakeDir();
}

bool Registry::HasKey(const char* key, const char* group) {
  return impl_->Read(false, [&](GKeyFile* keys) {
    return g_key_file_has_key(keys, group, key, nullptr) != FALSE;
  });
}

bool Registry::HasGroup(const char* group) {
  return impl_->Read(false,
                     [&](GKeyFile* keys) { return g_key_file_has_group(keys, group) != FALSE; });
}

int Registry::ReadInt(const char* key, int fallback, const char* group) {
  return impl_->Read(fallback, [&](GKeyFile* keys) {
    GError* error = nullptr;
    int value = g_key_file_get_integer(keys, group, key, &error);
    return Found(error, "g_key_file_get_integer", group, key) ? value : fallback;
  });
}

bool Registry::ReadBool(const char* key, bool fallback, const char* group) {
  return ReadInt(key, fallback ? 1 : 0, group) > 0;
}

uint64_t Registry::ReadUint64(const char* key, uint64_t fallback, const char* group) {
  return impl_->Read(fallback, [&](GKeyFile* keys) {
    GError* error = nullptr;
    uint64_t value = g_key_file_get_uint64(keys, group, key, &error);
    return Found(error, "g_key_file_get_uint64", group, key) ? value : fallback;
  });
}

std::string Registry::ReadString(const char* key, const std::string& fallback, const char* group) {
  return impl_->Read(fallback, [&](GKeyFile* keys) { return TextOf(keys, key, fallback, group); });
}

std::string Registry::ReadOrStoreString(const char* key, const std::string& value,
                                        const char* group) {
  std::string result;
  const auto choose = [&](GKeyFile* keys) {
    result = TextOf(keys, key, "", group);
    if (!result.empty()) return false;
    result = value;
    g_key_file_set_string(keys, group, key, value.c_str());
    return true;
  };
  impl_->Write(choose);
  if (!result.empty()) return result;
  // Perhaps it only cannot be written.
  std::lock_guard lock(impl_->mutex);
  KeyFile file;
  const auto at_once = std::chrono::steady_clock::now();
  if (file.Open(impl_->path, Access::Read, at_once) != Result::Failed) choose(file.get());
  return result;
}

bool Registry::WriteInt(const char* key, int value, const char* group) {
  return impl_->Write([&](GKeyFile* keys) {
    g_key_file_set_integer(keys, group, key, value);
    return true;
  });
}

bool Registry::WriteBool(const char* key, bool value, const char* group) {
  return WriteInt(key, value ? 1 : 0, group);
}

bool Registry::WriteUint64(const char* key, uint64_t value, const char* group) {
  return impl_->Write([&](GKeyFile* keys) {
    g_key_file_set_uint64(keys, group, key, value);
    return true;
  });
}

bool Registry::WriteString(const char* key, const std::string& value, const char* group) {
  return impl_->Write([&](GKeyFile* keys) {
    g_key_file_set_string(keys, group, key, value.c_str());
    return true;
  });
}

bool Registry::Change(const SettingChanges& changes, const char* group) {
  return impl_->Write([&](GKeyFile* keys) {
    for (const auto& [key, text] : changes) {
      if (text)
        g_key_file_set_string(keys, group, key.c_str(), text->c_str());
      else
        g_key_file_remove_key(keys, group, key.c_str(), nullptr);
    }
    return true;
  });
}

bool Registry::RemoveKey(const char* key, const char* group) {
  bool removed = false;
  bool saved = impl_->Write([&](GKeyFile* keys) {
    if (strcmp(group, "*") != 0) {
      removed = g_key_file_remove_key(keys, group, key, nullptr);
      return removed;
    }
    GTexts groups(g_key_file_get_groups(keys, nullptr), g_strfreev);
    for (char** each = groups.get(); *each; ++each)
      removed |= g_key_file_remove_key(keys, *each, key, nullptr) != FALSE;
    return removed;
  });
  LogInfo(LOG_OBJ, "[{}] RemoveKey [{}]\"{}\" {}", kTag, group, key,
          saved ? "succeeded" : "failed");
  return saved;
}

bool Registry::RemoveKeys(const std::vector<std::string>& names, const char* group) {
  return impl_->Write([&](GKeyFile* keys) {
    bool removed = false;
    for (const auto& name : names)
      removed |= g_key_file_remove_key(keys, group, name.c_str(), nullptr) != FALSE;
    return removed;
  });
}

bool Registry::RemoveGroup(const char* group) {
  return impl_->Write(
      [&](GKeyFile* keys) { return g_key_file_remove_group(keys, group, nullptr) != FALSE; });
}

bool Registry::Clear() {
  return impl_->Write([&](GKeyFile* keys) {
    GTexts names(g_key_file_get_keys(keys, "DEFAULT", nullptr, nullptr), g_strfreev);
    for (char** name = names.get(); name && *name; ++name) {
      bool keep = std::find(std::begin(kKeptByClear), std::end(kKeptByClear), *name) !=
                  std::end(kKeptByClear);
      LogInfo(LOG_OBJ, "[{}] Clear: {} {}", kTag, keep ? "keep" : "remove", *name);
      if (!keep) g_key_file_remove_key(keys, "DEFAULT", *name, nullptr);
    }
    return true;
  });
}

std::string Registry::ReadGroupPwd(const char* group) {
  return DecodePassword(ReadString("PW", "", group));
}
std::string Registry::ReadRmmSessionPwd() {
  return DecodePassword(ReadString("rmm_session_pwd", "", "RMM"));
}
std::string Registry::ReadCloudUserPwd() { return DecodePassword(ReadString("CloudUserPWD")); }
std::string Registry::ReadCloudProxyAuthPassword() {
  return DecodePassword(ReadString("CloudProxyAuthPassword"));
}

void Registry::StartWatch() {
  std::call_once(impl_->watching, [this] { std::thread([this] { impl_->Watch(); }).detach(); });
}

boost::signals2::signal<void()>& Registry::Changed() { return impl_->changed; }

void Registry::Impl::Watch() {
  SetThreadName("DetRegModified");
  std::string directory, name;
  {
    std::lock_guard lock(mutex);
    size_t slash = path.rfind('/');
    directory = path.substr(0, slash);
    name = path.substr(slash + 1);
  }
  // The directory, because an editor replaces the file by another one.
  UniqueFd events(inotify_init1(IN_CLOEXEC));
  if (!events || inotify_add_watch(events.get(), directory.c_str(), IN_MODIFY | IN_MOVED_TO) < 0) {
    LogError(LOG_OBJ, "[{}] Cannot watch {}: {}", kTag, directory, ErrnoToString(errno));
    return;
  }

  alignas(inotify_event) std::array<char, 16384> buffer;
  for (;;) {
    pollfd ready{events.get(), POLLIN, 0};
    if (poll(&ready, 1, -1) <= 0) continue;
    std::this_thread::sleep_for(kSettleTime);
    ssize_t size = read(events.get(), buffer.data(), buffer.size());
    if (size < 0 && errno == EINTR) continue;
    if (size <= 0) return;
    bool modified = false;
    for (ssize_t at = 0; at < size;) {
      auto* event = reinterpret_cast<const inotify_event*>(buffer.data() + at);
      modified |= (event->len > 0 && name == event->name) || (event->mask & IN_Q_OVERFLOW);
      at += sizeof(inotify_event) + event->len;
    }
    if (!modified) continue;

    auto& registry = Registry::Instance();
    if (registry.HasKey("LogLevel")) {
      int level = registry.ReadInt("LogLevel");
      SetLogLevel(LOG_OBJ, level);
      SetLogLevel(LOG_QMF, level);
    }
    try {
      changed();
    } catch (const std::exception& e) {
      LogError(LOG_OBJ, "[{}] Exception in a change handler: {}", kTag, e.what());
    }
  }
}
