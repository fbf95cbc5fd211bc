#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/json.h"
#include "base/process.h"
#include "base/registry.h"
#include "crypto/lib_crypto.h"

/// A device with its own configuration, and test_server.py as the cloud that it talks to.
class CloudTest : public testing::Test {
 protected:
  CloudTest() {
    char path[] = "/tmp/backend_test.XXXXXX";
    directory_ = mkdtemp(path);
    std::filesystem::create_directory(directory_ / "config");
    std::filesystem::copy(SSL_CONFIG_DIR, directory_ / "config/ssl");
    LIB_CRYPTO::Init(directory_);
    registry_.SetPath(directory_ / "config/global.conf");
    registry_.WriteString("ServerUUID", "dev-1");
    registry_.WriteString("ApiDomainSuffix", ".quillmere.test", "INSTALL");
    registry_.WriteString("FallbackAccount", "fallback@quillmere.test", "INSTALL");
    registry_.WriteString("FallbackPassword", "fallbackpassword", "INSTALL");
    Answer(Json::object());

    const std::string command =
        "exec python3 '" BACKEND_SOURCE_DIR "/testing/test_server.py' " + directory_.string();
    server_ = popen(command.c_str(), "we");
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!std::filesystem::exists(directory_ / "ports") &&
           std::chrono::steady_clock::now() < deadline)
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    std::ifstream(directory_ / "ports") >> cloud_port_ >> proxy_port_;

    // Every name of the cloud, on whatever port, is the server above.
    std::ofstream(directory_ / ".curlrc") << "connect-to = \"::127.0.0.1:" << cloud_port_ << "\"\n";
    SetProcessEnv("CURL_HOME", directory_);
    SetProcessEnv("CURL_CA_BUNDLE", directory_ / "ca.pem");
    for (const char* name : {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
      UnsetProcessEnv(name);
  }

  ~CloudTest() override {
    if (server_) pclose(server_);
    std::filesystem::remove_all(directory_);
  }

  /// Takes the place of the region look-up: one host, no statistics.
  void UseGateway() {
    registry_.WriteInt("CloudServerID", 245);
    registry_.WriteString("CloudUserServer", "gw.quillmere.test");
  }

  void UseProxy(const std::string& auth_scheme) {
    registry_.WriteInt("CloudProxyEnable", 2);
    registry_.WriteString("CloudProxyManualServerHost", "127.0.0.1");
    registry_.WriteInt("CloudProxyManualServerPort", proxy_port_);
    registry_.WriteString("CloudProxyAuthScheme", auth_scheme);
    registry_.WriteString("CloudProxyAuthUser", "User");
    registry_.WriteString("CloudProxyAuthPassword", EncodePassword("Password"));
  }

  void Answer(const Json& answers) {
    std::ofstream(directory_ / "answers.new") << answers;
    std::filesystem::rename(directory_ / "answers.new", directory_ / "answers.json");
  }

  /// The requests since the last call.
  std::vector<Json> Requests() {
    std::vector<Json> requests;
    std::ifstream file(directory_ / "requests");
    file.seekg(read_);
    for (std::string line; std::getline(file, line);) {
      requests.push_back(Json::parse(line));
      read_ += static_cast<std::streamoff>(line.size() + 1);
    }
    return requests;
  }

  /// The same, each as "METHOD /path?query".
  std::vector<std::string> RequestLines() {
    std::vector<std::string> lines;
    for (const Json& request : Requests()) {
      std::string query = request.value("query", "");
      lines.push_back(request.value("method", "") + " " + request.value("path", "") +
                      (query.empty() ? "" : "?" + query));
    }
    return lines;
  }

  Registry& registry_ = Registry::Instance();
  std::filesystem::path directory_;
  int cloud_port_ = 0;
  int proxy_port_ = 0;

 private:
  FILE* server_ = nullptr;
  std::streamoff read_ = 0;
};
