/*
 * Keeps RSA pairs and AES keys as files in one directory, and the parsed RSA keys also in a table.
 * Init must come first, because the paths are built from the directory it sets; it then tries to
 * load the device's pair and generates one if that fails. Loading and generating replace the table
 * entry under the mutex, while GetKey hands out copies that stay usable after a replacement. Files
 * are written through a single routine that swaps in a finished file, so reading them needs no
 * lock.
 */
#include "crypto/keyring.h"

#include <fcntl.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "crypto/lib_crypto.h"

namespace {

constexpr char kTag[] = "Keyring";
constexpr char kPrivateKey[] = ".private_key.pem";
constexpr char kPublicKey[] = ".public_key.pem";
constexpr char kAesKey[] = ".aes256.key";
constexpr mode_t kDirectoryMode = 0700;
constexpr mode_t kFileMode = 0600;

// A file that is missing or can't be opened reads as an empty string, which the callers treat as a
// failure or as "no key".
std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// Gives OpenSSL the pass phrase; without one it must fail rather than ask on a terminal.
int PassPhrase(char* buffer, int size, int, void* pass_phrase) {
  const auto& text = *static_cast<const std::string*>(pass_phrase);
  // A negative result makes OpenSSL give up. A phrase longer than the buffer is refused rather
  // than cut, since a cut one would be a different phrase.
  if (text.empty() || text.size() > static_cast<size_t>(size)) return -1;
  memcpy(buffer, text.data(), text.size());
  return static_cast<int>(text.size());
}

}  // namespace

Keyring& Keyring::Instance() {
  static Keyring& keyring = *new Keyring;  // workers may outlive main
  return keyring;
}

std::string Keyring::Path(const std::string& name, const char* suffix) const {
  return (std::filesystem::path(directory_) / (name + suffix)).string();
}

void Keyring::Init(const std::string& program_directory) {
  if (IsKivEdition()) return;
  directory_ = (std::filesystem::path(program_directory) / ".keyring").string();

  std::error_code error;
  if (!std::filesystem::is_directory(directory_, error)) {
    // Clears away a plain file of that name. Its error is ignored because mkdir below fails, and
    // is logged, if something is still in the way.
    std::filesystem::remove(directory_, error);
    LogDebug(LOG_QMF, "[{}] Creating {}", kTag, directory_);
    if (mkdir(directory_.c_str(), kDirectoryMode) != 0) {
      LogError(LOG_QMF, "[{}] Failed creating {}: {}", kTag, directory_, ErrnoToString(errno));
      return;
    }
  }
  // Done for an existing directory too, which brings changed permissions back to 0700.
  SetFileOwner(directory_, kDirectoryMode);

  // The pass phrase ties the private key to this id: after a change of id the old file no longer
  // decrypts, loading fails and a new pair takes its place. LoadKeyPair has released the mutex by
  // the time GenerateKeyPair locks it; the mutex isn't recursive, so neither may call the other
  // while holding it.
  const std::string pass_phrase = Registry::Instance().ReadString("ServerUUID");
  if (!LoadKeyPair("id", true, pass_phrase))
    GenerateKeyPair("id", pass_phrase, EVP_aes_256_cbc(), 2048);
}

bool Keyring::LoadKeyPair(const std::string& name, bool with_private,
                          const std::string& pass_phrase) {
  if (name.empty()) {
    LogError(LOG_QMF, "[{}] Key pair name is empty", kTag);
    return false;
  }
  std::lock_guard lock(mutex_);
  // The old entry goes first, so a failed load leaves the name without a key instead of with a
  // stale one. The reference stays valid because a std::map doesn't move its elements.
  KeyEntry& entry = keys_[name] = KeyEntry();
  entry.name = name;
  entry.private_key_file = Path(name, kPrivateKey);
  entry.public_key_file = Path(name, kPublicKey);
  if (with_private) {
    entry.private_key_pem = ReadFile(entry.private_key_file);
    if (entry.private_key_pem.empty()) {
      LogError(LOG_QMF, "[{}] Failed loading private key, name = \"{}\"", kTag, name);
      return false;
    }
  }
  entry.public_key_pem = ReadFile(entry.public_key_file);
  if (entry.public_key_pem.empty()) {
    LogError(LOG_QMF, "[{}] Failed loading public key, name = \"{}\"", kTag, name);
    return false;
  }

  // One text is parsed even when both were read: a private key already contains its public half.
  const std::string& pem = with_private ? entry.private_key_pem : entry.public_key_pem;
  // The BIO reads the text in place without copying it, so `pem` must outlive it and stay
  // unchanged.
  BioPtr bio(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  if (!bio) {
    LogError(LOG_QMF, "[{}] Failed to new memory BIO", kTag);
  } else if (with_private) {
    // The const_cast is there for OpenSSL's void* argument; PassPhrase just reads the string. The
    // shared_ptr needs EVP_PKEY_free as its deleter, because a plain delete would be wrong for an
    // OpenSSL object.
    entry.key.reset(PEM_read_bio_PrivateKey(bio.get(), nullptr, PassPhrase,
                                            const_cast<std::string*>(&pass_phrase)),
                    EVP_PKEY_free);
    if (!entry.key)
      LogError(LOG_QMF, "[{}] PEM_read_bio_PrivateKey() failed, name = \"{}\"", kTag, name);
  } else {
    entry.key.reset(PEM_read_bio_PUBKEY(bio.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    if (!entry.key)
      LogError(LOG_QMF, "[{}] PEM_read_bio_PUBKEY() failed, name = \"{}\"", kTag, name);
  }
  LogDebug(LOG_QMF, "[{}] {} RSA keypair \"{}\"", kTag, entry.key ? "Loaded" : "Failed loading",
           name);
  return entry.key != nullptr;
}

bool Keyring::GenerateKeyPair(const std::string& name, const std::string& pass_phrase,
                              const EVP_CIPHER* cipher, int bits) {
  if (name.empty() || bits <= 0) return false;
  LogDebug(LOG_QMF, "[{}] Generating RSA keypair \"{}\"", kTag, name);
  // Held during the slow generation as well: a concurrent GetKey waits for the new pair instead of
  // seeing a half-filled entry.
  std::lock_guard lock(mutex_);
  KeyEntry& entry = keys_[name] = KeyEntry();
  entry.name = name;

  EvpPkeyPtr key(EVP_RSA_gen(static_cast<unsigned>(bits)));
  if (!key) {
    LogError(LOG_QMF, "[{}] EVP_RSA_gen({}) failed", kTag, bits);
    return false;
  }
  entry.private_key_pem = LIB_CRYPTO::GetKeyPrivatePEM(key.get(), pass_phrase, cipher);
  if (entry.private_key_pem.empty()) {
    LogError(LOG_QMF, "[{}] LIB_CRYPTO::GetKeyPrivatePEM() failed", kTag);
    return false;
  }
  entry.public_key_pem = LIB_CRYPTO::GetKeyPublicPEM(key.get());
  if (entry.public_key_pem.empty()) {
    LogError(LOG_QMF, "[{}] LIB_CRYPTO::GetKeyPublicPEM() failed", kTag);
    return false;
  }
  // A pair that did not reach its files still serves until the next start.
  SaveKeyPair(name, entry.private_key_pem, entry.public_key_pem);
  // Set last, so an early return above leaves the entry without a key.
  entry.key = std::move(key);
  return true;
}

bool Keyring::SaveKeyPair(const std::string& name, const std::string& private_pem,
                          const std::string& public_pem) {
  if (name.empty()) {
    LogError(LOG_QMF, "[{}] Key pair name is empty", kTag);
    return false;
  }
  bool saved = true;
  if (!private_pem.empty())
    saved = WriteFile(Path(name, kPrivateKey), private_pem.data(), private_pem.size());
  // WriteFile stands before `saved`, so the public file is still written when the private one
  // failed.
  if (!public_pem.empty())
    saved = WriteFile(Path(name, kPublicKey), public_pem.data(), public_pem.size()) && saved;
  return saved;
}

bool Keyring::SaveAesKey(const std::string& name, const std::vector<uint8_t>& key) {
  if (name.empty() || key.empty()) return false;
  return WriteFile(Path(name, kAesKey), key.data(), key.size());
}

std::vector<uint8_t> Keyring::ReadAesKey(const std::string& name) {
  if (name.empty()) return {};
  std::string key = ReadFile(Path(name, kAesKey));
  return {key.begin(), key.end()};
}

// The copy is made under the lock and shares ownership of the key. An unknown name gets an empty
// entry, whose key is null.
KeyEntry Keyring::GetKey(const std::string& name) {
  std::lock_guard lock(mutex_);
  return keys_[name];
}

// Written aside and moved into place: another thread may be reading the old key, and a crash
// must not leave half of the device's identity.
bool Keyring::WriteFile(const std::string& path, const void* data, size_t size) {
  // The temporary file lies beside its target because rename can't cross file systems. mkostemp
  // replaces the six X with a unique ending.
  std::string temporary = path + ".XXXXXX";
  UniqueFd file(mkostemp(temporary.data(), O_CLOEXEC));
  // fsync comes before the rename; otherwise a power failure could leave the final name on a file
  // whose data had not reached the disk.
  bool written =
      file && write(file.get(), data, size) == static_cast<ssize_t>(size) && fsync(file.get()) == 0;
  if (written) {
    // Set before the rename, so the file has its mode by the time it appears under its final name.
    SetFileOwner(temporary, kFileMode);
    written = rename(temporary.c_str(), path.c_str()) == 0;
  }
  if (!written) {
    // Logged before unlink, which may overwrite errno.
    LogError(LOG_QMF, "[{}] Failed writing {}: {}", kTag, path, ErrnoToString(errno));
    if (file) unlink(temporary.c_str());
  }
  return written;
}

void Keyring::SetFileOwner(const std::string& path, mode_t mode) {
  // Root alone may give files away, so other users skip the change. A group of -1 leaves the group
  // as it is.
  if (geteuid() == 0 && chown(path.c_str(), 0, static_cast<gid_t>(-1)) != 0)
    LogError(LOG_QMF, "[{}] Failed changing {}'s owner: {}", kTag, path, ErrnoToString(errno));
  if (chmod(path.c_str(), mode) != 0)
    LogError(LOG_QMF, "[{}] Failed changing {}'s permissions: {}", kTag, path,
             ErrnoToString(errno));
}
