#include "printing/finished_documents.h"

#include <sys/stat.h>

#include <filesystem>
#include <utility>

#include "base/logger.h"
#include "printing/pdf_folder.h"
#include "printing/print_queue.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "PrintMgr";
constexpr std::string_view kCreated = "output filename created: ";
constexpr std::string_view kFinished = "PDF creation successfully finished";
constexpr size_t kLongestLine = 1 << 16;

/// 0 when there is no such file.
ino_t Inode(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_ino : 0;
}

}  // namespace

PrintLog::PrintLog(std::string path) : path_(std::move(path)), inode_(Inode(path_)) {
  if (inode_ == 0) return;
  file_.open(path_);
  file_.seekg(0, std::ios::end);
}

bool PrintLog::exists() const { return Inode(path_) != 0; }

std::vector<std::string> PrintLog::Poll(const std::string& folder) {
  std::vector<std::string> documents;
  ReadLines(folder, &documents);
  const ino_t inode = Inode(path_);
  if (inode == 0 || inode == inode_) return documents;
  inode_ = inode;
  line_.clear();
  file_ = std::ifstream(path_);
  ReadLines(folder, &documents);
  return documents;
}

void PrintLog::ReadLines(const std::string& folder, std::vector<std::string>* documents) {
  file_.clear();
  for (char c; file_.get(c);) {
    if (c != '\n') {
      if (line_.size() < kLongestLine) line_ += c;
      continue;
    }
    // "Fri Dec 25 21:32:41 2026  [DEBUG] text": what somebody prints can have any title, and some
    // of the texts repeat it.
    std::string line = std::exchange(line_, "");
    const size_t end = line.find("] ");
    if (end == line.npos) continue;  // the rest of such a title
    line.erase(0, end + 2);
    if (line.starts_with(kCreated)) {
      if (!pending_.empty()) {
        LogError(LOG_QMF,
                 "[{}] Previous print file processing did not complete successfully, filename: {}",
                 kTag, pending_);
      }
      pending_ = line.substr(kCreated.size());
      LogInfo(LOG_QMF, "[{}] Printer log get output filename: {}", kTag, pending_);
    }
    if (line.starts_with(kFinished) && !pending_.empty())
      documents->push_back(folder + "/" +
                           fs::path(std::exchange(pending_, "")).filename().string());
  }
}

PrintedJobs::PrintedJobs() : start_(time(nullptr)) {
  for (const auto& job : PrintQueue::CompletedJobs()) known_.insert(job.id);
}

std::vector<std::string> PrintedJobs::Poll(const std::string& folder) {
  std::vector<std::string> documents;
  std::set<int> listed;
  for (const auto& job : PrintQueue::CompletedJobs()) {
    listed.insert(job.id);
    if (known_.contains(job.id) || job.completed < start_) continue;
    LogInfo(LOG_QMF, "[{}] Get printer completed job, id: {}, title: {}, completed time: {}", kTag,
            job.id, job.title, job.completed);
    std::string path = FindJobPdf(folder, job.id, job.completed);
    if (path.empty()) {
      LogError(LOG_QMF, "[{}] Completed PDF file cannot be found, job id: {}, completed time: {}",
               kTag, job.id, job.completed);
      continue;
    }
    documents.push_back(std::move(path));
  }
  if (!listed.empty()) known_ = std::move(listed);
  return documents;
}
