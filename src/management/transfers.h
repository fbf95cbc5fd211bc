#pragma once

#include <cstdint>
#include <string>

/// What the web server of an order's address said.
struct Transfer {
  int exit_code = 2;  // curl's; 2 when it was not even asked
  uint32_t http_status = 0;
  std::string error;

  bool Ok() const { return exit_code == 0 && http_status == 200; }
};
inline constexpr int kPartialFile = 18;  // codes of curl
inline constexpr int kWriteError = 23;

/// The size that the server announces, or 0.
uint64_t GetRemoteFileSize(const std::string& url);

/// Replaces what is in the open file, whoever it belongs to.
Transfer DownloadFile(const std::string& url, int file);

Transfer UploadFile(const std::string& url, const std::string& path);
