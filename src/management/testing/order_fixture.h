#pragma once

#include <fmt/format.h>
#include <openssl/evp.h>

#include <ctime>

#include "backend/testing/cloud_fixture.h"
#include "base/text.h"
#include "crypto/keyring.h"

/// A device whose orders come from the cloud of CloudTest. Its pamtester knows the password
/// "right" for every account.
class OrderTest : public CloudTest {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    std::filesystem::permissions(directory_, std::filesystem::perms(0755));  // also for the users
    UseGateway();
    Keyring::Instance().Init(directory_);
    Keyring::Instance().SaveAesKey("sensitive_data", LIB_CRYPTO::RandomKey(256));
    Answer({});
  }

  /// What the cloud answers: files by their name, and "yes" to every report.
  void Serve(const std::map<std::string, std::string>& files) {
    Json answers = {{"*", {{"body", R"({"result":20200})"}}}};
    for (const auto& [name, body] : files)
      answers["GET /" + name] = answers["HEAD /" + name] = {{"body", body}};
    Answer(answers);
  }

  static std::string Url(const std::string& name) {
    return "https://files.quillmere.test/" + name + "?signature=top-secret";
  }

  static std::string Sha256(const std::string& text) {
    unsigned char digest[32];
    EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha256(), nullptr);
    return ToHex(digest, sizeof digest);
  }

  /// Adds an account's name and password to an order.
  static void AddAccount(Json& order, const std::string& user, const std::string& password) {
    order["user"] = Base64Encode(user);
    if (password.empty()) return;
    LIB_CRYPTO::Bytes encrypted;
    LIB_CRYPTO::Encrypt(Keyring::Instance().GetKey("id").key.get(),
                        {reinterpret_cast<const uint8_t*>(password.data()), password.size()},
                        encrypted);
    order["password"] = Base64EncodeBytes(encrypted);
  }

  /// The back end's consent to work as root, given `age` seconds ago.
  static std::string Consent(const std::string& id, const std::string& checksums, int age = 0) {
    const std::string text = fmt::format("{}-{}-{}", id, checksums, time(nullptr) - age);
    LIB_CRYPTO::Bytes encrypted;
    LIB_CRYPTO::EncryptSymmetric("AES-256-ECB",
                                 {reinterpret_cast<const uint8_t*>(text.data()), text.size()},
                                 encrypted, Keyring::Instance().ReadAesKey("sensitive_data"));
    return Base64EncodeBytes(encrypted);
  }

  std::string Content(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  }
};
