#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

class CItemTransfer;

/// How far the transfer of an item got.
struct TransLogEntry {
  uint32_t timestamp = 0;
  std::string name;
  std::string second_path;
  std::string dir;
  uint32_t size = 0;  // low 32 bits
  std::string id;     // 32 hexadecimal digits
  uint32_t packet_count = 0;
  uint32_t packet_index = 0;
  std::string missing;  // "3,7,"
};

/// Remembers cut-off transfers, in memory and in files, so that they can go on later.
///
/// Each channel number with records has a file "TransLog{channel, %02X}.dat" in the work
/// directory, and each record a file "{timestamp, %08X}.tr" beside its item, which alone is
/// rewritten as the transfer proceeds. Both start with a UTF-8 byte-order mark:
///
///   Sum=1                        MD5=(id)
///   [13254599]                   Idx=(packet index)
///   FileName=(name)              LPkt=3,7,
///   Size=(size)
///   Path=(dir),(second path)
///   MD5=(id)
///   TPkt=(packet count)
///
/// Any thread may call it.
class CItemTransLog {
 public:
  /// `work_dir` ends in "/".
  explicit CItemTransLog(std::string work_dir);

  /// 0; -3 when the record cannot be written.
  int Save(const CItemTransfer& transfer);
  /// 0; -2 when there is no record.
  int Remove(const CItemTransfer& transfer);
  /// Adds the records of a log file. False when it cannot be opened.
  bool Load(uint16_t channel, const std::string& path);
  /// Gives a transfer the state of its record. 0; -2 when there is none.
  int Restore(CItemTransfer& transfer);

  std::string LogFileName(uint16_t channel) const;

 private:
  using Group = std::map<uint32_t, TransLogEntry>;  // by timestamp

  void WriteLog(uint16_t channel, const Group& group) const;
  static int WriteProgress(const TransLogEntry& entry);
  static void ReadProgress(TransLogEntry& entry);

  const std::string work_dir_;
  std::mutex mutex_;  // guards groups_ and the files
  std::map<uint16_t, Group> groups_;
};
