#pragma once

#include <string>

/// The system's package tool, looked up once.
class PackageManager {
 public:
  static const PackageManager& Instance();

  std::string arch_;  // "amd64" and "arm64" on deb systems, else as uname names it
  bool use_deb_ = false;
  bool use_rpm_ = false;
  std::string package_tool_;  // path of apt, dnf or yum; empty when there is none

 private:
  PackageManager();
};

/// `bits`: "256" or "1".
bool VerifySHA(const std::string& path, const std::string& digest, const std::string& bits);
bool TarExtract(const std::string& archive, const std::string& directory);
