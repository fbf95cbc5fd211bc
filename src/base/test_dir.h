#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

/// For tests: an empty directory that goes with this object.
class TestDir {
 public:
  TestDir() {
    std::string path = std::filesystem::temp_directory_path() / "qm-test.XXXXXX";
    if (mkdtemp(path.data())) path_ = path;
  }
  ~TestDir() {
    std::error_code ignored;
    if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
  }
  TestDir(const TestDir&) = delete;
  TestDir& operator=(const TestDir&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};
