/*
 * Keeps the state of unfinished transfers in a map, by channel and then by timestamp, and mirrors
 * it in text files. Save takes a snapshot from the transfer; the channel's log is written only
 * when the record is new, the small progress file each time. Load goes the other way: it parses a
 * log, completes each record from its progress file and merges the result into the map, from which
 * Restore hands a record to a transfer with the same channel and timestamp. Remove drops a record
 * together with its files. One mutex covers the map, and Load takes it only for the merge.
 */
#include "datachannel/item_trans_log.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <functional>
#include <string_view>
#include <utility>

#include "base/unique_fd.h"
#include "datachannel/item_transfer.h"

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

std::string ProgressFileName(const std::string& dir, uint32_t timestamp) {
  return fmt::format("{}{:08X}.tr", dir, timestamp);
}

/// Replaces the file. The directory may be a user's: nothing that lies there is written through.
bool WriteTextFile(const std::string& path, const std::string& text) {
  // The old file has to go first, because O_EXCL refuses whatever exists at the path, links
  // included.
  DeleteFileIfExists(path);
  const UniqueFd file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  return file && write(file.get(), text.data(), text.size()) == static_cast<ssize_t>(text.size());
}

/// Calls `line` for each line of a file that has the byte-order mark. False: not opened.
bool ReadLines(const std::string& path, const std::function<void(std::string_view)>& line) {
  std::ifstream file(path, std::ios::binary);
  if (!file) return false;
  std::string mark(kByteOrderMark.size(), '\0');
  // A file that is too short or begins otherwise yields no lines but still counts as opened.
  if (!file.read(mark.data(), static_cast<std::streamsize>(mark.size())) || mark != kByteOrderMark)
    return true;
  for (std::string text; std::getline(file, text);) {
    while (text.ends_with('\r')) text.pop_back();
    line(text);
  }
  return true;
}

// Text without leading digits gives 0; no error is reported.
uint32_t ToNumber(const std::string& text) {
  return static_cast<uint32_t>(std::strtoul(text.c_str(), nullptr, 10));
}

// Only the given separator is dropped, so "FileName=a=b" split at its first "=" gives "FileName"
// and "a=b". A separator at the very end gives an empty second part.
std::pair<std::string, std::string> SplitAt(std::string_view line, size_t separator) {
  return {std::string(line.substr(0, separator)), std::string(line.substr(separator + 1))};
}

// Sets the fields that a progress file may change. For other keys it returns false: SetField then
// tries its own, while ReadProgress drops the line.
bool SetProgressField(TransLogEntry& entry, const std::string& key, const std::string& value) {
  if (key == "MD5")
    entry.id = value;
  else if (key == "Idx")
    entry.packet_index = ToNumber(value);
  else if (key == "LPkt")
    entry.missing = value;
  else
    return false;
  return true;
}

void SetField(TransLogEntry& entry, const std::string& key, const std::string& value) {
  if (SetProgressField(entry, key, value)) return;
  if (key == "FileName") entry.name = value;
  if (key == "Size") entry.size = ToNumber(value);
  if (key == "TPkt") entry.packet_count = ToNumber(value);
  if (key == "Path") {
    // The first path ends in "/", and may hold a comma itself.
    size_t comma = value.find("/,");
    // "/a,b/,/c" is split after "/a,b/", not at the first comma. With no comma at all, both paths
    // become the whole value.
    comma = comma == value.npos ? value.find(',') : comma + 1;
    entry.dir = value.substr(0, comma);
    entry.second_path = comma == value.npos ? value : value.substr(comma + 1);
  }
}

}  // namespace

CItemTransLog::CItemTransLog(std::string work_dir) : work_dir_(std::move(work_dir)) {}

std::string CItemTransLog::LogFileName(uint16_t channel) const {
  return fmt::format("{}TransLog{:02X}.dat", work_dir_, channel);
}

int CItemTransLog::Save(const CItemTransfer& transfer) {
  // Record reads the transfer without a lock, so no thread of the transfer may be running when
  // Save is called.
  TransLogEntry entry = transfer.Record();
  // A line break in a name would add lines of the peer's own to the file.
  if ((entry.name + entry.dir + entry.second_path).find_first_of("\r\n") != std::string::npos)
    return -3;

  std::lock_guard lock(mutex_);
  Group& group = groups_[transfer.channel()];
  // An existing record is left as it is, and only the two progress fields are updated below. The
  // log holds neither of them, so it need not be written again. The entry is passed as a copy
  // because its list is still moved from afterwards.
  const auto [record, added] = group.try_emplace(entry.timestamp, entry);
  if (added) {
    WriteLog(transfer.channel(), group);
  } else {
    record->second.packet_index = entry.packet_index;
    record->second.missing = std::move(entry.missing);
  }
  return WriteProgress(record->second);
}

int CItemTransLog::Remove(const CItemTransfer& transfer) {
  std::lock_guard lock(mutex_);
  const auto group = groups_.find(transfer.channel());
  if (group == groups_.end()) return -2;
  const auto record = group->second.find(transfer.timestamp());
  if (record == group->second.end()) return -2;

  // The file's path comes from the record, so it is deleted before the record is erased.
  DeleteFileIfExists(ProgressFileName(record->second.dir, record->first));
  group->second.erase(record);
  if (group->second.empty()) {
    DeleteFileIfExists(LogFileName(group->first));
    groups_.erase(group);
  } else {
    WriteLog(group->first, group->second);
  }
  return 0;
}

int CItemTransLog::Restore(CItemTransfer& transfer) {
  std::lock_guard lock(mutex_);
  const auto group = groups_.find(transfer.channel());
  if (group == groups_.end()) return -2;
  const auto record = group->second.find(transfer.timestamp());
  if (record == group->second.end()) return -2;
  transfer.Restore(record->second);
  return 0;
}

bool CItemTransLog::Load(uint16_t channel, const std::string& path) {
  Group loaded;
  // Stays valid while further sections are added, since a std::map does not move its elements.
  TransLogEntry* entry = nullptr;
  const bool opened = ReadLines(path, [&](std::string_view line) {
    if (line.size() >= 2 && line.front() == '[' && line.back() == ']') {
      const std::string section(line.substr(1, line.size() - 2));
      // "[13254599]" is read as hexadecimal, 0x13254599, just as WriteLog prints it.
      const auto timestamp = static_cast<uint32_t>(std::strtoul(section.c_str(), nullptr, 16));
      entry = &loaded[timestamp];
      entry->timestamp = timestamp;
      return;
    }
    const size_t equals = line.find('=');
    // Lines before the first section, such as "Sum=1", are skipped here.
    if (!entry || equals == line.npos || equals == 0) return;
    const auto [key, value] = SplitAt(line, equals);
    SetField(*entry, key, value);
  });
  if (loaded.empty()) return opened;

  // Has to wait until the whole log is parsed, because the progress file is found through the
  // directory in the Path line.
  for (auto& [timestamp, record] : loaded) ReadProgress(record);
  std::lock_guard lock(mutex_);
  // On equal timestamps merge keeps the record already in memory, so a log loaded late does not
  // set back newer progress.
  groups_[channel].merge(loaded);
  return true;
}

// The caller holds mutex_. The whole channel is written anew each time.
void CItemTransLog::WriteLog(uint16_t channel, const Group& group) const {
  std::string text = fmt::format("{}Sum={}\n", kByteOrderMark, group.size());
  for (const auto& [timestamp, entry] : group)
    text += fmt::format("[{:08X}]\nFileName={}\nSize={}\nPath={},{}\nMD5={}\nTPkt={}\n", timestamp,
                        entry.name, entry.size, entry.dir, entry.second_path, entry.id,
                        entry.packet_count);
  WriteTextFile(LogFileName(channel), text);
}

int CItemTransLog::WriteProgress(const TransLogEntry& entry) {
  std::string text =
      fmt::format("{}MD5={}\nIdx={}\n", kByteOrderMark, entry.id, entry.packet_index);
  if (!entry.missing.empty()) text += fmt::format("LPkt={}\n", entry.missing);
  return WriteTextFile(ProgressFileName(entry.dir, entry.timestamp), text) ? 0 : -3;
}

// Without a readable progress file the packet index stays 0, and ResendFrom then sends nothing.
void CItemTransLog::ReadProgress(TransLogEntry& entry) {
  // Lies beside the item, maybe in a user's directory: it tells the progress, never a path.
  ReadLines(ProgressFileName(entry.dir, entry.timestamp), [&entry](std::string_view line) {
    const size_t equals = line.find('=');
    if (equals == line.npos) return;
    const auto [key, value] = SplitAt(line, equals);
    SetProgressField(entry, key, value);
  });
}
