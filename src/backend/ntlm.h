#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

/// One NTLMv1 handshake with an HTTP proxy, used in the order of the functions below. It
/// makes and reads header values only; the connection is the caller's.
struct NtlmContext {
  /// `user` may be "DOMAIN\name". False when a text is empty or the host has no name.
  bool SetUser(const std::string& user, const std::string& password);

  std::string user;
  std::string password;
  std::string domain;
  std::string workstation;
  std::array<uint8_t, 8> challenge{};
};

/// "NTLM " and the message in Base64, terminated; false when it does not fit.
bool NtlmCreateNegotiate(const NtlmContext& context, char* buffer, size_t size);
/// Takes the server's challenge from a proxy's 407 answer.
bool NtlmFindChallenge(NtlmContext& context, const char* answer, size_t length);
bool NtlmCreateAuthenticate(const NtlmContext& context, char* buffer, size_t size);

/// MD4 of the password in 16-bit units and five zero bytes; `size` must be 21.
bool CalcNTLMHash(const NtlmContext& context, uint8_t* hash, size_t size);
