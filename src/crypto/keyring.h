#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/paths.h"
#include "crypto/openssl_ptr.h"

/// One RSA key of the key store. A copy keeps its key alive, whatever is loaded under the
/// name afterwards.
struct KeyEntry {
  std::string name;
  std::string private_key_file;
  std::string private_key_pem;  // empty for a public key
  std::string public_key_file;
  std::string public_key_pem;
  std::shared_ptr<EVP_PKEY> key;  // null until a key was loaded or made
};

/// The service's long-lived keys, files in ".keyring" beside the executable:
///
///   {name}.private_key.pem, {name}.public_key.pem   RSA, also held parsed in a table
///   {name}.aes256.key                               32 raw bytes, read from the file each time
///
/// "id" is the device's pair, "be" the back end's public key, "sensitive_data" the key under
/// which the back end sends secrets. Usable from any thread.
class Keyring {
 public:
  static Keyring& Instance();

  /// Makes the directory and loads the pair "id", or makes a new one. Nothing in the
  /// on-demand edition.
  void Init(const std::string& program_directory = GetExeDir());

  bool LoadKeyPair(const std::string& name, bool with_private, const std::string& pass_phrase);
  bool GenerateKeyPair(const std::string& name, const std::string& pass_phrase,
                       const EVP_CIPHER* cipher, int bits);
  /// Writes the texts that are not empty. False when one did not reach its file.
  bool SaveKeyPair(const std::string& name, const std::string& private_pem,
                   const std::string& public_pem);

  bool SaveAesKey(const std::string& name, const std::vector<uint8_t>& key);
  /// Empty when there is none.
  std::vector<uint8_t> ReadAesKey(const std::string& name);

  KeyEntry GetKey(const std::string& name);

 private:
  Keyring() = default;
  std::string Path(const std::string& name, const char* suffix) const;
  bool WriteFile(const std::string& path, const void* data, size_t size);
  static void SetFileOwner(const std::string& path, mode_t mode);

  std::string directory_;  // set once, by Init
  std::mutex mutex_;       // guards keys_; held while a pair is loaded or made
  std::map<std::string, KeyEntry> keys_;
};
