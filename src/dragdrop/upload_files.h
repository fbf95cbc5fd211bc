#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/unique_fd.h"

/// The parts of a file that have arrived.
class ByteRanges {
 public:
  void Add(uint64_t begin, uint64_t end);
  bool Cover(uint64_t begin, uint64_t end) const;
  void Clear() { ranges_.clear(); }

 private:
  std::map<uint64_t, uint64_t> ranges_;  // begin -> end, none touches another
};

/// The files of one drag or copy from the viewer: what the desktop's programs see of them before
/// their content is there, and the content as it arrives.
///
/// A file's content is asked for when a program first reads it. It then comes as an ordinary
/// upload, and goes into a file without a name, which nobody else can reach. Once a program has
/// read it to its end, it is let go when the next file is begun.
///
/// Any thread may call any method. Entries have numbers, 0 is the folder that holds all.
class UploadFiles {
 public:
  using Clock = std::chrono::steady_clock;
  using Entry = size_t;

  struct Info {
    std::string name;  // a file's path below the root
    std::string client_path;
    uint64_t size = 0;
    bool is_folder = false;
  };

  /// `wanted` is called for each file that a program begins to read, on that thread.
  explicit UploadFiles(std::function<void(const Info&)> wanted) : wanted_(std::move(wanted)) {
    nodes_.emplace_back().info.is_folder = true;
  }

  /// Adds a file or folder with the folders above it, in place of one of that name. False, and
  /// nothing is added, for a name that leads out of the root or through a file.
  bool Add(Info info);
  /// The entries directly below the root.
  std::vector<std::string> TopLevel() const;

  std::optional<Entry> Find(Entry folder, const std::string& name) const;
  Info Get(Entry entry) const;
  /// In a fixed order, at most `most` of them.
  std::vector<std::pair<std::string, Entry>> List(Entry folder, size_t first, size_t most) const;

  enum class ReadState { Done, Waiting, Failed };
  /// Reads what is there of the range. Waiting: a part of it is still to come.
  ReadState Read(Entry entry, uint64_t offset, size_t size, std::string* data);
  /// What has failed before may go better now.
  void Open(Entry entry);
  /// A program begins at the file's start. `copies`: it only takes a copy, once.
  void BeginRead(Entry entry, bool copies);

  /// An upload has begun for the file of that name. Its writer opens a file with the name `id`
  /// beside it.
  void BindUpload(const std::string& id, uint64_t size, const std::string& name);
  struct Upload {
    Entry entry;
    uint64_t number;
  };
  std::optional<Upload> FindUpload(Entry folder, const std::string& id) const;
  /// 0 or an errno value, after which nobody can read the file.
  int Write(Entry entry, uint64_t offset, const void* data, size_t size);
  /// The writer has closed its file: what is missing now will not come.
  void EndUpload(const Upload& upload);

  /// When nobody will need the files any more, as it looks now. `last_receive`: when a part of
  /// any came, which may be too little to be written yet.
  Clock::time_point deadline(Clock::time_point last_receive) const;
  void set_deadline(Clock::time_point deadline);

 private:
  struct Node {
    Info info;
    std::map<std::string, Entry> children;
    std::string upload_id;
    uint64_t upload = 0;  // the number of the last one
    UniqueFd content;
    ByteRanges written;
    uint64_t read_since_start = 0;
    bool requested = false;
    bool failed = false;
    bool read_to_end = false;

    /// Nobody gets what has arrived, and the disk may be full.
    void Fail() {
      failed = true;
      content.reset();
      written.Clear();
    }
  };

  // Called with mutex_ held.
  std::optional<Entry> FindPath(const std::string& path) const;
  void SetReadToEnd(Entry entry, bool value);
  void DropReadFiles();
  bool IsCopied() const { return copying_ && unread_ == 0; }
  void Extend();

  const std::function<void(const Info&)> wanted_;

  mutable std::mutex mutex_;  // guards all below
  std::vector<Node> nodes_;
  uint64_t uploads_ = 0;
  std::vector<Entry> read_files_;  // whose content may go
  size_t unread_ = 0;              // files that no program has read to the end
  bool copying_ = false;           // the last reader only takes copies
  Clock::time_point deadline_ = Clock::time_point::max();
};
