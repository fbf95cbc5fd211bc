#include "base/json.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

namespace {

constexpr int kDeepest = 32;
constexpr int kMostValues = 1'500'000;

/// Counts rightly as far as the text is JSON, and no parser goes on from there.
bool IsTooDeepOrLong(std::string_view text) {
  int depth = 0;
  int values = 0;
  bool in_string = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (in_string && c == '\\') {
      ++i;
    } else if (c == '"') {
      in_string = !in_string;
    } else if (!in_string && (c == '[' || c == '{')) {
      if (++depth > kDeepest) return true;
    } else if (!in_string && (c == ']' || c == '}')) {
      --depth;
    }
    // Each but the first of a list has a comma before it.
    if (!in_string && (c == ',' || c == '[' || c == '{') && ++values > kMostValues) return true;
  }
  return false;
}

template <typename Integer>
Integer FromText(const std::string& text) {
  size_t begin = text.find_first_not_of(" \t\n\v\f\r");
  if (begin == text.npos) return 0;
  if (text[begin] == '+') ++begin;
  Integer value = 0;
  auto result = std::from_chars(text.data() + begin, text.data() + text.size(), value);
  return result.ec == std::errc() ? value : 0;
}

template <typename Integer>
Integer ToInteger(const Json& value) {
  switch (value.type()) {
    case Json::value_t::boolean:
      return value.get<bool>() ? 1 : 0;
    case Json::value_t::number_integer: {
      auto number = value.get<int64_t>();
      return std::in_range<Integer>(number) ? static_cast<Integer>(number) : 0;
    }
    case Json::value_t::number_unsigned: {
      auto number = value.get<uint64_t>();
      return std::in_range<Integer>(number) ? static_cast<Integer>(number) : 0;
    }
    case Json::value_t::number_float: {
      // The power of two above the largest value is exact, the largest value may not
      // be.
      double number = std::trunc(value.get<double>());
      double above = std::ldexp(1.0, std::numeric_limits<Integer>::digits);
      double lowest = std::is_signed_v<Integer> ? -above : 0;
      return number >= lowest && number < above ? static_cast<Integer>(number) : 0;
    }
    case Json::value_t::string:
      return FromText<Integer>(value.get_ref<const std::string&>());
    default:
      return 0;
  }
}

}  // namespace

std::optional<Json> ParseJson(std::string_view text) {
  // Watching the depth in the library's callback makes it search all siblings after each value.
  if (IsTooDeepOrLong(text)) return std::nullopt;
  Json document = Json::parse(text, nullptr, false);
  if (document.is_discarded()) return std::nullopt;
  return document;
}

const Json& JsonMember(const Json& object, const char* key) {
  static const Json none;
  if (!object.is_object()) return none;
  auto found = object.find(key);
  return found == object.end() ? none : *found;
}

int JsonToInt(const Json& value) { return ToInteger<int>(value); }
uint32_t JsonToUInt(const Json& value) { return ToInteger<uint32_t>(value); }
int64_t JsonToInt64(const Json& value) { return ToInteger<int64_t>(value); }
uint64_t JsonToUInt64(const Json& value) { return ToInteger<uint64_t>(value); }

bool JsonToBool(const Json& value) {
  if (value.is_number_float()) return value.get<double>() > 0;
  if (value.is_string() && value.get_ref<const std::string&>() == "true") return true;
  return ToInteger<uint64_t>(value) > 0;
}

std::string JsonToString(const Json& value) {
  if (value.is_string()) return value.get<std::string>();
  if (value.is_boolean()) return value.get<bool>() ? "true" : "false";
  if (value.is_number_float()) return fmt::format("{:f}", value.get<double>());
  if (value.is_number_unsigned()) return std::to_string(value.get<uint64_t>());
  if (value.is_number_integer()) return std::to_string(value.get<int64_t>());
  return "";
}
