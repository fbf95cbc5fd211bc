#include "base/text.h"

#include <fmt/format.h>
#include <glib.h>
#include <sys/time.h>

#include <algorithm>
#include <cstring>
#include <iomanip>
#include <memory>
#include <random>
#include <sstream>

#include "base/process.h"

namespace {

using GText = std::unique_ptr<char, decltype(&g_free)>;

tm LocalTime(time_t time) {
  // localtime_r alone would never notice that the computer's time zone was changed.
  EnvironmentLock lock;
  tzset();
  tm parts{};
  localtime_r(&time, &parts);
  return parts;
}

std::string Base64(const void* data, size_t size) {
  if (size == 0) return "";
  return GText(g_base64_encode(static_cast<const guchar*>(data), size), g_free).get();
}

template <typename Bytes>
Bytes FromBase64(const std::string& text) {
  if (text.empty()) return {};
  gsize size = 0;
  std::unique_ptr<guchar, decltype(&g_free)> data(g_base64_decode(text.c_str(), &size), g_free);
  return Bytes(data.get(), data.get() + size);
}

}  // namespace

std::string UriEscape(const std::string& text, const char* keep, bool keep_utf8) {
  if (text.empty()) return "";
  return GText(g_uri_escape_string(text.c_str(), keep, keep_utf8), g_free).get();
}

std::string LowerCase(std::string text) {
  std::transform(text.begin(), text.end(), text.begin(), g_ascii_tolower);
  return text;
}

std::string UpperCase(std::string text) {
  std::transform(text.begin(), text.end(), text.begin(), g_ascii_toupper);
  return text;
}

std::string Base64Encode(std::string_view text) { return Base64(text.data(), text.size()); }

std::string Base64EncodeBytes(const std::vector<uint8_t>& bytes) {
  return Base64(bytes.data(), bytes.size());
}

std::string Base64Decode(const std::string& text) { return FromBase64<std::string>(text); }

std::vector<uint8_t> Base64DecodeBytes(const std::string& text) {
  return FromBase64<std::vector<uint8_t>>(text);
}

std::string BigNumToHex(const std::vector<uint64_t>& words) {
  std::string hex;
  for (size_t i = words.size(); i-- > 0;)
    hex += hex.empty() ? fmt::format("{:X}", words[i]) : fmt::format("{:016X}", words[i]);
  return hex;
}

std::string ToHex(const void* data, size_t size, bool upper) {
  const char* digits = upper ? "0123456789ABCDEF" : "0123456789abcdef";
  std::string hex;
  hex.reserve(2 * size);
  for (const auto* byte = static_cast<const uint8_t*>(data); size-- > 0; ++byte) {
    hex += digits[*byte >> 4];
    hex += digits[*byte & 15];
  }
  return hex;
}

std::string FormatTime(const char* format, bool local, time_t time) {
  tm parts{};
  if (local)
    parts = LocalTime(time);
  else
    gmtime_r(&time, &parts);
  std::ostringstream text;
  text << std::put_time(&parts, format);
  return text.str().substr(0, 99);
}

size_t StrLCopy(char* destination, const char* source, size_t size) {
  size_t length = strlen(source);
  if (size > 0) {
    size_t copied = std::min(length, size - 1);
    memcpy(destination, source, copied);
    destination[copied] = 0;
  }
  return length;
}

std::string RandomString(size_t length, std::string_view alphabet) {
  if (alphabet.empty()) return "";
  std::random_device source;
  std::uniform_int_distribution<size_t> position(0, alphabet.size() - 1);
  std::string text(length, 0);
  for (char& character : text) character = alphabet[position(source)];
  return text;
}

uint32_t GetBcdTimeStamp() {
  timeval now;
  gettimeofday(&now, nullptr);
  tm time = LocalTime(now.tv_sec);
  uint32_t stamp = 0;
  for (int part : {time.tm_hour, time.tm_min, time.tm_sec, static_cast<int>(now.tv_usec / 10000)})
    stamp = stamp << 8 | part / 10 << 4 | part % 10;
  return stamp;
}

std::string ShellQuote(std::string_view word) {
  std::string quoted = "'";
  for (char character : word) {
    if (character == '\'')
      quoted += "'\\''";
    else
      quoted += character;
  }
  return quoted + "'";
}

std::string ErrnoToString(int error) { return std::generic_category().message(error); }
std::string ErrnoToString(const std::error_code& error) { return error.message(); }
std::string ErrnoToString(const boost::system::error_code& error) { return error.message(); }
