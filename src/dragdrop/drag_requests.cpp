#include "dragdrop/drag_requests.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "base/logger.h"
#include "base/paths.h"
#include "envdata/env_data.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "DragDrop";
constexpr size_t kZeroBlock = 8;

std::string Nanoseconds(const timespec& time) {
  return std::to_string(time.tv_sec * 1'000'000'000 + time.tv_nsec);
}

/// `name`: how the viewer shall call it, with the folders that were copied above it.
Json GetFileInfoJson(const std::string& path, const std::string& name, const char* path_key) {
  struct stat status = {};
  const bool found = stat(path.c_str(), &status) == 0;
  const bool is_file = found && S_ISREG(status.st_mode);
  Json info = {
      {"accessDate", found ? Nanoseconds(status.st_atim) : "0"},
      {"createDate", found ? Nanoseconds(status.st_ctim) : "0"},
      {"modifyDate", found ? Nanoseconds(status.st_mtim) : "0"},
      {path_key, is_file ? path : ""},
      {"fileName", name},
      {"windowsAttr", Json::array({{{"isHidden", "0"}, {"isReadonly", "0"}, {"isSystem", "0"}}})}};
  if (is_file || (found && S_ISDIR(status.st_mode))) {
    info["fileSize"] = is_file ? std::to_string(status.st_size) : "0";
    info["isFolder"] = is_file ? "0" : "1";
  }
  return info;
}

}  // namespace

RequestFile::RequestFile(const ItemChannel& items, const char* name, ItemFileKind kind)
    : items_(items), kind_(kind) {
  int fd = -1;
  path_ = CreateRuntimeTmpFile(name, "", &fd);
  file_.reset(fd);
  if (!file_) LogError(LOG_QMF, "[{}] Failed to create tmp file", kTag);
  std::string header = ItemHeader(kind, 0);
  if (!(items.features & FEATURE_FILE_TRANSFER_2)) header.append(kZeroBlock, '\0');
  Write(header);
  length_ = 0;
}

RequestFile::~RequestFile() {
  if (!path_.empty()) unlink(path_.c_str());
}

void RequestFile::Write(const std::string& json) {
  length_ += static_cast<uint32_t>(json.size());
  if (!file_ || write(file_.get(), json.data(), json.size()) == static_cast<ssize_t>(json.size()))
    return;
  LogError(LOG_QMF, "[{}] Failed to write json to tmp file", kTag);
  file_.reset();
}

void RequestFile::Write(const Json& json) {
  Write(json.dump(-1, ' ', false, Json::error_handler_t::replace));
}

bool RequestFile::Send() {
  const std::string header = ItemHeader(kind_, length_ + kItemHeaderSize);
  if (!file_ ||
      pwrite(file_.get(), header.data(), header.size(), 0) != static_cast<ssize_t>(header.size()))
    return false;
  file_.reset();
  items_.push(std::exchange(path_, ""), nullptr);
  return true;
}

bool SendRequest(const ItemChannel& items, const char* name, ItemFileKind kind, const Json& json) {
  RequestFile file(items, name, kind);
  file.Write(json);
  return file.Send();
}

LocalFiles FindLocalFiles(const std::vector<std::string>& paths, const UserAccount& user) {
  LocalFiles files;
  const UserRights rights(user);
  if (!rights) return files;
  for (const std::string& path : paths) {
    std::error_code error;
    const auto status = fs::status(path, error);
    if (fs::exists(status)) files[path] = fs::is_directory(status);
  }
  return files;
}

bool WriteFileList(RequestFile& out, const std::vector<std::string>& paths, const char* path_key,
                   const UserAccount& user, const std::function<bool()>& is_needless) {
  std::string text = "[";
  const auto add = [&](const std::string& path, const std::string& name) {
    constexpr size_t kPiece = 1 << 16;
    if (text.empty() || text.back() == '}') text += ',';
    text +=
        GetFileInfoJson(path, name, path_key).dump(-1, ' ', false, Json::error_handler_t::replace);
    if (text.size() < kPiece) return;
    out.Write(text);
    text.clear();
  };
  const UserRights rights(user);
  for (const std::string& path : paths) {
    if (!rights || is_needless()) break;
    std::error_code error;
    const auto status = fs::status(path, error);
    const std::string name = fs::path(path).filename();
    if (fs::is_regular_file(status) || fs::is_directory(status)) add(path, name);
    if (!fs::is_directory(status)) continue;
    auto entry = fs::recursive_directory_iterator(
        path, fs::directory_options::skip_permission_denied, error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
      if (is_needless()) return false;
      const std::string& below = entry->path().native();
      add(below, name + below.substr(path.size()));
    }
    if (error) LogError(LOG_QMF, "[{}] {}: {}", kTag, path, error.message());
  }
  out.Write(text + "]");
  return !is_needless();
}
