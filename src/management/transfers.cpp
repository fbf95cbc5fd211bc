#include "management/transfers.h"

#include <unistd.h>

#include <charconv>
#include <sstream>

#include "backend/curl_command.h"
#include "base/text.h"

namespace {

// A transfer may take long, but not without moving.
constexpr char kStallLimit[] = "--speed-limit 1 --speed-time 60";

Transfer Run(CurlCommand& curl) {
  curl.HideQuery();
  Transfer transfer;
  std::string response;
  transfer.exit_code = curl.Run(transfer.error, transfer.http_status, response);
  return transfer;
}

}  // namespace

uint64_t GetRemoteFileSize(const std::string& url) {
  if (url.empty()) return 0;
  CurlCommand curl;
  curl.SetUrl(url);
  curl.HideQuery();
  curl.SetOptions({"--head --location --request HEAD --max-time 60"});
  std::string error, response;
  uint32_t http_status = 0;
  curl.Run(error, http_status, response);

  constexpr std::string_view name = "content-length:";
  std::istringstream lines(response);
  for (std::string line; std::getline(lines, line);) {
    if (!LowerCase(line).starts_with(name)) continue;
    const size_t begin = std::min(line.find_first_not_of(" \t", name.size()), line.size());
    uint64_t size = 0;
    std::from_chars(line.data() + begin, line.data() + line.size(), size);
    return size;
  }
  return 0;
}

Transfer DownloadFile(const std::string& url, int file) {
  if (url.empty() || ftruncate(file, 0) != 0 || lseek(file, 0, SEEK_SET) != 0) return {};
  CurlCommand curl;
  curl.SetUrl(url);
  curl.SetOutput(file);
  curl.SetOptions({kStallLimit});
  return Run(curl);
}

Transfer UploadFile(const std::string& url, const std::string& path) {
  if (url.empty() || path.empty()) return {};
  CurlCommand curl;
  curl.SetUrl(url);
  curl.SetMethod(CurlCommand::PUT);
  curl.SetOptions({"--data-binary " + ShellQuote("@" + path), kStallLimit});
  return Run(curl);
}
