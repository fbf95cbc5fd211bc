#include "management/script_order.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <boost/url/parse.hpp>
#include <filesystem>
#include <optional>

#include "backend/mask_secrets.h"
#include "base/base_thread.h"
#include "base/logger.h"
#include "base/packages.h"
#include "base/process.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "management/credentials.h"
#include "management/run_program.h"
#include "management/transfers.h"

namespace fs = std::filesystem;
using std::chrono::steady_clock;

namespace {

constexpr char kTag[] = "OneToMany";
constexpr int kAttempts = 3;
constexpr int kDownloadPause = 10;  // seconds
constexpr int kUploadPause = 1;
constexpr size_t kLongestName = 240;  // leaves room for ".log.zip"

enum Result { FAILED = 0, SUCCEEDED = 1, NOT_DOWNLOADED = -1, WRONG_CHECKSUM = -2, TOO_LATE = -5 };

std::string FolderPath(const std::string& action_id, const std::string& action_log_id) {
  return "/tmp/.quillmere_streamer_" + action_id + "_" + action_log_id;
}

/// A new folder that only root can enter; gone with this object.
class PrivateFolder {
 public:
  explicit PrivateFolder(std::string path) : path_(std::move(path)) {
    Remove();  // whoever made it: it may wait there for a program to change
    if (mkdir(path_.c_str(), 0700) == 0) fd_.reset(open(path_.c_str(), kOpen));
  }
  ~PrivateFolder() {
    if (!fd_) return;
    LogDebug(LOG_QMF, "[{}] ScriptOrExecutable(): Deleting {}", kTag, path_);
    Remove();
  }
  PrivateFolder(const PrivateFolder&) = delete;
  PrivateFolder& operator=(const PrivateFolder&) = delete;

  explicit operator bool() const { return bool(fd_); }
  std::string PathOf(const std::string& name) const { return path_ + "/" + name; }
  UniqueFd Create(const std::string& name) const {
    return UniqueFd(
        openat(fd_.get(), name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  }
  bool GiveTo(const UserAccount& user) const { return fchown(fd_.get(), user.uid, user.gid) == 0; }

 private:
  static constexpr int kOpen = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;

  void Remove() {
    std::error_code error;
    fs::remove_all(path_, error);
    if (error)
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Failed remove_all {}: {}", kTag, path_,
               ErrnoToString(error));
  }

  const std::string path_;
  UniqueFd fd_;
};

/// The last element of the address's path.
std::string ProgramName(const std::string& url) {
  const auto parsed = boost::urls::parse_uri(url);
  if (!parsed) {
    LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Failed parsing \"{}\": {}", kTag,
             WithoutQuery(url), parsed.error().message());
    return "executable";
  }
  const std::string path = parsed->path();
  const std::string name = path.substr(path.rfind('/') + 1);
  if (name.empty() || name == "." || name == ".." || name.size() > kLongestName ||
      name.find('\0') != name.npos)
    return "executable";
  return name;
}

class ScriptOrder {
 public:
  ScriptOrder(const Json& order, std::chrono::nanoseconds second)
      : order_(order), second_(second), limit_(JsonToUInt64(JsonMember(order, "time_limit"))) {}

  ScriptResult Run() {
    const int result = Prepare();
    if (limit_ != 0 && steady_clock::now() > Deadline()) {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Timeout (time_limit = {} seconds)", kTag,
               limit_);
      return {TOO_LATE, log_uploaded_};
    }
    return {result, log_uploaded_};
  }

 private:
  std::string Text(const char* member) const { return JsonToString(JsonMember(order_, member)); }

  steady_clock::time_point Deadline() const {
    return start_ + std::min(limit_, kLongestLimit) * second_;
  }

  int Prepare() {
    const std::string id = Text("action_id"), log_id = Text("action_log_id");
    const std::string schedule = Text("schedule_name");
    LogInfo(LOG_QMF,
            "[{}] ScriptOrExecutable(): Start, action_kind = {}, action_id = {}, "
            "action_log_id = {}, action_name = {}, schedule_name = {}",
            kTag, 13, id, log_id, Text("action_name"), schedule);
    if (schedule != "Run Now") {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): schedule_name \"{}\" is not supported", kTag,
               schedule);
      return FAILED;
    }
    const Json& consent = JsonMember(order_, "default_credential");
    const bool consented =
        !consent.is_null() &&
        VerifyExecutableCredential(DecryptSensitiveData(consent), id, Text("checksum"));
    if (!consent.is_null() && !consented)
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Invalid default_credential", kTag);
    if (int refused = Authorise("ScriptOrExecutable", order_, consented, user_, account_))
      return refused;

    const auto parameters = SplitWords(Text("parameters"));
    if (!parameters) {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): A quote in the parameters is not closed", kTag);
      return FAILED;
    }
    const PrivateFolder folder(FolderPath(id, log_id)), logs(FolderPath(id, log_id) + ".log");
    if (!folder || !logs) {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Failed creating tmp dir", kTag);
      return FAILED;
    }
    name_ = ProgramName(Text("command_url"));
    if (int failed = Download(folder)) return failed;
    return Execute(folder, logs, *parameters);
  }

  /// Puts the checked program into the folder, ready to run.
  int Download(const PrivateFolder& folder) {
    UniqueFd program = folder.Create(name_);
    Transfer transfer;
    for (int attempt = 0; attempt < kAttempts && program && !ThreadInterrupted(); ++attempt) {
      transfer = DownloadFile(Text("command_url"), program.get());
      if (transfer.Ok() || transfer.exit_code == kWriteError) break;
      Pause(kDownloadPause * second_);
    }
    if (!transfer.Ok()) {
      LogError(LOG_QMF,
               "[{}] ScriptOrExecutable(): Download failed, curl exit_code = {}, "
               "http_status_code = {}, error = {}",
               kTag, transfer.exit_code, transfer.http_status, transfer.error);
      return NOT_DOWNLOADED;
    }
    LogInfo(LOG_QMF, "[{}] ScriptOrExecutable(): Downloaded {}", kTag, name_);
    if (!VerifySHA("/proc/self/fd/" + std::to_string(program.get()), Text("checksum"), "256")) {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Checksum failed", kTag);
      return WRONG_CHECKSUM;
    }
    fchmod(program.get(), 0755);
    // A file that anybody has open for writing cannot be run. With this lock no program is just
    // being started, so none holds a copy of the descriptor.
    EnvironmentLock lock;
    program.reset();
    return 0;
  }

  int Execute(const PrivateFolder& folder, const PrivateFolder& logs,
              const std::vector<std::string>& parameters) {
    const std::string source = Text("log_source");
    std::string log_name = name_ + ".log";
    UniqueFd log;
    if (source.empty()) log = logs.Create(log_name);
    if ((account_ && !folder.GiveTo(*account_)) || (source.empty() && !log)) {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Cannot prepare the folders: {}", kTag,
               ErrnoToString(errno));
      return FAILED;
    }
    std::vector<std::string> words = {folder.PathOf(name_)};
    words.insert(words.end(), parameters.begin(), parameters.end());
    std::optional<steady_clock::time_point> deadline;
    if (limit_ != 0) deadline = Deadline();
    ProgramOutput output{.file = STDOUT_FILENO};
    // One byte more, so that the log is seen to be longer.
    if (log) output = {log.get(), std::max(LogLimit(), LogLimit() + 1)};
    const bool succeeded =
        RunProgram(user_, std::move(words), output, -1, deadline) == ProgramEnd::SUCCEEDED;
    if (succeeded)
      LogInfo(LOG_QMF, "[{}] ScriptOrExecutable(): {} succeeded", kTag, name_);
    else
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): {} failed", kTag, name_);

    if (!source.empty()) {
      log_name = fs::path(source).filename();
      log = CopyLog(source, logs, log_name);
    }
    if (log && !ThreadInterrupted()) log_uploaded_ = UploadLog(log.get(), logs, log_name);
    return succeeded ? SUCCEEDED : FAILED;
  }

  uint64_t LogLimit() const { return JsonToUInt64(JsonMember(order_, "max_log_size")); }

  /// The log that the program wrote itself, as far as the user who ran it may read it.
  UniqueFd CopyLog(const std::string& path, const PrivateFolder& logs, const std::string& name) {
    UniqueFd source;
    {
      const AccountRights rights(account_);
      if (rights) source.reset(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    }
    struct stat status{};
    if (!source || fstat(source.get(), &status) != 0 || !S_ISREG(status.st_mode)) return UniqueFd();
    UniqueFd copy = logs.Create(name);
    uint64_t left = std::min<uint64_t>(LogLimit(), status.st_size);
    char buffer[65536];
    while (copy && left > 0) {
      const ssize_t count = read(source.get(), buffer, std::min<uint64_t>(left, sizeof buffer));
      if (count == 0) break;
      if (count < 0 || write(copy.get(), buffer, count) != count) copy.reset();
      left -= std::max<ssize_t>(count, 0);
    }
    if (!copy) LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Failed to copy log_source", kTag);
    return copy;
  }

  bool UploadLog(int log, const PrivateFolder& logs, const std::string& name) {
    struct stat status{};
    if (fstat(log, &status) != 0) return false;
    if (const uint64_t limit = LogLimit(); static_cast<uint64_t>(status.st_size) > limit) {
      LogDebug(LOG_QMF, "[{}] ScriptOrExecutable(): Truncate log to {} bytes", kTag, limit);
      if (ftruncate(log, static_cast<off_t>(limit)) != 0) return false;
    }
    const std::string path = logs.PathOf(name), archive = path + ".zip";
    if (RunProgram("", {"zip", "--junk-paths", archive, path}) != ProgramEnd::SUCCEEDED) {
      LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Failed to zip log file", kTag);
      return false;
    }
    LogInfo(LOG_QMF, "[{}] ScriptOrExecutable(): Uploading log file", kTag);
    for (int attempt = 0; attempt < kAttempts && !ThreadInterrupted(); ++attempt) {
      const Transfer transfer = UploadFile(Text("upload_log"), archive);
      if (transfer.Ok()) return true;
      LogError(LOG_QMF,
               "[{}] ScriptOrExecutable(): curl failed, exit_code = {}, http_status_code = {}, "
               "error = {}",
               kTag, transfer.exit_code, transfer.http_status, transfer.error);
      Pause(kUploadPause * second_);
    }
    LogError(LOG_QMF, "[{}] ScriptOrExecutable(): Failed uploading zipped log file", kTag);
    return false;
  }

  const Json& order_;
  const std::chrono::nanoseconds second_;
  const uint64_t limit_;  // seconds for the whole order; 0: none
  const steady_clock::time_point start_ = steady_clock::now();
  std::string user_;  // empty: root
  std::optional<UserAccount> account_;
  std::string name_;  // of the program's file
  bool log_uploaded_ = false;
};

}  // namespace

ScriptResult RunScriptOrder(const Json& order, std::chrono::nanoseconds second) {
  return ScriptOrder(order, second).Run();
}

void RemoveScriptFolders(const std::string& action_id, const std::string& action_log_id) {
  const std::string path = FolderPath(action_id, action_log_id);
  std::error_code ignored;
  fs::remove_all(path, ignored);
  fs::remove_all(path + ".log", ignored);
}
