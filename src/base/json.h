#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

using Json = nlohmann::json;
/// Keeps members in the order in which they were added.
using OrderedJson = nlohmann::ordered_json;

/// Parses text from outside. Nothing for text that is no JSON or is nested deeper than
/// 32 levels (copying or printing a very deep document would overflow the stack) or holds more than
/// 1.5 million values, which can take 100 bytes each. A folder with 100,000 files has 1.3 million.
std::optional<Json> ParseJson(std::string_view text);

/// The member of an object, or a null value when `object` is no object or lacks it.
const Json& JsonMember(const Json& object, const char* key);

/// Conversions that never throw: texts count as the number they begin with; null,
/// arrays, objects and anything out of range give 0, false or an empty text.
int JsonToInt(const Json& value);
uint32_t JsonToUInt(const Json& value);
int64_t JsonToInt64(const Json& value);
uint64_t JsonToUInt64(const Json& value);
bool JsonToBool(const Json& value);
std::string JsonToString(const Json& value);
