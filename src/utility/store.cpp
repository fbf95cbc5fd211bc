#include "utility/store.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/registry.h"

namespace {

/// "0", "1", "2" to what is stored, 0 for all else: a slip must not switch the password off.
int SecOptToReqPassword(const std::string& text) {
  const long option = LeadingNumber(text).value_or(-1);
  return option < 0 || option >= std::ssize(kSecurityOptions) ? 0 : kSecurityOptions[option].stored;
}

}  // namespace

Store OneOf(const char* setting, std::span<const Choice> choices, const char* group) {
  return [=](const std::string& value) {
    const auto chosen = std::ranges::find(choices, value, &Choice::value);
    if (chosen == choices.end()) return Outcome::Refused;
    return Written(Registry::Instance().WriteInt(setting, chosen->stored, group));
  };
}

Store AnyText(const char* setting, const char* group) {
  return [=](const std::string& value) {
    return Written(Registry::Instance().WriteString(setting, value, group));
  };
}

Store Password(const char* setting, const char* group) {
  return [=](const std::string& value) {
    const std::string encoded = EncodePassword(value);
    return Written(!encoded.empty() && Registry::Instance().WriteString(setting, encoded, group));
  };
}

Store SecurityOption(const char* group) {
  return [=](const std::string& value) {
    const int stored = SecOptToReqPassword(value);
    if (stored == 0) return Outcome::Refused;
    return Written(Registry::Instance().WriteInt("ReqPassword", stored, group));
  };
}

Outcome Written(bool written) { return written ? Outcome::Done : Outcome::NotWritten; }

std::optional<long> LeadingNumber(const std::string& text) {
  char* end = nullptr;
  errno = 0;
  const long number = strtol(text.c_str(), &end, 10);
  if (end == text.c_str() || errno != 0) return std::nullopt;
  return number;
}
