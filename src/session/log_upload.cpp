#include "session/log_upload.h"

#include <sys/time.h>

#include <boost/asio/post.hpp>
#include <filesystem>
#include <string>
#include <vector>

#include "backend/backend_api.h"
#include "backend/reports.h"
#include "base/identity.h"
#include "base/key_file.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"
#include "pipe/pipe_table.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "Control";
constexpr int kHttpOk = 200;
constexpr int kMostWaiting = 8;
/// Of each folder, so that who can write to one cannot crowd the others out.
constexpr uint64_t kMostBytes = 256 << 20;

// In the statistics of back-end calls
constexpr int kApiRequestUpload = 46;
constexpr int kApiReportUpload = 47;

fs::path UploadDir() { return fs::path(GetExeDir()) / "uploads"; }

/// The entries of a directory; none when it cannot be read.
std::vector<fs::path> List(const fs::path& directory) {
  std::vector<fs::path> paths;
  std::error_code error;
  for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error))
    paths.push_back(entry->path());
  return paths;
}

/// Passwords, enrolment codes and the leave to film a desktop are nobody's business who reads logs.
bool MaskSecrets(const fs::path& settings) {
  KeyFile file;
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  if (file.Open(settings, KeyFile::Access::Write, deadline) != KeyFile::Result::Ok) return false;
  const auto groups = std::unique_ptr<gchar*, decltype(&g_strfreev)>(
      g_key_file_get_groups(file.get(), nullptr), g_strfreev);
  for (gchar** group = groups.get(); *group; ++group) {
    const auto keys = std::unique_ptr<gchar*, decltype(&g_strfreev)>(
        g_key_file_get_keys(file.get(), *group, nullptr, nullptr), g_strfreev);
    for (gchar** key = keys.get(); key && *key; ++key) {
      const std::string name = LowerCase(*key);
      for (const char* word : {"pw", "pass", "code", "restoretoken"})
        if (name.find(word) != name.npos) g_key_file_set_string(file.get(), *group, *key, "******");
    }
  }
  return file.Save();
}

template <typename Call>
int Timed(int api, Call&& call) {
  timeval start{};
  gettimeofday(&start, nullptr);
  const int http_status = call();
  ReportApiError(api, start.tv_sec, start.tv_usec, http_status, 0);
  return http_status;
}

}  // namespace

void LogUpload::GatherSystemInfo() {
  Post([this] { Gather(); });
}

void LogUpload::Gather() {
  const fs::path program = GetExeDir(), target = UploadDir();
  std::error_code error;
  fs::remove_all(target, error);
  fs::create_directory(target, error);
  fs::permissions(target, fs::perms::owner_all, error);
  // Everybody may write into the last two: nothing there takes the place of the service's own.
  for (const char* source : {"log", "dump", "config", "log/user", "dump/user"}) {
    uint64_t left = kMostBytes;
    for (const fs::path& file : List(program / source)) {
      const fs::path name = file.filename();
      if (!fs::is_regular_file(fs::symlink_status(file, error)) || name == "QMStreamer.service" ||
          name == "agent_db.txt")
        continue;
      if (fs::exists(fs::symlink_status(target / name, error))) {
        LogError(LOG_QMF, "[{}] Skip {}: there is a file of that name", kTag, file.string());
        continue;
      }
      if (!CopyPlainFile(file, target / name, {}, left) ||
          (name == "global.conf" && !MaskSecrets(target / name))) {
        LogError(LOG_QMF, "[{}] Failed to copy {}", kTag, file.string());
        fs::resize_file(target / name, 0, error);  // the report counts it as missing
        continue;
      }
      left -= fs::file_size(target / name, error);
    }
  }
  const std::string command =
      fmt::format("cd {} && {} > /dev/null 2>&1", ShellQuote(target.string()),
                  ShellQuote((program / "script/gather-system-info.sh").string()));
  LogDebug(LOG_QMF, "[{}] {} => {}", kTag, command, System(command));
}

bool LogUpload::UploadFiles(CBackendApi& api, const std::string& session_code,
                            const std::string& url, int* count, int* error) {
  const std::vector<fs::path> files = List(UploadDir());
  for (const fs::path& file : files) {
    const std::string path = file.string();
    std::error_code failure;
    const fs::file_status status = fs::symlink_status(file, failure);
    if (failure) {
      LogError(LOG_QMF, "[{}] Failed to get file info: {}, {}", kTag, path, ErrnoToString(failure));
    } else if (path.find_first_of(";&|") != path.npos) {
      LogDebug(LOG_QMF, "[{}] Skip file with path containing invalid character(s): {}", kTag, path);
    } else if (!fs::is_regular_file(status)) {
      LogDebug(LOG_QMF, "[{}] Skip non-regular or symlink file {}", kTag, path);
    } else if (const auto size = fs::file_size(file, failure); failure || size == 0) {
      LogDebug(LOG_QMF, "[{}] Skip empty file {}", kTag, path);
    } else if (const int result = api.UploadLogFiles(session_code, url, path); result != kHttpOk) {
      LogError(LOG_QMF, "[{}] [{}] Failed uploading {}, {} bytes", kTag, result, path, size);
      *error = result;
    } else {
      LogInfo(LOG_QMF, "[{}] Uploaded {}, {} bytes", kTag, path, size);
      ++*count;
    }
  }
  return *count == static_cast<int>(files.size());
}

bool LogUpload::Upload(Reason reason) {
  CBackendApi api(links_->AccessToken());
  const std::string device = GetServerUUID();
  std::string comment, session_code, url;
  if (IsKivEdition()) {
    comment = fmt::format("session code: {}, computer name: {}", links_->ServiceToken(),
                          Registry::Instance().ReadString("CloudComputerName"));
  }
  int error = 0, count = 0;
  bool complete = true;
  const int requested = Timed(kApiRequestUpload, [&] {
    return api.RequestLogUpload(device, reason, comment, session_code, url);
  });
  if (session_code.empty() || url.empty()) {
    LogError(LOG_QMF, "[{}] Failed to request session_code and upload_url, http_status_code = {}",
             kTag, requested);
    error = requested;
  } else {
    LogDebug(LOG_QMF, "[{}] Upload log session_code = {}, upload_url = {}", kTag, session_code,
             url);
    Gather();
    complete = UploadFiles(api, session_code, url, &count, &error);
    std::error_code ignored;
    fs::remove_all(UploadDir(), ignored);
  }
  LogInfo(LOG_QMF, "[{}] {} files uploaded, last_error = {}", kTag, count, error);

  const int reported = Timed(kApiReportUpload, [&] {
    return api.UploadLogReportResult(device, session_code, complete ? 1 : 2);
  });
  // An answer of success means nothing while no file went up.
  const int status = count > 0 ? reported : error == kHttpOk ? 0 : error;
  if (reason == FOR_USER) {
    if (status == kHttpOk) Registry::Instance().WriteString("LastUploadLog", session_code);
    LogInfo(LOG_QMF, "[{}] Notify UI with log uploading, status code = {}", kTag, status);
    g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_UPLOAD_LOG, status, session_code);
  }
  return status == kHttpOk;
}

void LogUpload::UploadLogs(Reason reason, Done done) {
  Post([this, reason, done = std::move(done)] {
    const bool uploaded = Upload(reason);
    if (done) done(uploaded);
  });
}

void LogUpload::Post(std::function<void()> job) {
  if (waiting_ >= kMostWaiting) return;
  ++waiting_;
  boost::asio::post(worker_.context(), [this, job = std::move(job)] {
    job();
    --waiting_;
  });
}

bool LogUpload::Stop(int milliseconds) {
  worker_.ForceStop(0);
  return worker_.JoinFor(milliseconds);
}
