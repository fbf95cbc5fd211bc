#include "dragdrop/upload_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <ranges>

#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "DragDrop";
constexpr auto kIdleLimit = std::chrono::seconds(30);
constexpr auto kCopiedLimit = std::chrono::seconds(3);
constexpr size_t kMostEntries = 1 << 20;  // a viewer could name folders without end

/// A file that ends with its descriptor. Not in /tmp or the runtime directory: both may lie in
/// memory, and the viewer's files may be large.
UniqueFd MakeNamelessFile() {
  char path[] = "/var/tmp/quillmerefuse.XXXXXX";
  UniqueFd file(mkostemp(path, O_CLOEXEC));
  if (file) unlink(path);
  return file;
}

/// The components of a path that leads to something below its root; else none, as for one that
/// programs could not open.
std::vector<std::string> SplitName(const std::string& path) {
  std::vector<std::string> parts;
  if (path.size() >= PATH_MAX) return {};
  for (size_t begin = 0; begin <= path.size();) {
    const size_t end = std::min(path.find('/', begin), path.size());
    const std::string part = path.substr(begin, end - begin);
    if (part.empty() || part.size() > NAME_MAX || part == "." || part == ".." ||
        part.find('\0') != std::string::npos)
      return {};
    parts.push_back(part);
    begin = end + 1;
  }
  return parts;
}

}  // namespace

void ByteRanges::Add(uint64_t begin, uint64_t end) {
  auto next = ranges_.upper_bound(begin);
  if (next != ranges_.begin()) {
    const auto previous = std::prev(next);
    if (previous->second >= begin) {
      begin = previous->first;
      end = std::max(end, previous->second);
      next = ranges_.erase(previous);
    }
  }
  while (next != ranges_.end() && next->first <= end) {
    end = std::max(end, next->second);
    next = ranges_.erase(next);
  }
  ranges_.emplace(begin, end);
}

bool ByteRanges::Cover(uint64_t begin, uint64_t end) const {
  if (begin >= end) return true;
  const auto next = ranges_.upper_bound(begin);
  return next != ranges_.begin() && std::prev(next)->second >= end;
}

bool UploadFiles::Add(Info info) {
  const auto parts = SplitName(info.name);
  std::lock_guard lock(mutex_);
  if (parts.empty() || nodes_.size() + parts.size() > kMostEntries) return false;
  Entry at = 0;
  for (const std::string& part : parts) {
    if (!nodes_[at].info.is_folder) return false;
    const auto [child, added] = nodes_[at].children.try_emplace(part, nodes_.size());
    at = child->second;
    if (added) nodes_.emplace_back().info.is_folder = true;
  }
  Node& node = nodes_[at];
  if (info.is_folder || !node.children.empty()) return info.is_folder == node.info.is_folder;
  if (node.info.size > 0) --unread_;
  if (info.size > 0) ++unread_;
  node.info = std::move(info);
  return true;
}

std::vector<std::string> UploadFiles::TopLevel() const {
  std::lock_guard lock(mutex_);
  std::vector<std::string> names;
  for (const auto& [name, entry] : nodes_[0].children) names.push_back(name);
  return names;
}

std::optional<UploadFiles::Entry> UploadFiles::Find(Entry folder, const std::string& name) const {
  std::lock_guard lock(mutex_);
  const auto& children = nodes_[folder].children;
  const auto found = children.find(name);
  return found == children.end() ? std::nullopt : std::optional(found->second);
}

UploadFiles::Info UploadFiles::Get(Entry entry) const {
  std::lock_guard lock(mutex_);
  return nodes_[entry].info;
}

std::vector<std::pair<std::string, UploadFiles::Entry>> UploadFiles::List(Entry folder,
                                                                          size_t first,
                                                                          size_t most) const {
  std::lock_guard lock(mutex_);
  std::vector<std::pair<std::string, Entry>> list;
  for (const auto& child :
       nodes_[folder].children | std::views::drop(first) | std::views::take(most))
    list.emplace_back(child);
  return list;
}

UploadFiles::ReadState UploadFiles::Read(Entry entry, uint64_t offset, size_t size,
                                         std::string* data) {
  std::unique_lock lock(mutex_);
  Node& node = nodes_[entry];
  const uint64_t end = std::min(offset + size, node.info.size);
  data->clear();
  if (offset >= end) return ReadState::Done;
  if (node.failed) return ReadState::Failed;
  if (!node.requested) {
    DropReadFiles();
    node.requested = true;
    Extend();
    const Info info = node.info;
    lock.unlock();
    wanted_(info);
    return ReadState::Waiting;
  }
  if (!node.written.Cover(offset, end)) return ReadState::Waiting;

  data->resize(end - offset);
  const ssize_t count =
      pread(node.content.get(), data->data(), data->size(), static_cast<off_t>(offset));
  if (count != static_cast<ssize_t>(data->size())) return ReadState::Failed;
  node.read_since_start += data->size();
  if (end == node.info.size && node.read_since_start >= end && node.written.Cover(0, end))
    SetReadToEnd(entry, true);
  Extend();
  return ReadState::Done;
}

void UploadFiles::Open(Entry entry) {
  std::lock_guard lock(mutex_);
  Node& node = nodes_[entry];
  if (!std::exchange(node.failed, false)) return;
  node.requested = false;
}

void UploadFiles::BeginRead(Entry entry, bool copies) {
  std::lock_guard lock(mutex_);
  Node& node = nodes_[entry];
  copying_ = copies;
  node.read_since_start = 0;
  SetReadToEnd(entry, false);
}

void UploadFiles::SetReadToEnd(Entry entry, bool value) {
  if (std::exchange(nodes_[entry].read_to_end, value) == value) return;
  if (value) {
    --unread_;
    read_files_.push_back(entry);
  } else {
    ++unread_;
    std::erase(read_files_, entry);
  }
}

/// Whoever reads such a file once more has it sent again.
void UploadFiles::DropReadFiles() {
  for (const Entry entry : read_files_) {
    Node& node = nodes_[entry];
    node.content.reset();
    node.written.Clear();
    node.upload_id.clear();
    node.upload = 0;
    node.requested = false;
  }
  read_files_.clear();
}

void UploadFiles::BindUpload(const std::string& id, uint64_t size, const std::string& name) {
  std::lock_guard lock(mutex_);
  const auto entry = FindPath(name);
  if (!entry || nodes_[*entry].info.is_folder) return;
  Node& node = nodes_[*entry];
  node.upload_id = id;
  node.upload = ++uploads_;
  // Programs know the size that was announced, and would take a part for the whole.
  node.failed = false;
  if (size == node.info.size) return;
  node.Fail();
  LogError(LOG_QMF, "[{}] {} has {} bytes in place of {}", kTag, name, size, node.info.size);
}

std::optional<UploadFiles::Entry> UploadFiles::FindPath(const std::string& path) const {
  Entry at = 0;
  for (const std::string& part : SplitName(path)) {
    const auto child = nodes_[at].children.find(part);
    if (child == nodes_[at].children.end()) return {};
    at = child->second;
  }
  return at;
}

std::optional<UploadFiles::Upload> UploadFiles::FindUpload(Entry folder,
                                                           const std::string& id) const {
  std::lock_guard lock(mutex_);
  for (const auto& [name, entry] : nodes_[folder].children)
    if (nodes_[entry].upload_id == id) return Upload{entry, nodes_[entry].upload};
  return {};
}

int UploadFiles::Write(Entry entry, uint64_t offset, const void* data, size_t size) {
  std::lock_guard lock(mutex_);
  Node& node = nodes_[entry];
  if (node.failed || offset > node.info.size || size > node.info.size - offset) return EIO;
  if (!node.content) node.content = MakeNamelessFile();
  const auto* bytes = static_cast<const char*>(data);
  for (size_t done = 0; done < size;) {
    const ssize_t put =
        pwrite(node.content.get(), bytes + done, size - done, static_cast<off_t>(offset + done));
    if (put <= 0) {
      const int error = put < 0 ? errno : EIO;
      LogError(LOG_QMF, "[{}] {} cannot be stored: {}", kTag, node.info.name, ErrnoToString(error));
      node.Fail();
      return error;
    }
    done += static_cast<size_t>(put);
  }
  node.written.Add(offset, offset + size);
  Extend();
  return 0;
}

void UploadFiles::EndUpload(const Upload& upload) {
  std::lock_guard lock(mutex_);
  Node& node = nodes_[upload.entry];
  if (node.upload == upload.number && !node.written.Cover(0, node.info.size)) node.Fail();
}

void UploadFiles::Extend() { deadline_ = Clock::now() + (IsCopied() ? kCopiedLimit : kIdleLimit); }

UploadFiles::Clock::time_point UploadFiles::deadline(Clock::time_point last_receive) const {
  std::lock_guard lock(mutex_);
  return IsCopied() ? deadline_ : std::max(deadline_, last_receive + kIdleLimit);
}

void UploadFiles::set_deadline(Clock::time_point deadline) {
  std::lock_guard lock(mutex_);
  deadline_ = deadline;
}
