#include "service/update_dialogue.h"

#include <sys/stat.h>

#include <boost/asio/post.hpp>
#include <filesystem>
#include <utility>

#include "base/boost_asio.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/packages.h"
#include "base/paths.h"
#include "base/user_rights.h"
#include "desktop/active_session_monitor.h"
#include "pipe/pipe_table.h"

namespace {

constexpr char kTag[] = "Core";

void Reply(int cmd_id, const std::string& text) {
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_GUI_UPDATE_INFO, cmd_id, text);
}

/// A work directory that only the service can write; removed again unless kept.
class PrivateDir {
 public:
  explicit PrivateDir(SoftwareUpdates& updates) : path_(updates.CreateWorkDir(0)) {
    if (path_.empty() || chmod(path_.c_str(), 0700) == 0) return;
    Remove();
    path_.clear();
  }
  ~PrivateDir() { Remove(); }
  PrivateDir(const PrivateDir&) = delete;
  PrivateDir& operator=(const PrivateDir&) = delete;

  const std::string& path() const { return path_; }
  std::string Keep() { return std::exchange(path_, ""); }

 private:
  void Remove() {
    std::error_code ignored;
    if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
  }
  std::string path_;
};

}  // namespace

void UpdateDialogue::Answer(int cmd_id, const std::string& text) {
  int step = cmd_id & 0xFFFF;
  LogInfo(LOG_QMF, "[{}] GUI_NOTIFY_QMFEAT_CHECK_UPDATES, session_id = {}, sub_cmd = {}", kTag,
          static_cast<uint32_t>(cmd_id) >> 16, step);
  const bool needs_updates = step == UPDATE_CHECK || step == UPDATE_WORK_DIR ||
                             step == UPDATE_RELEASE_NOTES || step == UPDATE_INSTALL;
  if (needs_updates && !parts_.updates) return Reply(cmd_id, "");
  switch (step) {
    case UPDATE_CHECK:
      return Check(cmd_id);
    case UPDATE_WORK_DIR:
      return Reply(cmd_id, MakeWorkDir());
    case UPDATE_RELEASE_NOTES:
      return Reply(cmd_id, ReleaseNotes());
    case UPDATE_URL:
      return Reply(cmd_id, Offered("url"));
    case UPDATE_CHECKSUM:
      return Reply(cmd_id, Offered(IsCloudServerID245() ? "sha1" : "sha256"));
    case UPDATE_PACKAGE_TOOL:
      return Reply(cmd_id, PackageManager::Instance().package_tool_);
    case UPDATE_ARCH:
      return Reply(cmd_id, PackageManager::Instance().arch_);
    case UPDATE_INSTALL:
      return Install(text);
    case UPDATE_CLEAN_UP:
      return CleanUp();
    default:
      return Reply(0, "");
  }
}

void UpdateDialogue::Check(int cmd_id) {
  {
    std::lock_guard lock(mutex_);
    check_answer_ = nullptr;
  }
  if (!parts_.updates->CanAutoUpdate()) return Reply(cmd_id, "");
  auto pool = GLOBAL_ASIO;
  if (pool && !pool->stopped())
    boost::asio::post(pool->context(), [this, cmd_id] { SendGuiUpdateInfo(cmd_id); });
}

void UpdateDialogue::SendGuiUpdateInfo(int cmd_id) {
  int http_status = 0;
  Json answer;
  if (parts_.updates->CheckUpdate(&http_status, &answer)) {
    std::string version = JsonToString(JsonMember(JsonMember(answer, "data"), "version"));
    {
      std::lock_guard lock(mutex_);
      check_answer_ = std::move(answer);
    }
    return Reply(cmd_id, version);
  }
  if (http_status == 200) {
    const Json& member = JsonMember(answer, "result");
    std::string result = member.is_null() ? "0" : JsonToString(member);
    LogError(LOG_QMF, "[{}] QMFEAT_NOTIFY_GUI_UPDATE_INFO -> Unexpeted error occurred ({})", kTag,
             result);
    return Reply(UPDATE_UNEXPECTED_ERROR, result);
  }
  LogError(LOG_QMF, "[{}] QMFEAT_NOTIFY_GUI_UPDATE_INFO -> A network error occurred ({})", kTag,
           http_status);
  Reply(UPDATE_NETWORK_ERROR, std::to_string(http_status));
}

std::string UpdateDialogue::MakeWorkDir() {
  const uid_t user = Systemd::ActiveSessionMonitor::Instance().GetActiveSession().uid;
  std::string path = parts_.updates->CreateWorkDir(user);
  ReplaceUserDir({path, user});
  return path;
}

/// The user has one at a time, so that nothing is left of the others.
void UpdateDialogue::ReplaceUserDir(UserDir dir) {
  {
    std::lock_guard lock(mutex_);
    std::swap(dir, user_dir_);
  }
  const auto user = dir.path.empty() ? std::nullopt : UserAccount::Find(dir.user);
  if (!user) return;
  // The user can move anything into the directory's place.
  std::error_code ignored;
  if (const UserRights rights(*user); rights) std::filesystem::remove_all(dir.path, ignored);
}

std::string UpdateDialogue::ReleaseNotes() {
  PrivateDir directory(*parts_.updates);
  if (directory.path().empty()) return "";
  std::unique_lock lock(mutex_);
  Json data = JsonMember(check_answer_, "data");
  lock.unlock();
  return parts_.updates->GetReleaseNotes(data, directory.path());
}

std::string UpdateDialogue::Offered(const char* member) {
  std::lock_guard lock(mutex_);
  return JsonToString(JsonMember(JsonMember(check_answer_, "data"), member));
}

void UpdateDialogue::Install(const std::string& package) {
  std::unique_lock lock(mutex_);
  const Json offer = JsonMember(check_answer_, "data");
  lock.unlock();
  if (package.empty() || offer.is_null()) return;
  LogDebug(LOG_QMF, "[{}] GUI requested to install package {}", kTag, package);
  PrivateDir directory(*parts_.updates);
  // The package tools go by the extension.
  std::string copy =
      directory.path() + "/update" + std::filesystem::path(package).extension().string();
  if (directory.path().empty() || !CopyPlainFile(package, copy)) {
    LogError(LOG_QMF, "[{}] Cannot take over package {}", kTag, package);
    return;
  }
  parts_.updates->InstallOffered(copy, offer, directory.Keep());
  CleanUp();
}

void UpdateDialogue::CleanUp() {
  {
    std::lock_guard lock(mutex_);
    check_answer_ = nullptr;
  }
  ReplaceUserDir({});
}
