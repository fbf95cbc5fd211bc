#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Paths as programs hand them to each other on the clipboard and in a drag:
/// "file:///home/u/a.txt".

/// Escapes only what cuts or changes the path at its reader, since not every one decodes the rest.
std::string FileUri(std::string_view path);

/// Decodes %XX; anything else stays, also a "+" and a "%" without its two digits.
std::string UrlDecode(std::string_view text);

/// The paths of the "file://" lines of a text/uri-list, which end in CR LF or LF.
std::vector<std::string> ParseUriList(std::string_view list);
