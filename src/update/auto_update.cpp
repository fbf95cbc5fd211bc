#include "update/auto_update.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "backend/backend_api.h"
#include "backend/mask_secrets.h"
#include "backend/results.h"
#include "base/base_thread.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/packages.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "base/version.h"
#include "management/transfers.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "AutoUpdate";
constexpr char kProductCode[] = "QMSL00";
constexpr char kLastCheck[] = "AutoUpdateLastCheck";
constexpr char kUnit[] = "quillmere_streamer_auto_update";
constexpr uint64_t kCheckInterval = 12 * 60 * 60;

bool OnGateway() { return IsCloudServerID245(); }
const char* DigestBits() { return OnGateway() ? "1" : "256"; }
std::string Text(const Json& data, const char* member) {
  return JsonToString(JsonMember(data, member));
}
std::string ArchiveDigest(const Json& data) { return Text(data, OnGateway() ? "sha1" : "sha256"); }

/// Downloads into the directory under the address's last element. Empty when that failed, or when
/// the file is not the one that was announced.
std::string DownloadVerified(const std::string& url, const std::string& checksum, const char* bits,
                             const std::string& work_dir) {
  const std::string plain = url.substr(0, url.find_first_of("?#"));
  const std::string name = plain.substr(plain.rfind('/') + 1);
  if (name.empty() || name == "." || name == "..") return "";
  const std::string path = work_dir + "/" + name;
  const UniqueFd file(
      open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0644));
  if (!file || !DownloadFile(url, file.get(), "").Ok()) {
    LogError(LOG_QMF, "[{}] Failed to download {}", kTag, WithoutQuery(url));
    return "";
  }
  if (VerifySHA(path, checksum, bits)) return path;
  LogError(LOG_QMF, "[{}] Failed to verify {}", kTag, path);
  return "";
}

/// The first package for this computer.
std::string FindPackage(const std::string& directory) {
  const PackageManager& system = PackageManager::Instance();
  const std::string extension = system.use_deb_ ? ".deb" : ".rpm";
  std::error_code error;
  for (fs::recursive_directory_iterator file(directory, error), end; !error && file != end;
       file.increment(error)) {
    const fs::path& path = file->path();
    if (!fs::is_regular_file(file->symlink_status(error)) || path.extension() != extension ||
        path.string().find(system.arch_) == std::string::npos)
      continue;
    LogInfo(LOG_QMF, "[{}] Found {} package: {}", kTag, system.use_deb_ ? "DEB" : "RPM",
            path.filename().string());
    return path;
  }
  LogError(LOG_QMF, "[{}] No eligible package found!", kTag);
  return "";
}

std::string UnpackPackage(const std::string& archive, const std::string& directory) {
  if (TarExtract(archive, directory)) return FindPackage(directory);
  LogError(LOG_QMF, "[{}] Failed to extract {}", kTag, archive);
  return "";
}

bool SameContent(const std::string& one, const std::string& other) {
  std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
  std::istreambuf_iterator<char> end;
  return a && b &&
         std::equal(std::istreambuf_iterator<char>(a), end, std::istreambuf_iterator<char>(b), end);
}

void RemoveDir(const std::string& path) {
  std::error_code ignored;
  fs::remove_all(path, ignored);
}

/// Starts the installation and returns; nobody waits for it.
void Install(const std::string& package, const std::string& version, const std::string& work_dir) {
  SystemFull("systemctl", {"reset-failed", kUnit});  // or its name could not be used again
  const std::string script =
      fmt::format("{} -y install {}; rm -rf {}; systemctl start QMStreamer.service",
                  ShellQuote(PackageManager::Instance().package_tool_), ShellQuote(package),
                  ShellQuote(work_dir));
  LogInfo(LOG_QMF, "[{}] Auto update from {} to {}: \"{}\"", kTag, kProductVersion, version,
          script);
  const int status = SystemFull(
      "systemd-run", {fmt::format("--unit={}", kUnit), "env", "LANG=C", "/bin/sh", "-c", script});
  if (status != 0) LogError(LOG_QMF, "[{}] systemd-run failed: {}", kTag, status);
}

/// True while the unit is at work: what will come of it is not known then.
bool Installing() {
  std::vector<std::string> state;
  SystemFull("systemctl", {"show", "--property=ActiveState", "--value", kUnit}, "", &state);
  return !state.empty() && (state[0] == "active" || state[0] == "activating");
}

}  // namespace

bool AutoUpdate::CanAutoUpdate(bool check_arch, bool check_enable, bool check_interval,
                               int* reason) {
  auto refuse = [reason](int code) {
    if (reason) *reason = code;
    return false;
  };
  const PackageManager& system = PackageManager::Instance();
  Registry& registry = Registry::Instance();
  if (system.use_deb_ == system.use_rpm_ || system.package_tool_.empty()) {
    LogError(LOG_QMF, "[{}] Unknown package management system!", kTag);
    return false;
  }
  if (check_arch && (system.arch_ == "aarch64" || system.arch_.starts_with("arm"))) {
    LogInfo(LOG_QMF, "[{}] Skip auto update for {}!", kTag, system.arch_);
    return false;
  }
  if (check_enable && !registry.ReadBool("AutoUpdateEnable", true)) {
    LogInfo(LOG_QMF, "[{}] Auto update is disabled!", kTag);
    return refuse(UPDATE_SWITCHED_OFF);
  }
  if (links_.active_sessions() != 0) {
    LogInfo(LOG_QMF, "[{}] Auto update skip by insession!", kTag);
    return refuse(UPDATE_IN_SESSION);
  }
  if (!check_interval) return true;
  const uint64_t last = registry.ReadUint64(kLastCheck), now = time(nullptr);
  if (last >= now) {
    registry.RemoveKey(kLastCheck);
  } else if (now - last < kCheckInterval) {
    LogInfo(LOG_QMF, "[{}] Skip auto update within 12 hours since last check", kTag);
    return false;
  }
  return true;
}

bool AutoUpdate::CheckUpdate(int& http_status, Json& answer) {
  uint32_t status = 0;
  answer = nullptr;
  CBackendApi().CheckUpdate(status, answer, OnGateway() ? "" : kProductCode, GetServerUUID());
  http_status = static_cast<int>(status);
  Registry::Instance().WriteUint64(kLastCheck, time(nullptr));
  const int result = JsonToInt(JsonMember(answer, "result"));
  if (status != 200 || result != kBackendSuccess) {
    LogError(LOG_QMF, "[{}] check_update failed, http_status_code = {}, api_result = {}", kTag,
             status, result);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] check_update succeeded with response = \n{}", kTag,
          MaskSecrets(answer.dump()));
  const Json& product = JsonMember(JsonMember(answer, "data"), "product_code");
  if (OnGateway() || product.is_null() || JsonToString(product) == kProductCode) return true;
  LogError(LOG_QMF, "[{}] Unknown product_code = {}", kTag, JsonToString(product));
  return false;
}

bool AutoUpdate::Refuse(UpdateResult result, int reason) {
  result.reason_code = reason;
  if (reason != UPDATE_NO_FAILURE && !ThreadInterrupted()) result.Report(links_.access_token());
  return false;
}

bool AutoUpdate::CheckAndDownload(bool check_arch, bool check_enable, bool check_interval) {
  std::lock_guard lock(update_mutex_);
  if (ThreadInterrupted()) return false;
  UpdateResult result{.trigger_by = TRIGGER_BACKEND};
  int reason = UPDATE_NO_FAILURE, http_status = 0;
  if (!CanAutoUpdate(check_arch, check_enable, check_interval, &reason))
    return Refuse(result, reason);
  Json answer;
  if (!CheckUpdate(http_status, answer)) return Refuse(result, UPDATE_FAILED);

  const Json& data = JsonMember(answer, "data");
  const std::string url = Text(data, "url"), checksum = ArchiveDigest(data);
  result.target_version = Text(data, "version");
  LogDebug(LOG_QMF, "[{}] url = {}, version = {}, checksum = {}", kTag, WithoutQuery(url),
           result.target_version, checksum);
  if (url.empty() || checksum.empty() || result.target_version.empty()) {
    LogError(LOG_QMF, "[{}] check_update API missing info", kTag);
    return Refuse(result, UPDATE_FAILED);
  }
  LogInfo(LOG_QMF, "[{}] Found update version {}", kTag, result.target_version);

  const std::string work_dir = CreateWorkDir(0);
  if (work_dir.empty()) return Refuse(result, UPDATE_FAILED);
  bool notes_ok = true;
  if (!OnGateway())
    LogInfo(LOG_QMF, "[{}] notes = \n{}", kTag, GetReleaseNotes(data, work_dir, notes_ok));
  const std::string package = notes_ok ? DownloadPackage(url, checksum, work_dir) : "";
  if (package.empty()) {
    RemoveDir(work_dir);
    return Refuse(result, notes_ok ? UPDATE_NO_PACKAGE : UPDATE_FAILED);
  }
  return InstallWhenIdle(package, result, work_dir);
}

/// A session may have begun during the download.
bool AutoUpdate::InstallWhenIdle(const std::string& package, UpdateResult result,
                                 const std::string& work_dir) {
  if (links_.active_sessions() != 0 || ThreadInterrupted()) {
    LogInfo(LOG_QMF, "[{}] Auto update skip by insession!", kTag);
    RemoveDir(work_dir);
    return Refuse(result, UPDATE_IN_SESSION);
  }
  result.Save();
  Install(package, result.target_version, work_dir);
  return true;
}

std::string AutoUpdate::CreateWorkDir(uid_t uid) {
  const std::string path =
      GetRuntimePath() + "/auto_update/" + to_string(boost::uuids::random_generator()());
  std::error_code error;
  fs::create_directories(path, error);
  if (error) {
    LogError(LOG_QMF, "[{}] Failed to create {}: {}", kTag, path, ErrnoToString(error));
    return "";
  }
  LogInfo(LOG_QMF, "[{}] Created work_dir = {}", kTag, path);
  if (uid != 0 && geteuid() == 0 && chown(path.c_str(), uid, static_cast<gid_t>(-1)) != 0)
    LogError(LOG_QMF, "[{}] chown({}, {}) failed, {}", kTag, path, uid, ErrnoToString(errno));
  return path;
}

std::string AutoUpdate::GetReleaseNotes(const Json& data, const std::string& work_dir, bool& ok) {
  if (OnGateway()) {
    std::string notes = Text(data, "notes_html");
    if (notes.empty()) notes = Text(data, "notes_txt");
    ok = !notes.empty();
    return notes;
  }
  const std::string path =
      DownloadVerified(Text(data, "notes_url"), Text(data, "notes_sha256"), "256", work_dir);
  ok = !path.empty();
  if (!ok) {
    LogError(LOG_QMF, "[{}] Failed to verify notes", kTag);
    return "";
  }
  std::ostringstream notes;
  notes << std::ifstream(path).rdbuf();
  return notes.str();
}

std::string AutoUpdate::DownloadPackage(const std::string& url, const std::string& checksum,
                                        const std::string& work_dir) {
  const std::string archive = DownloadVerified(url, checksum, DigestBits(), work_dir);
  return archive.empty() ? "" : UnpackPackage(archive, work_dir);
}

void AutoUpdate::InstallOffered(const std::string& offered, const Json& data,
                                const std::string& work_dir) {
  const std::string checksum = ArchiveDigest(data), directory = work_dir + "/archive";
  std::error_code error;
  fs::create_directory(directory, error);
  std::string package;
  if (VerifySHA(offered, checksum, DigestBits())) {
    package = UnpackPackage(offered, directory);
  } else {
    // The digest says nothing about a package that was taken out of the archive: compare it.
    package = DownloadPackage(Text(data, "url"), checksum, directory);
    if (!package.empty() && !SameContent(package, offered)) package.clear();
  }
  if (package.empty()) {
    LogError(LOG_QMF, "[{}] This package is not the one that the back end offers", kTag);
    return RemoveDir(work_dir);
  }
  InstallWhenIdle(package, {Text(data, "version"), UPDATE_NO_FAILURE, TRIGGER_DESKTOP_PROGRAM},
                  work_dir);
}

void AutoUpdate::ReportUpdateResult() {
  const auto result = UpdateResult::Load();
  if (result && result->reason_code == UPDATE_NOT_INSTALLED && Installing()) return;
  if (result) result->Report(links_.access_token());
  UpdateResult::Forget();
}
