#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

/// How one option of the command line or of a deep link goes into the configuration. Each function
/// below that returns a Store makes one for a setting of `group`.
enum class Outcome { Done, Refused, NotWritten };
using Store = std::function<Outcome(const std::string& value)>;

/// One value of an option that has only a few.
struct Choice {
  const char* value;
  int stored;
  const char* meaning = "";  // for people
};
inline constexpr Choice kOffOn[] = {{"0", 0}, {"1", 1}};
inline constexpr Choice kSecurityOptions[] = {{"0", 16, "No additional password"},
                                              {"1", 20, "Require security code"},
                                              {"2", 24, "Require Linux login"}};
inline constexpr Choice kPermissionOptions[] = {
    {"0", 0, "Off"},
    {"1", 2, "Reject connection after request expires\n  (At login screen, reject automatically)"},
    {"2", 1, "Allow connection after request expires"},
    {"3", 3, "Reject connection after request expires\n  (At login screen, allow automatically)"}};

/// `choices` must last.
Store OneOf(const char* setting, std::span<const Choice> choices, const char* group = "DEFAULT");
Store AnyText(const char* setting, const char* group = "DEFAULT");
Store Password(const char* setting, const char* group = "DEFAULT");
Store SecurityOption(const char* group = "DEFAULT");

Outcome Written(bool written);
/// The decimal number that the text begins with.
std::optional<long> LeadingNumber(const std::string& text);
