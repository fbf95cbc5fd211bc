/*
 * Tests the cryptographic helpers and the key store against real files and the real OpenSSL
 * library. Each test gets a temporary program directory holding a copy of the delivered OpenSSL
 * configuration, and the registry is pointed into it. The library contexts, the environment and
 * the key store belong to the whole process, so the tests call Init again with their own directory
 * instead of expecting a fresh state. The checks cover round trips, refused arguments, file
 * permissions and what remains after a failure.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/err.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "base/text.h"
#include "crypto/keyring.h"
#include "crypto/lib_crypto.h"

namespace {

namespace fs = std::filesystem;
using Bytes = LIB_CRYPTO::Bytes;

Bytes ToBytes(const std::string& text) { return {text.begin(), text.end()}; }

/// A program directory of its own, with the configuration files that are delivered.
class CryptoTest : public testing::Test {
 protected:
  CryptoTest() {
    fs::create_directory(directory_ / "config");
    fs::copy(SSL_CONFIG_DIR, directory_ / "config/ssl");
    Registry::Instance().SetPath(directory_ / "config/global.conf");
  }

  const TestDir home_;
  // Declared after home_, because members are initialised in the order of declaration and this one
  // reads home_.
  const fs::path directory_ = home_.path();
};

TEST_F(CryptoTest, InitBringsTheOldCiphersAndTellsThePrograms) {
  LIB_CRYPTO::Init(directory_.string() + "/");
  EXPECT_EQ(GetProcessEnv("OPENSSL_CONF"), directory_ / "config/ssl/openssl.cnf");
  EXPECT_EQ(GetProcessEnv("OPENSSL_CONF_INCLUDE"), directory_ / "config/ssl");
  Bytes out;
  // DES-ECB comes from OpenSSL's legacy provider, so success shows that the configuration loaded
  // it. The 4 bytes of "text" are padded to one block of 8.
  EXPECT_EQ(LIB_CRYPTO::EncryptSymmetric("DES-ECB", ToBytes("text"), out, Bytes(8, 1)), 8U);
  // The system's curl reads the same file.
  EXPECT_EQ(System("openssl list -providers | grep -c 'status: active' | grep -qx 2"), 0);
}

TEST_F(CryptoTest, ABrokenConfigurationLeavesTheDefaults) {
  fs::remove(directory_ / "config/ssl/openssl.cnf");
  // Init replaces OPENSSL_CONF after a successful load and not before, so the inherited value has
  // to survive the missing file.
  SetProcessEnv("OPENSSL_CONF", "inherited");
  LIB_CRYPTO::Init(directory_);
  EXPECT_EQ(GetProcessEnv("OPENSSL_CONF"), "inherited");
  EXPECT_EQ(LIB_CRYPTO::RandomKey(256).size(), 32U);
}

TEST_F(CryptoTest, SymmetricCiphersCheckTheirArguments) {
  uint32_t off = 0;
  // The parameter keeps a pointer to `off`, which must therefore live as long as the array. The
  // value 0 switches padding off.
  const OSSL_PARAM no_padding[] = {OSSL_PARAM_construct_uint32("padding", &off),
                                   OSSL_PARAM_construct_end()};
  struct Case {
    const char* name;
    const char* cipher;
    size_t in, key, iv;
    const OSSL_PARAM* parameters;
    size_t out;
  };
  // A result of 0 stands for a refusal. Without padding, 32 bytes are two blocks of 16 and pass,
  // while 20 leave a remainder of 4. With padding, 5 bytes grow to 16. The one-byte vector of the
  // ECB case is accepted because that cipher has a vector length of 0.
  for (const Case& c : {Case{"exact blocks", "AES-128-CBC", 32, 16, 16, no_padding, 32},
                        Case{"no full block", "AES-128-CBC", 20, 16, 16, no_padding, 0},
                        Case{"padded", "AES-256-ECB", 5, 32, 1, nullptr, 16},
                        Case{"short key", "AES-256-ECB", 5, 31, 0, nullptr, 0},
                        Case{"short vector", "AES-128-CBC", 16, 16, 15, nullptr, 0},
                        Case{"unknown cipher", "NONE-1", 16, 16, 16, nullptr, 0}}) {
    SCOPED_TRACE(c.name);
    const Bytes in(c.in, 'x'), key(c.key, 'k'), iv(c.iv, 'v');
    Bytes secret, plain;
    EXPECT_EQ(LIB_CRYPTO::EncryptSymmetric(c.cipher, in, secret, key, iv, c.parameters), c.out);
    if (c.out == 0) continue;
    EXPECT_EQ(secret.size(), c.out);
    EXPECT_EQ(LIB_CRYPTO::DecryptSymmetric(c.cipher, secret, plain, key, iv, c.parameters), c.in);
    EXPECT_EQ(plain, in);
  }
}

TEST_F(CryptoTest, RsaAndCertificate) {
  X509Ptr certificate;
  EvpPkeyPtr key;
  // There is no "CN", so the call is refused before a key is made.
  EXPECT_FALSE(LIB_CRYPTO::GenSelfSignedCert(&certificate, &key, {{"O", "Q"}}));
  ASSERT_TRUE(
      LIB_CRYPTO::GenSelfSignedCert(&certificate, &key, {{"O", "Q"}, {"CN", "host"}, {"C", "DE"}}));
  EXPECT_EQ(X509_verify(certificate.get(), key.get()), 1);
  char subject[64];
  X509_NAME_oneline(X509_get_subject_name(certificate.get()), subject, sizeof subject);
  // The fields come out sorted by name, not in the order given, because they travel in a std::map.
  EXPECT_STREQ(subject, "/C=DE/CN=host/O=Q");

  const Bytes text = ToBytes("a secret of some thirty-two byte");
  Bytes secret, plain;
  // A 2048-bit RSA key gives 256 bytes of output. PKCS #1 padding takes at least 11 of them, so
  // the 32 bytes of text fit well below the limit of 245.
  ASSERT_EQ(LIB_CRYPTO::Encrypt(key.get(), text, secret), 256U);
  EXPECT_EQ(LIB_CRYPTO::DecryptBase64(key.get(), Base64EncodeBytes(secret), plain), text.size());
  EXPECT_EQ(plain, text);
  EXPECT_EQ(LIB_CRYPTO::Encrypt(nullptr, text, secret), 0U);
}

TEST_F(CryptoTest, FipsContextsWorkWhileTheModuleIsMissing) {
  EXPECT_TRUE(LIB_CRYPTO::CreateSslCtx(TLS_client_method(), SSL_OP_NO_TLSv1_3, true));
  LIB_CRYPTO::InitFIPS(directory_);
  OSSL_LIB_CTX* first = LIB_CRYPTO::GetFipsLibCtx();
  ASSERT_TRUE(first);
  // The configuration can't bring up its module here, so the context has no algorithms from which
  // to build TLS.
  EXPECT_FALSE(LIB_CRYPTO::CreateSslCtx(TLS_client_method(), 0, true));
  LIB_CRYPTO::InitFIPS(directory_);
  // The first context is still allocated, so the second one can't reuse its address.
  EXPECT_NE(LIB_CRYPTO::GetFipsLibCtx(), first);
  EXPECT_TRUE(LIB_CRYPTO::CreateSslCtx(TLS_client_method(), 0, false));
}

// Gives the permission bits without the file type, and 0 when stat fails, which matches none of
// the expected modes.
mode_t Mode(const fs::path& path) {
  struct stat status = {};
  return stat(path.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
}

TEST_F(CryptoTest, TheDeviceKeepsItsKeyUntilItsIdChanges) {
  // A plain file takes the directory's name; Init has to remove it before it can create the
  // directory.
  std::ofstream(directory_ / ".keyring") << "no directory";
  Registry::Instance().WriteString("ServerUUID", "first");
  Keyring& keyring = Keyring::Instance();
  keyring.Init(directory_);
  const KeyEntry made = keyring.GetKey("id");
  ASSERT_TRUE(made.key);
  EXPECT_EQ(Mode(directory_ / ".keyring"), 0700U);
  EXPECT_EQ(Mode(directory_ / ".keyring/id.private_key.pem"), 0600U);
  EXPECT_EQ(Mode(directory_ / ".keyring/id.public_key.pem"), 0600U);
  EXPECT_THAT(made.private_key_pem, testing::HasSubstr("BEGIN ENCRYPTED PRIVATE KEY"));

  keyring.Init(directory_);
  EXPECT_EQ(keyring.GetKey("id").public_key_pem, made.public_key_pem);
  // The id is the pass phrase of the private key. With another id the stored file no longer
  // decrypts, and Init makes a new pair.
  Registry::Instance().WriteString("ServerUUID", "second");
  keyring.Init(directory_);
  EXPECT_NE(keyring.GetKey("id").public_key_pem, made.public_key_pem);
  // Whoever still holds the old key may go on using it.
  EXPECT_EQ(EVP_PKEY_get_bits(made.key.get()), 2048);
}

TEST_F(CryptoTest, KeysOfOthers) {
  Keyring& keyring = Keyring::Instance();
  keyring.Init(directory_);
  EXPECT_TRUE(keyring.SaveKeyPair("be", "", keyring.GetKey("id").public_key_pem));
  EXPECT_FALSE(fs::exists(directory_ / ".keyring/be.private_key.pem"));
  EXPECT_TRUE(keyring.LoadKeyPair("be", false, ""));
  EXPECT_FALSE(keyring.LoadKeyPair("be", true, ""));
  // Saving doesn't parse the text, so "no key" reaches the file. Loading fails on it and leaves an
  // entry without a key, replacing the good one.
  EXPECT_TRUE(keyring.SaveKeyPair("be", "", "no key"));
  EXPECT_FALSE(keyring.LoadKeyPair("be", false, ""));
  EXPECT_FALSE(keyring.GetKey("be").key);
  EXPECT_FALSE(keyring.GetKey("never").key);

  EXPECT_TRUE(keyring.ReadAesKey("sensitive_data").empty());
  const std::vector<uint8_t> key(32, 7);
  EXPECT_TRUE(keyring.SaveAesKey("sensitive_data", key));
  EXPECT_EQ(keyring.ReadAesKey("sensitive_data"), key);
  EXPECT_EQ(Mode(directory_ / ".keyring/sensitive_data.aes256.key"), 0600U);

  // The temporary file is created inside the directory, so saving fails once that is gone.
  fs::remove_all(directory_ / ".keyring");
  EXPECT_FALSE(keyring.SaveAesKey("sensitive_data", key));
}

}  // namespace
