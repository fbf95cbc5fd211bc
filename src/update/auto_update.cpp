/*
 * Looks for a newer package of the streamer, downloads and verifies it, and has it installed.
 * CheckAndDownload queues a job that goes through MayUpdate, CheckUpdate, the release notes and
 * DownloadPackage to InstallWhenIdle; InstallOffered starts from a user's file and joins the same
 * path there. Both jobs hold update_mutex_, so one runs at a time. The installation is a systemd
 * unit of its own, because the service that runs this code usually ends during it. The result is
 * therefore saved before it begins, and ReportUpdateResult sends it later.
 */
#include "update/auto_update.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <optional>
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
#include "base/user_rights.h"
#include "base/version.h"
#include "management/run_program.h"
#include "management/transfers.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "AutoUpdate";
constexpr char kProductCode[] = "QMSL00";
constexpr char kLastCheck[] = "AutoUpdateLastCheck";
constexpr char kUnit[] = "quillmere_streamer_auto_update";
constexpr uint64_t kCheckInterval = 12 * 60 * 60;
constexpr std::chrono::minutes kLongestInstallation{3};

bool OnGateway() { return IsCloudServerID245(); }
// Has to agree with ArchiveDigest: "1" goes with the member sha1, "256" with sha256.
const char* DigestBits() { return OnGateway() ? "1" : "256"; }
std::string Text(const Json& data, const char* member) {
  return JsonToString(JsonMember(data, member));
}
std::string ArchiveDigest(const Json& data) { return Text(data, OnGateway() ? "sha1" : "sha256"); }

/// Downloads into the directory under the address's last element. Empty when that failed, or when
/// the file is not the one that was announced.
std::string DownloadVerified(const std::string& url, const std::string& checksum, const char* bits,
                             const std::string& work_dir) {
  // For "a/b.tgz?k=1" this leaves "a/b.tgz", and the name is "b.tgz". Without a slash rfind gives
  // npos, and npos + 1 is 0, so the whole text is the name.
  const std::string plain = url.substr(0, url.find_first_of("?#"));
  const std::string name = plain.substr(plain.rfind('/') + 1);
  // An address that ends in a slash has no name, and the dots would mean the directory itself or
  // its parent.
  if (name.empty() || name == "." || name == "..") return "";
  const std::string path = work_dir + "/" + name;
  // O_NOFOLLOW makes this fail where the name is a symbolic link, instead of emptying the file
  // behind it.
  const UniqueFd file(
      open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0644));
  if (!file || !DownloadFile(url, file.get()).Ok()) {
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
    // A symbolic link does not count as a regular file here, as symlink_status does not follow it.
    // The architecture may stand anywhere in the path, also in a directory's name.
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

std::string DownloadPackage(const Json& offer, const std::string& directory) {
  const std::string archive =
      DownloadVerified(Text(offer, "url"), ArchiveDigest(offer), DigestBits(), directory);
  return archive.empty() ? "" : UnpackPackage(archive, directory);
}

/// Nothing when they are not those that the back end announces.
std::optional<std::string> ReleaseNotes(const Json& offer, const std::string& directory) {
  // Here the notes come in the answer itself, HTML before plain text, and are never std::nullopt;
  // without any the text is empty. Elsewhere they are a file with its own digest.
  if (OnGateway()) {
    const std::string notes = Text(offer, "notes_html");
    return notes.empty() ? Text(offer, "notes_txt") : notes;
  }
  const std::string path =
      DownloadVerified(Text(offer, "notes_url"), Text(offer, "notes_sha256"), "256", directory);
  if (path.empty()) return std::nullopt;
  std::ostringstream notes;
  notes << std::ifstream(path).rdbuf();
  return notes.str();
}

bool SameContent(const std::string& one, const std::string& other) {
  std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
  std::istreambuf_iterator<char> end;
  // With both ends given, std::equal also compares the lengths: "abc" and "abcd" differ. A file
  // that cannot be opened equals nothing.
  return a && b &&
         std::equal(std::istreambuf_iterator<char>(a), end, std::istreambuf_iterator<char>(b), end);
}

/// The package to install for a file that a user brought: the archive, or a package out of it.
/// Empty when it is neither.
std::string PackageFrom(const std::string& file, const Json& offer, const std::string& directory) {
  std::error_code error;
  fs::create_directory(directory, error);
  if (VerifySHA(file, ArchiveDigest(offer), DigestBits())) return UnpackPackage(file, directory);
  // The digest says nothing about a package that was taken out of the archive: compare it.
  const std::string package = DownloadPackage(offer, directory);
  // Gives the downloaded copy, so a later change to the user's file does not reach the
  // installation.
  return !package.empty() && SameContent(package, file) ? package : "";
}

/// Makes the directory with the user's own rights: the folder around it is his.
bool MakeDirOf(uid_t uid, const std::string& path) {
  const auto user = UserAccount::Find(uid);
  if (!user) return false;
  const UserRights rights(*user);
  // The check comes first, or mkdir would run with the rights of the service.
  return rights && mkdir(path.c_str(), 0700) == 0;
}

void RemoveDir(const std::string& path) {
  std::error_code ignored;
  fs::remove_all(path, ignored);
}

/// Starts the installation and returns; nobody waits for it.
bool Install(const std::string& package, const std::string& version, const std::string& work_dir) {
  SystemFull("systemctl", {"reset-failed", kUnit});  // or its name could not be used again
  // Semicolons and not &&: the directory is removed and the service started even when the
  // installation fails. The quotes keep each path one word for the shell.
  const std::string script =
      fmt::format("{} -y install {}; rm -rf {}; systemctl start QMStreamer.service",
                  ShellQuote(PackageManager::Instance().package_tool_), ShellQuote(package),
                  ShellQuote(work_dir));
  LogInfo(LOG_QMF, "[{}] Auto update from {} to {}: \"{}\"", kTag, kProductVersion, version,
          script);
  // Without --wait this returns once the unit has started, so status 0 says nothing about the
  // package. The unit goes on when the service is stopped, as it is not among the service's
  // processes.
  const int status = SystemFull(
      "systemd-run", {fmt::format("--unit={}", kUnit), "env", "LANG=C", "/bin/sh", "-c", script});
  if (status != 0) LogError(LOG_QMF, "[{}] systemd-run failed: {}", kTag, status);
  return status == 0;
}

/// True while the unit is at work: what will come of it is not known then.
bool Installing() {
  std::vector<std::string> state;
  SystemFull("systemctl", {"show", "--property=ActiveState", "--value", kUnit}, "", &state);
  return !state.empty() && (state[0] == "active" || state[0] == "activating");
}

/// As a rule the service ends before this does. An installation that hangs must not keep out
/// those who could help it.
void AwaitInstallation() {
  const auto limit = std::chrono::steady_clock::now() + kLongestInstallation;
  while (Installing() && !ThreadInterrupted() && std::chrono::steady_clock::now() < limit)
    Pause(std::chrono::seconds(1));
}

}  // namespace

// Leaves out the switch and the time of the last check, but an active session or a running
// installation still gives false. The reason is dropped.
bool AutoUpdate::CanAutoUpdate() {
  int reason = UPDATE_NO_FAILURE;
  return MayUpdate({.skip_arm = true, .if_enabled = false, .if_due = false}, reason);
}

/// `reason`: why not, if that is to be reported.
bool AutoUpdate::MayUpdate(const Conditions& conditions, int& reason) {
  const PackageManager& system = PackageManager::Instance();
  Registry& registry = Registry::Instance();
  // Exactly one package system must be known, so neither and both are refused. Where reason is not
  // set, as here, it keeps the caller's UPDATE_NO_FAILURE, and Refuse then reports nothing.
  if (system.use_deb_ == system.use_rpm_ || system.package_tool_.empty()) {
    LogError(LOG_QMF, "[{}] Unknown package management system!", kTag);
    return false;
  }
  if (conditions.skip_arm && (system.arch_ == "aarch64" || system.arch_.starts_with("arm"))) {
    LogInfo(LOG_QMF, "[{}] Skip auto update for {}!", kTag, system.arch_);
    return false;
  }
  if (conditions.if_enabled && !registry.ReadBool("AutoUpdateEnable", true)) {
    LogInfo(LOG_QMF, "[{}] Auto update is disabled!", kTag);
    reason = UPDATE_SWITCHED_OFF;
    return false;
  }
  if (links_.active_sessions() != 0) {
    LogInfo(LOG_QMF, "[{}] Auto update skip by insession!", kTag);
    reason = UPDATE_IN_SESSION;
    return false;
  }
  if (Installing()) {
    LogInfo(LOG_QMF, "[{}] An update is being installed already", kTag);
    return false;
  }
  if (!conditions.if_due) return true;
  const uint64_t last = registry.ReadUint64(kLastCheck), now = time(nullptr);
  // A last check that is not in the past, as after the clock was set back, cannot be measured
  // against: the entry goes and the check is due. Otherwise 43200 seconds must have passed; from
  // 10000 to 50000 it is 40000, too early.
  if (last >= now) {
    registry.RemoveKey(kLastCheck);
  } else if (now - last < kCheckInterval) {
    LogInfo(LOG_QMF, "[{}] Skip auto update within 12 hours since last check", kTag);
    return false;
  }
  return true;
}

bool AutoUpdate::CheckUpdate(int* http_status, Json* answer_out) {
  uint32_t status = 0;
  Json& answer = *answer_out;
  answer = nullptr;
  CBackendApi().CheckUpdate(status, answer, OnGateway() ? "" : kProductCode, GetServerUUID());
  *http_status = static_cast<int>(status);
  // Written before the answer is judged, so a failed check also counts and the next one waits its
  // 12 hours when if_due is set.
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
  // A missing product code is accepted, a different one is not. On the gateway none was sent, and
  // none is compared.
  if (OnGateway() || product.is_null() || JsonToString(product) == kProductCode) return true;
  LogError(LOG_QMF, "[{}] Unknown product_code = {}", kTag, JsonToString(product));
  return false;
}

void AutoUpdate::Refuse(UpdateResult result, int reason) {
  result.reason_code = reason;
  if (reason != UPDATE_NO_FAILURE && !ThreadInterrupted()) result.Report(links_.access_token());
}

void AutoUpdate::CheckAndDownload(bool skip_arm, bool if_enabled, bool if_due) {
  links_.start_job([this, conditions = Conditions{skip_arm, if_enabled, if_due}] {
    std::lock_guard lock(update_mutex_);
    // Looked at after the lock, as the wait for an earlier update may have been long.
    if (!ThreadInterrupted()) Update(conditions);
  });
}

void AutoUpdate::Update(const Conditions& conditions) {
  UpdateResult result{.trigger_by = TRIGGER_BACKEND};
  int reason = UPDATE_NO_FAILURE, http_status = 0;
  if (!MayUpdate(conditions, reason)) return Refuse(result, reason);
  Json answer;
  if (!CheckUpdate(&http_status, &answer)) return Refuse(result, UPDATE_FAILED);

  const Json& offer = JsonMember(answer, "data");
  result.target_version = Text(offer, "version");
  LogDebug(LOG_QMF, "[{}] url = {}, version = {}, checksum = {}", kTag,
           WithoutQuery(Text(offer, "url")), result.target_version, ArchiveDigest(offer));
  if (Text(offer, "url").empty() || ArchiveDigest(offer).empty() || result.target_version.empty()) {
    LogError(LOG_QMF, "[{}] check_update API missing info", kTag);
    return Refuse(result, UPDATE_FAILED);
  }
  LogInfo(LOG_QMF, "[{}] Found update version {}", kTag, result.target_version);

  const std::string directory = CreateWorkDir(0);
  if (directory.empty()) return Refuse(result, UPDATE_FAILED);
  const auto notes = ReleaseNotes(offer, directory);
  if (!notes) {
    LogError(LOG_QMF, "[{}] Failed to verify notes", kTag);
    RemoveDir(directory);
    return Refuse(result, UPDATE_FAILED);
  }
  LogInfo(LOG_QMF, "[{}] notes = \n{}", kTag, *notes);
  const std::string package = DownloadPackage(offer, directory);
  if (package.empty()) {
    RemoveDir(directory);
    return Refuse(result, UPDATE_NO_PACKAGE);
  }
  // From here on InstallWhenIdle sees to the removal of the directory.
  InstallWhenIdle(package, result, directory);
}

/// A session may have begun during the download. One that began now would soon be cut off.
void AutoUpdate::InstallWhenIdle(const std::string& package, UpdateResult result,
                                 const std::string& directory) {
  const auto no_orders = links_.hold_orders();  // may take a while
  // Sessions are refused before they are counted: in the reverse order one could begin between the
  // count and the refusal.
  links_.refuse_sessions(true);
  const bool idle = no_orders && links_.active_sessions() == 0 && !ThreadInterrupted();
  if (idle) {
    // Saved first, as the installation may end this process at any moment once it runs.
    result.Save();
    // On success the script removes the directory, since the unit still reads the package from it.
    if (Install(package, result.target_version, directory))
      AwaitInstallation();
    else
      RemoveDir(directory);
  }
  // Also reached after an installation that hung or failed, so that sessions can begin again.
  links_.refuse_sessions(false);
  if (idle) return;
  LogInfo(LOG_QMF, "[{}] Auto update skip by {}!", kTag, no_orders ? "insession" : "an order");
  RemoveDir(directory);
  Refuse(result, UPDATE_IN_SESSION);
}

std::string AutoUpdate::CreateWorkDir(uint32_t uid) {
  // A user fills his own runtime folder, and not that of the service.
  const std::string place =
      uid == 0 ? GetRuntimePath() + "/auto_update" : fmt::format("/run/user/{}", uid);
  const std::string path = place + "/" + to_string(boost::uuids::random_generator()());
  std::error_code error;
  // Both ways fail when the directory exists already, so a path that is returned is new.
  if (uid == 0 ? !fs::create_directories(path, error) : !MakeDirOf(uid, path)) {
    LogError(LOG_QMF, "[{}] Failed to create {}: {}", kTag, path, ErrnoToString(errno));
    return "";
  }
  LogInfo(LOG_QMF, "[{}] Created work_dir = {}", kTag, path);
  return path;
}

std::string AutoUpdate::GetReleaseNotes(const Json& offer, const std::string& directory) {
  return ReleaseNotes(offer, directory).value_or("");
}

void AutoUpdate::InstallOffered(const std::string& file, const Json& offer,
                                const std::string& directory) {
  // The caller hands over the directory: each way through the job removes it or leaves that to the
  // script.
  links_.start_job([this, file, offer, directory] {
    std::lock_guard lock(update_mutex_);
    // A folder of its own, so that FindPackage does not meet what else lies in the directory.
    const std::string package = PackageFrom(file, offer, directory + "/archive");
    if (package.empty()) {
      LogError(LOG_QMF, "[{}] {} is not what the back end offers", kTag, file);
      return RemoveDir(directory);
    }
    InstallWhenIdle(package, {Text(offer, "version"), UPDATE_NO_FAILURE, TRIGGER_DESKTOP_PROGRAM},
                    directory);
  });
}

void AutoUpdate::ReportUpdateResult() {
  const auto result = UpdateResult::Load();
  // The unit starts the service as its last step and can still be active now. The result is not
  // final then and stays for a later call.
  if (result && result->reason_code == UPDATE_NOT_INSTALLED && Installing()) return;
  if (result) result->Report(links_.access_token());
  UpdateResult::Forget();
}
