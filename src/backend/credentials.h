#pragma once

#include <string>

/// The Authorization line of a back-end request: the device's token when there is one, else
/// user and password, else the installation's fallback account.
std::string MakeAuthorizationHeader(const std::string& user, const std::string& password,
                                    const std::string& token);

/// The installation's fallback account. Never log it.
void SetDefaultBasicCredentials(std::string& email, std::string& password);

/// One of the installation's session keys. Returns its id, 0 when there is none.
int GetSessionKey(std::string& key);
/// Base64 of the text under a session key, whose id is returned. `cipher_text` stays empty on
/// failure.
int EncryptWithSessionKey(const std::string& text, std::string& cipher_text);
