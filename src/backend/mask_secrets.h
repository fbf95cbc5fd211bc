#pragma once

#include <string>

/// A text for a log: the values of all fields that hold a secret (tokens, passwords, relay
/// keys, team and deployment codes ...) become "******", in JSON, forms and URLs alike. Web
/// addresses in JSON lose their query, which may be a signature that opens them to anybody.
std::string MaskSecrets(const std::string& text);

/// An address for a log, without account, query and fragment.
std::string WithoutQuery(const std::string& url);
