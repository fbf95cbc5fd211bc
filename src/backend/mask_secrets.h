#pragma once

#include <string>

/// A text for a log: the values of all fields that hold a secret (tokens, passwords, relay
/// keys, team and deployment codes ...) become "******", in JSON, forms and URLs alike.
std::string MaskSecrets(const std::string& text);
