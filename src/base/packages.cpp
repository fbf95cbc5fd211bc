#include "base/packages.h"

#include <glib.h>
#include <openssl/evp.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <memory>
#include <vector>

#include "base/identity.h"
#include "base/logger.h"
#include "base/process.h"
#include "base/text.h"

namespace fs = std::filesystem;

namespace {

bool Exists(const std::string& path) {
  std::error_code error;
  return fs::exists(path, error);
}

bool HoldsFiles(const std::string& directory) {
  std::error_code error;
  return fs::directory_iterator(directory, error) != fs::directory_iterator();
}

std::string FindProgram(const char* name) {
  EnvironmentLock lock;  // looks at PATH
  std::unique_ptr<char, decltype(&g_free)> path(g_find_program_in_path(name), g_free);
  return path ? path.get() : "";
}

std::string DigestOf(const std::string& path, const EVP_MD* type) {
  std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                  EVP_MD_CTX_free);
  std::ifstream file(path, std::ios::binary);
  if (!file || !context || EVP_DigestInit_ex(context.get(), type, nullptr) != 1) return "";
  std::array<char, 65536> buffer;
  while (file) {
    file.read(buffer.data(), buffer.size());
    EVP_DigestUpdate(context.get(), buffer.data(), file.gcount());
  }
  std::array<uint8_t, EVP_MAX_MD_SIZE> digest;
  unsigned size = 0;
  if (file.bad() || EVP_DigestFinal_ex(context.get(), digest.data(), &size) != 1) return "";
  return ToHex(digest.data(), size);
}

}  // namespace

const PackageManager& PackageManager::Instance() {
  static const PackageManager* manager = new PackageManager;
  return *manager;
}

PackageManager::PackageManager() : arch_(GetUnameMachine()) {
  use_rpm_ = Exists("/etc/dnf/dnf.conf") || Exists("/etc/yum.conf");
  // Newer systems keep their sources in the directory only.
  use_deb_ =
      Exists("/etc/apt/sources.list") || (!use_rpm_ && HoldsFiles("/etc/apt/sources.list.d"));
  if (use_deb_) {
    use_rpm_ = false;
    if (arch_ == "x86_64") arch_ = "amd64";
    if (arch_ == "aarch64") arch_ = "arm64";
    package_tool_ = FindProgram("apt");
  } else if (use_rpm_) {
    package_tool_ = FindProgram("dnf");
    if (package_tool_.empty()) package_tool_ = FindProgram("yum");
  }
}

bool VerifySHA(const std::string& path, const std::string& digest, const std::string& bits) {
  constexpr char tag[] = "VerifySHA";
  if (digest.empty() || !Exists(path)) {
    LogError(LOG_OBJ, "[{}] Empty checksum or file does not exist", tag);
    return false;
  }
  const EVP_MD* type = bits == "256" ? EVP_sha256() : bits == "1" ? EVP_sha1() : nullptr;
  if (!type) {
    LogError(LOG_OBJ, "[{}] No tool to verify SHA-{}", tag, bits);
    return false;
  }
  return g_ascii_strcasecmp(DigestOf(path, type).c_str(), digest.c_str()) == 0;
}

bool TarExtract(const std::string& archive, const std::string& directory) {
  if (!Exists(archive) || !Exists(directory)) return false;
  std::vector<std::string> lines;
  // A colon in the name would otherwise mean another computer.
  int status = SystemFull(
      "tar",
      {"--force-local", "--extract", "--verbose", "--file", archive, "--directory", directory}, "",
      &lines);
  for (const auto& line : lines) LogInfo(LOG_OBJ, "[{}] {}", "TarExtract", line);
  return status == 0;
}
