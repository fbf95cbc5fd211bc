#pragma once

#include <sys/types.h>

#include <ctime>
#include <fstream>
#include <set>
#include <string>
#include <vector>

/// Two ways to learn which documents cups-pdf has finished. Both count from their construction on,
/// which may come before the queue exists.

/// Reads the log that cups-pdf keeps of one queue, also when it is rotated.
class PrintLog {
 public:
  explicit PrintLog(std::string path);
  bool exists() const;
  /// The documents since the last call, as full paths. Who prints can write whole lines of the log,
  /// so it only tells their names: they lie in `folder`.
  std::vector<std::string> Poll(const std::string& folder);

 private:
  void ReadLines(const std::string& folder, std::vector<std::string>* documents);

  const std::string path_;
  std::ifstream file_;
  ino_t inode_ = 0;
  std::string line_;     // the last one may still grow
  std::string pending_;  // begun, but not finished
};

/// Asks CUPS which jobs are complete, and looks for their documents in a folder.
class PrintedJobs {
 public:
  PrintedJobs();
  std::vector<std::string> Poll(const std::string& folder);

 private:
  const time_t start_;
  std::set<int> known_;  // jobs of the last list; CUPS forgets the oldest ones
};
