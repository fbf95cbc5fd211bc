#pragma once

#include <string>

#include "base/json.h"

/// A JSON document whose members are read by name, from the root or from one object
/// member of the root. Missing members read as nothing.
class CJsonParseExt {
 public:
  explicit CJsonParseExt(const std::string& text);
  /// A null value leaves the document unparsed.
  explicit CJsonParseExt(const Json& root);
  virtual ~CJsonParseExt() = default;

  bool IsParsed() const { return parsed_; }
  Json CopyRoot() const { return root_; }

  /// The member `key` of the root, or of the root's member `parent` when that is not
  /// empty. False, with a null `value`, when it is missing, null or an empty array or
  /// object.
  bool GetValue(const std::string& parent, const char* key, Json& value) const;
  int GetInt(const std::string& parent, const char* key, int fallback) const;
  std::string GetText(const std::string& parent, const char* key) const;
  /// root[key] = value; false for a null value.
  bool SetValue(const char* key, const Json& value);

  static bool ToBool(const Json& value) { return JsonToBool(value); }
  /// Empty for anything but a text.
  static std::string ToText(const Json& value);

 private:
  Json root_;
  bool parsed_ = false;
};
