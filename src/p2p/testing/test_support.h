#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

/// A directory that is removed with everything in it.
class TempDirectory {
 public:
  TempDirectory() {
    if (!mkdtemp(path_.data())) throw std::runtime_error("no temporary directory");
  }
  ~TempDirectory() {
    std::error_code error;
    std::filesystem::remove_all(path_, error);
  }
  const std::string& path() const { return path_; }

 private:
  std::string path_ = std::filesystem::temp_directory_path() / "p2p.XXXXXX";
};
