#include "printing/pdf_folder.h"

#include <strings.h>
#include <sys/stat.h>

#include <cctype>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <vector>

#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"
#include "base/within.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "PrintMgr";
constexpr time_t kNear = 3;  // seconds

bool ReplaceAll(std::string* text, const std::string& key, const std::string& value) {
  bool replaced = false;
  for (size_t at = text->find(key); at != text->npos; at = text->find(key, at + value.size())) {
    text->replace(at, key.size(), value);
    replaced = true;
  }
  return replaced;
}

/// The text within double quotes of a shell, which fills in its variables and nothing else.
std::string QuoteButVariables(const std::string& text) {
  std::string quoted = "\"";
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '$') {
      const bool braces = text.compare(i + 1, 1, "{") == 0;
      const size_t begin = i + 1 + braces;
      size_t end = begin;
      while (end < text.size() &&
             (std::isalnum(static_cast<unsigned char>(text[end])) || text[end] == '_'))
        ++end;
      if (end > begin && (!braces || text.compare(end, 1, "}") == 0)) {
        quoted += "${" + text.substr(begin, end - begin) + "}";
        i = end - 1 + braces;
        continue;
      }
    }
    if (c == '$' || c == '"' || c == '\\' || c == '`') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

std::string ExpandOutputDir(std::string text, const Systemd::Session& user) {
  if (user.user.empty() || user.home.empty()) return "";
  bool replaced = false;
  if (text.find("${DESKTOP}") != text.npos) {  // else a home that hangs would matter too
    std::string desktop = GetXdgUserDir(user.home, "DESKTOP");
    if (desktop.empty()) desktop = user.home + "/Desktop";
    replaced = ReplaceAll(&text, "${DESKTOP}", desktop);
  }
  replaced |= ReplaceAll(&text, "${HOME}", user.home);
  replaced |= ReplaceAll(&text, "${USER}", user.user);
  if (replaced || text.find('$') == text.npos) return text;

  std::vector<std::string> lines;
  if (SystemFull("runuser", {"-l", user.user, "-c", "echo " + QuoteButVariables(text)}, "",
                 &lines) != 0) {
    LogError(LOG_QMF, "[{}] Runuser cmd failed", kTag);
    return "";
  }
  if (lines.empty()) return "";
  LogInfo(LOG_QMF, "[{}] Cmd runuser, dir: {}", kTag, lines[0]);
  return lines[0];
}

bool NamesJob(const std::string& file, const std::string& label) {
  for (size_t at = file.find(label); at != file.npos; at = file.find(label, at + 1)) {
    const size_t end = at + label.size();
    if (end == file.size() || !std::isdigit(static_cast<unsigned char>(file[end]))) return true;
  }
  return false;
}

}  // namespace

std::string FindPdfFolder(const Systemd::Session& user, const std::string& configuration) {
  std::string out = "/var/spool/cups-pdf/${USER}";  // where cups-pdf is not told otherwise
  std::ifstream file(configuration);
  for (std::string line; std::getline(file, line);) {
    while (!line.empty() && line.back() == '\r') line.pop_back();
    // As cups-pdf reads it: with any blanks before and behind a key of any case.
    std::istringstream setting(line);
    std::string key, value;
    if (setting >> key && strcasecmp(key.c_str(), "Out") == 0 &&
        std::getline(setting >> std::ws, value))
      out = value;
  }
  // The user's login shell, or the disk with his files, may hang.
  const std::string folder = Within(std::chrono::seconds(10), user.uid, "folder of documents",
                                    [=] { return ExpandOutputDir(out, user); });
  LogInfo(LOG_QMF, "[{}] The expected printer output dir: {}", kTag, folder);
  return folder;
}

std::string FindJobPdf(const std::string& folder, int job, time_t completed) {
  const std::string label = "job_" + std::to_string(job);
  std::string by_time;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string path = entry->path();
    struct stat status;
    if (lstat(path.c_str(), &status) != 0 || std::abs(status.st_mtime - completed) >= kNear)
      continue;
    const std::string name = entry->path().filename();
    if (NamesJob(name, label)) return path;
    if (name.ends_with(".pdf") && name.find("job_") == name.npos) by_time = path;
  }
  return by_time;
}
