#include "base/json_parse_ext.h"

CJsonParseExt::CJsonParseExt(const std::string& text) {
  if (auto document = ParseJson(text)) {
    root_ = std::move(*document);
    parsed_ = true;
  }
}

CJsonParseExt::CJsonParseExt(const Json& root) : root_(root), parsed_(!root.is_null()) {}

bool CJsonParseExt::GetValue(const std::string& parent, const char* key, Json& value) const {
  value = nullptr;
  if (!key || !parsed_) return false;
  const Json& found = JsonMember(parent.empty() ? root_ : JsonMember(root_, parent.c_str()), key);
  if (found.empty()) return false;  // null counts as empty, a text never does
  value = found;
  return true;
}

int CJsonParseExt::GetInt(const std::string& parent, const char* key, int fallback) const {
  Json value;
  return GetValue(parent, key, value) ? JsonToInt(value) : fallback;
}

std::string CJsonParseExt::GetText(const std::string& parent, const char* key) const {
  Json value;
  return GetValue(parent, key, value) ? ToText(value) : "";
}

bool CJsonParseExt::SetValue(const char* key, const Json& value) {
  if (!key || value.is_null() || !(root_.is_object() || root_.is_null())) return false;
  root_[key] = value;
  return true;
}

std::string CJsonParseExt::ToText(const Json& value) {
  return value.is_string() ? value.get<std::string>() : "";
}
