#include "clipboard/file_uri.h"

#include <charconv>

#include "base/text.h"

namespace {

constexpr std::string_view kScheme = "file://";

bool MustEscape(char c) {
  const auto code = static_cast<unsigned char>(c);
  return c == '#' || c == '?' || c == '%' || code < 0x20 || code == 0x7f;
}

}  // namespace

std::string FileUri(std::string_view path) {
  std::string uri(kScheme);
  for (const char c : path) {
    if (MustEscape(c)) {
      uri += '%' + ToHex(&c, 1, true);
    } else {
      uri += c;
    }
  }
  return uri;
}

std::string UrlDecode(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    uint8_t code = 0;
    if (text[i] == '%' && i + 2 < text.size()) {
      const char* digits = text.data() + i + 1;
      if (std::from_chars(digits, digits + 2, code, 16).ptr != digits + 2) code = 0;
    }
    decoded += code ? static_cast<char>(code) : text[i];
    if (code) i += 2;
  }
  return decoded;
}

std::vector<std::string> ParseUriList(std::string_view list) {
  std::vector<std::string> paths;
  while (!list.empty()) {
    std::string_view line = list.substr(0, list.find('\n'));
    list.remove_prefix(std::min(line.size() + 1, list.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    while (line.ends_with('/')) line.remove_suffix(1);
    if (line.starts_with(kScheme)) paths.push_back(UrlDecode(line.substr(kScheme.size())));
  }
  return paths;
}
