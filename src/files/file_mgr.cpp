#include "files/file_mgr.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <thread>
#include <utility>
#include <vector>

#include "base/identity.h"
#include "base/logger.h"
#include "base/text.h"
#include "files/listing_files.h"
#include "files/places.h"

using std::chrono::steady_clock;

namespace {

constexpr char kTag[] = "FileMgr";
constexpr uint8_t kAnswer = 0x80;
// The viewer's confirmations of earlier items wait behind the request that waits here.
constexpr std::chrono::seconds kIconLimit{1};

enum FileMgrRequest : uint8_t {
  QUERY_ROOT = 17,
  QUERY_INFO = 18,  // kind (2: a folder) | 7 unused | first file (u16) | count (u16, 0: all) | path
  REQUEST_SEARCH = 19,
  REQUEST_FILE_OPERATION = 20,  // command (u16) | index (u16) | count (u16) | 10 unused | names or
                                // indexes from here on
  QUERY_PATH_CHANGE = 21,       // path
  QUERY_FILE_TIME = 22,
};
constexpr uint8_t kListFolder = 2;

enum FileOpCommand : uint16_t {
  COMMAND_DELETE = 1,
  COMMAND_RENAME = 2,
  COMMAND_NEW_FOLDER = 5,
  COMMAND_UPLOAD = 7
};
constexpr size_t kOperationHeader = 16;

/// The whole data area, where texts end with their NUL.
ByteReader Arguments(const DataChannelPacket& request) {
  return ByteReader(request.bytes().subspan(DataChannelPacket::kHeaderSize));
}

/// What a viewer may call a file. Windows viewers could not show the others.
bool IsValidFileName(const std::string& name) {
  if (name.find_first_of("<>:/\\?*;&|") == name.npos) return true;
  LogError(LOG_QMF, "[{}] [FM] '{}' contains invalid characters", kTag, name);
  return false;
}

/// No name is the folder itself, and so taken.
std::string ReadName(ByteReader arguments) {
  const std::string name = arguments.Text();
  return name.empty() ? "." : name;
}

std::string JoinPath(const std::string& folder, const std::string& name) {
  return folder.ends_with('/') ? folder + name : folder + "/" + name;
}

std::pair<std::string, std::string> SplitPath(const std::string& path) {
  const size_t slash = path.rfind('/');
  return {path.substr(0, std::max<size_t>(slash, 1)), path.substr(slash + 1)};
}

}  // namespace

CFileMgr::CFileMgr(std::shared_ptr<socket_stream_virtual> answers,
                   std::shared_ptr<ItemChannel> items)
    : answers_(std::move(answers)), items_(std::move(items)) {}

std::optional<UserAccount> CFileMgr::user() const {
  std::lock_guard lock(user_mutex_);
  return user_;
}

bool CFileMgr::InitWithUser(const std::string& name, bool show_hidden) {
  auto account = name.empty() ? std::nullopt : UserAccount::Find(name);
  if (account) {
    const UserRights rights(*account);
    std::error_code error;
    if (!rights || !std::filesystem::is_directory(account->home, error)) account.reset();
  }
  if (account)
    LogInfo(LOG_QMF, "[{}] User: {}, UID: {}, GID: {}, HOME: {}", kTag, account->name, account->uid,
            account->gid, account->home);
  else if (!name.empty())
    LogError(LOG_QMF, "[{}] User {} does not exist, or has no home: no files", kTag, name);

  show_hidden_ = show_hidden;
  std::lock_guard lock(user_mutex_);
  user_ = std::move(account);
  return user_.has_value();
}

void CFileMgr::HandleDataMsg(const DataChannelPacket& request) {
  std::lock_guard lock(request_mutex_);
  const auto start = steady_clock::now();
  const FileMgrResult result = Dispatch(request);
  const auto took = steady_clock::now() - start;
  LogDebug(LOG_QMF, "[{}] Done file request: 0x{:x}, took {}ms", kTag, request.type(),
           std::chrono::duration_cast<std::chrono::milliseconds>(took).count());
  if (request.type() < kAnswer) SendAnswer(request, result);
}

FileMgrResult CFileMgr::Dispatch(const DataChannelPacket& request) {
  const auto user = this->user();
  if (!user) {
    LogError(LOG_QMF, "[{}] [FM] file manager not initialized", kTag);
    return BROWSE_NOT_AVAILABLE;
  }
  if (std::exchange(last_uid_, user->uid) != user->uid) {
    icons_.reset();  // another desktop may have other ones
    current_path_.clear();
  }
  switch (request.type()) {
    case QUERY_ROOT:
      current_path_.clear();
      return QueryRoot(*user);
    case QUERY_INFO:
      return QueryInfo(*user, Arguments(request));
    case QUERY_PATH_CHANGE:
      return QueryPathChange(*user, Arguments(request));
    case REQUEST_FILE_OPERATION:
      return QueryFileCommand(*user, request);
    case QUERY_FILE_TIME:
      return BROWSE_BAD_REQUEST;  // the times are in the listings
    case REQUEST_SEARCH:
      LogDebug(LOG_QMF, "[{}] FMT_REQUEST_SEARCH not supported", kTag);
      return BROWSE_NOT_AVAILABLE;
    default:
      LogError(LOG_QMF, "[{}] HandleDataMsg(): Unknown file request 0x{:x}", kTag, request.type());
      return BROWSE_NOT_AVAILABLE;
  }
}

void CFileMgr::SendAnswer(const DataChannelPacket& request, FileMgrResult result) {
  DataChannelPacket answer;
  answer.set_type(request.type() | kAnswer);
  answer.set_sub_code(result);
  answer.set_timestamp(request.timestamp());
  answer.set_packet_count(1);
  answer.set_packet_index(1);
  if (request.type() != QUERY_ROOT) {
    const auto data = Arguments(request).rest();
    answer.SetData(data.data(), std::min<size_t>(request.length(), data.size()));
  }
  answer.set_data_size(DataChannelPacket::kMaxData);
  answer.UpdateChecksum();
  if (answers_) answers_->send(answer.bytes().data(), DataChannelPacket::kSize);
}

FileMgrResult CFileMgr::QueryRoot(const UserAccount& user) {
  std::vector<PlaceRecord> volumes, folders;
  {
    const UserRights rights(user);
    if (!rights) return BROWSE_NOT_AVAILABLE;
    volumes = GetVolumes(user);
    folders = GetUserFolders(user);
  }
  if (!icons_) icons_ = std::make_unique<IconManager>();
  std::set<uint16_t> icons;
  const std::string listing = ListingFile::Root(GetHostName(), volumes, folders, *icons_, icons);
  return PushListing("ROOT.DAT", listing, icons);
}

FileMgrResult CFileMgr::QueryInfo(const UserAccount& user, ByteReader arguments) {
  current_path_.clear();
  if (const uint8_t kind = arguments.U8(); kind != kListFolder) {
    LogError(LOG_QMF, "[{}] [FM] Query_Info, request type {} not supported", kTag, kind);
    return BROWSE_BAD_REQUEST;
  }
  arguments.Skip(7);
  const size_t first = arguments.U16Le(), count = arguments.U16Le();

  std::vector<ListingFile::Item> items;
  {
    const UserRights rights(user);
    const auto folder = rights ? EnterFolder(arguments) : std::nullopt;
    if (!folder) return BROWSE_BAD_PATH;
    const auto entries = folder->List(show_hidden_, FileIndexTable::kMostListed);
    if (entries.empty()) return BROWSE_NOT_AVAILABLE;
    if (first >= entries.size()) return BROWSE_BAD_REQUEST;
    const size_t end = count == 0 ? entries.size() : std::min(first + count, entries.size());
    file_index_.BeginListing();
    for (size_t i = 0; i < entries.size(); ++i) {
      const uint16_t index = file_index_.GetFileIndex(JoinPath(current_path_, entries[i].name));
      if (i >= first && i < end)
        items.push_back({entries[i], index, folder->ContentType(entries[i])});
    }
  }
  if (!icons_) icons_ = std::make_unique<IconManager>();
  std::set<uint16_t> icons;
  const std::string listing = ListingFile::Info(current_path_, items, *icons_, icons);
  return PushListing("INFO.DAT", listing, icons);
}

FileMgrResult CFileMgr::QueryPathChange(const UserAccount& user, ByteReader arguments) {
  current_path_.clear();
  const UserRights rights(user);
  return rights && EnterFolder(arguments) ? BROWSE_DONE : BROWSE_FAILED;
}

std::optional<Folder> CFileMgr::EnterFolder(ByteReader arguments) {
  const size_t space = arguments.left();
  const std::string path = arguments.Text();
  // One without its NUL was cut, and would be another folder.
  auto folder = path.starts_with('/') && path.size() < space ? Folder::Open(path) : std::nullopt;
  if (!folder) {
    LogError(LOG_QMF, "[{}] [FM] '{}' is no folder that the user may enter", kTag, path);
    return std::nullopt;
  }
  current_path_ = path;
  current_folder_ = folder->identity();
  return folder;
}

std::optional<Folder> CFileMgr::OpenFolder(const std::string& path) const {
  auto folder = Folder::Open(path);
  // As the paths of its files begin.
  const std::string current = SplitPath(JoinPath(current_path_, "")).first;
  const bool is_current = path == current || path == current_path_;
  if (!folder || !is_current || folder->identity() == current_folder_) return folder;
  LogError(LOG_QMF, "[{}] [FM] Another folder has taken the place of {}", kTag, path);
  errno = ESTALE;
  return std::nullopt;
}

const std::string* CFileMgr::FindFile(uint16_t index) const {
  const std::string* path = file_index_.Find(index);
  if (!path || !file_index_.IsAmbiguous(index)) return path;
  return *path == JoinPath(current_path_, SplitPath(*path).second) ? path : nullptr;
}

FileMgrResult CFileMgr::PushListing(const char* name, const std::string& listing,
                                    const std::set<uint16_t>& icons) {
  const std::string path = WriteItemFile(name, listing);
  if (path.empty()) return BROWSE_IO_ERROR;
  const std::string pictures =
      icons.empty() ? "" : WriteItemFile("ICN.DAT", ListingFile::Icons(*icons_, icons));
  if (!pictures.empty()) {
    // Items travel side by side, and the viewer needs these first.
    const auto progress = std::make_shared<std::atomic<uint8_t>>(0);
    items_->push(pictures, progress);
    const auto deadline = steady_clock::now() + kIconLimit;
    while (*progress < 100 && steady_clock::now() < deadline)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  items_->push(path, nullptr);
  return BROWSE_DONE;
}

FileMgrResult CFileMgr::QueryFileCommand(const UserAccount& user,
                                         const DataChannelPacket& request) {
  ByteReader arguments = Arguments(request);
  const uint16_t command = arguments.U16Le(), index = arguments.U16Le(), count = arguments.U16Le();
  arguments.Skip(kOperationHeader - 6);
  if (current_path_.empty() && command != COMMAND_UPLOAD) {
    LogError(LOG_QMF, "[{}] [FM] Query_FileCommand, null path", kTag);
    return BROWSE_BAD_PATH;
  }
  const UserRights rights(user);
  if (!rights) return BROWSE_FAILED;
  switch (command) {
    case COMMAND_DELETE: {
      ByteReader sent(request.data());  // what follows is no index 0
      sent.Skip(kOperationHeader);
      return Delete(count, sent);
    }
    case COMMAND_RENAME:
      return Rename(index, ReadName(arguments));
    case COMMAND_NEW_FOLDER:
      return MakeFolder(ReadName(arguments));
    default:
      LogError(LOG_QMF, "[{}] File operation: 0x{:x} is not supported", kTag, command);
      return BROWSE_BAD_REQUEST;
  }
}

FileMgrResult CFileMgr::MakeFolder(const std::string& name) {
  if (!IsValidFileName(name)) return BROWSE_BAD_NAME;
  const auto folder = OpenFolder(current_path_);
  if (!folder) return BROWSE_FAILED;
  if (folder->MakeFolder(name)) {
    LogInfo(LOG_QMF, "[{}] Created folder '{}'", kTag, JoinPath(current_path_, name));
    return BROWSE_DONE;
  }
  const int error = errno;
  LogError(LOG_QMF, "[{}] [FM] ReqCmmd_NewFolder, failed to create folder {}: {}", kTag,
           JoinPath(current_path_, name), ErrnoToString(error));
  return error == EEXIST ? BROWSE_EXISTS : BROWSE_FAILED;
}

FileMgrResult CFileMgr::Rename(uint16_t index, const std::string& new_name) {
  const std::string* path = FindFile(index);
  if (!path) {
    LogError(LOG_QMF, "[{}] [FM] ReqCmmd_Rename, file with seq = {} does not exist", kTag, index);
    return BROWSE_BAD_REQUEST;
  }
  if (!IsValidFileName(new_name)) return BROWSE_BAD_NAME;
  const auto [old_folder, old_name] = SplitPath(*path);
  const auto from = OpenFolder(old_folder), to = OpenFolder(current_path_);
  if (from && to && from->Rename(old_name, *to, new_name)) {
    LogInfo(LOG_QMF, "[{}] Renamed '{}' to '{}'", kTag, *path, JoinPath(current_path_, new_name));
    return BROWSE_DONE;
  }
  LogError(LOG_QMF, "[{}] [FM] ReqCmmd_Rename, failed to rename {} to {}: {}", kTag, *path,
           new_name, ErrnoToString(errno));
  return BROWSE_FAILED;
}

FileMgrResult CFileMgr::Delete(size_t count, ByteReader indexes) {
  FileMgrResult result = BROWSE_DONE;
  for (; count > 0; --count) {
    const uint16_t index = indexes.U16Le();
    const std::string* path = indexes.ok() ? FindFile(index) : nullptr;
    if (!path) {
      LogError(LOG_QMF, "[{}] [FM] ReqCmmd_Delete, File with sequence ({}) does not exist", kTag,
               index);
      result = BROWSE_FAILED;
      if (indexes.ok()) continue;
      break;
    }
    const auto [folder_path, name] = SplitPath(*path);
    const auto folder = OpenFolder(folder_path);
    if (folder && folder->Remove(name)) {
      LogInfo(LOG_QMF, "[{}] Removed '{}'", kTag, *path);
      continue;
    }
    LogError(LOG_QMF, "[{}] {}: {}", kTag, *path, ErrnoToString(errno));
    result = BROWSE_FAILED;
  }
  return result;
}
