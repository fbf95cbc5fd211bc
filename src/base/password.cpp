#include <openssl/evp.h>
#include <openssl/rand.h>

#include <array>
#include <charconv>
#include <cstring>
#include <memory>
#include <vector>

#include "base/registry.h"
#include "base/text.h"

// The stored form: upper-case hexadecimal of the marker, a fresh 16-byte key, and the
// cipher text of the password, closed with a zero byte and filled with zeros to whole
// blocks (AES-128-CBC; the key is used once, so the initialisation vector is zero). It
// hides a password from a glance, not from whoever can read the file.

namespace {

constexpr std::string_view kMarker = "\x71\x6c\x30\x30";
constexpr size_t kBlock = 16;

using Bytes = std::vector<uint8_t>;

bool Cipher(const uint8_t* key, const Bytes& in, Bytes& out, bool encrypt) {
  constexpr std::array<uint8_t, kBlock> no_vector{};
  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                          EVP_CIPHER_CTX_free);
  out.resize(in.size() + kBlock);
  int size = 0, last = 0;
  bool done = context &&
              EVP_CipherInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, key, no_vector.data(),
                                encrypt) == 1 &&
              EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1 &&
              EVP_CipherUpdate(context.get(), out.data(), &size, in.data(),
                               static_cast<int>(in.size())) == 1 &&
              EVP_CipherFinal_ex(context.get(), out.data() + size, &last) == 1;
  out.resize(done ? size + last : 0);
  return done;
}

/// Empty unless the text is hexadecimal throughout.
Bytes FromHex(std::string_view text) {
  if (text.size() % 2 != 0) return {};
  Bytes bytes(text.size() / 2);
  for (size_t i = 0; i < bytes.size(); ++i) {
    const char* digits = text.data() + 2 * i;
    if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2) return {};
  }
  return bytes;
}

}  // namespace

std::string EncodePassword(const std::string& password) {
  if (password.find('\0') != password.npos) return "";
  std::array<uint8_t, kBlock> key;
  if (RAND_bytes(key.data(), key.size()) != 1) return "";

  Bytes plain(password.begin(), password.end());
  plain.resize((password.size() / kBlock + 1) * kBlock);
  Bytes secret;
  bool done = Cipher(key.data(), plain, secret, true);
  OPENSSL_cleanse(plain.data(), plain.size());
  if (!done) return "";
  return ToHex(kMarker.data(), kMarker.size(), true) + ToHex(key.data(), key.size(), true) +
         ToHex(secret.data(), secret.size(), true);
}

std::string DecodePassword(const std::string& stored) {
  Bytes bytes = FromHex(stored);
  size_t head = kMarker.size() + kBlock;
  if (bytes.size() < head + kBlock || (bytes.size() - head) % kBlock != 0 ||
      memcmp(bytes.data(), kMarker.data(), kMarker.size()) != 0)
    return "";

  Bytes plain;
  if (!Cipher(bytes.data() + kMarker.size(), Bytes(bytes.begin() + head, bytes.end()), plain,
              false))
    return "";
  auto* text = reinterpret_cast<const char*>(plain.data());
  size_t length = strnlen(text, plain.size());
  std::string password(text, length < plain.size() ? length : 0);
  OPENSSL_cleanse(plain.data(), plain.size());
  return password;
}
