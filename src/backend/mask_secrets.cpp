#include "backend/mask_secrets.h"

#include <glib.h>

#include "base/json.h"

namespace {

constexpr char kMask[] = "******";

// Parts of field names whose value is a secret. The comment of a log upload tells the share code,
// and "redeploy" holds the code of a team.
#define SECRET_NAMES                                                                  \
  "token|password|pwd|qms_key|relay_key|rmm_code|team_code|deploy_code|session_code|" \
  "share_code|comment|default_credential|parameters|redeploy"

GRegex* Compile(const char* pattern) {
  return g_regex_new(pattern,
                     static_cast<GRegexCompileFlags>(G_REGEX_RAW | G_REGEX_CASELESS |
                                                     G_REGEX_OPTIMIZE | G_REGEX_DOTALL),
                     static_cast<GRegexMatchFlags>(0), nullptr);
}

std::string Replace(GRegex* regex, const std::string& text) {
  GError* error = nullptr;
  char* masked = g_regex_replace(regex, text.data(), static_cast<gssize>(text.size()), 0,
                                 "\\1******", static_cast<GRegexMatchFlags>(0), &error);
  std::string result = masked ? masked : kMask;
  g_free(masked);
  g_clear_error(&error);
  return result;
}

bool IsWebAddress(const std::string& text) {
  return text.starts_with("https://") || text.starts_with("http://");
}

/// Forms, URLs and JSON that is cut off or quoted: hides too much rather than too little.
std::string MaskText(const std::string& text) {
  static GRegex* const fields = Compile(
      "((?:" SECRET_NAMES
      ")[\\w.%\\]-]*+\\\\*\"?\\s*[=:]\\s*)(?:\\\\*\"(?:[^\"\\\\]|\\\\.)*+(?:\"|$)|[^&\\s\"]+)");
  static GRegex* const paths = Compile("(/(?:deploy|team)/)[^/?&\\s\"]+");
  // Of a session's report: the on-demand edition tells the share code there.
  static GRegex* const items = Compile("(&session_id=[-\\d]+(?:&option=\\d+)?&item=)[^&\\s\"]+");
  return Replace(items, Replace(paths, Replace(fields, text)));
}

bool IsSecret(const std::string& name) {
  static GRegex* const names = Compile(SECRET_NAMES);
  return g_regex_match(names, name.c_str(), static_cast<GRegexMatchFlags>(0), nullptr);
}

void MaskJson(Json& value) {
  if (value.is_string()) {
    const auto& text = value.get_ref<const std::string&>();
    value = MaskText(IsWebAddress(text) ? WithoutQuery(text) : text);
  } else if (value.is_object()) {
    for (auto& [name, member] : value.items()) {
      if (IsSecret(name))
        member = kMask;
      else
        MaskJson(member);
    }
  } else if (value.is_array()) {
    for (Json& element : value) MaskJson(element);
  }
}

}  // namespace

std::string WithoutQuery(const std::string& url) {
  const size_t end = url.find_first_of("?#");
  std::string shown = url.substr(0, end);
  if (const size_t host = shown.find("://"); host != shown.npos) {
    const size_t at = shown.substr(0, shown.find('/', host + 3)).rfind('@');
    if (at != shown.npos) shown.erase(host + 3, at - host - 2);
  }
  return end == url.npos ? shown : shown + "?" + kMask;
}

std::string MaskSecrets(const std::string& text) {
  auto json = ParseJson(text);
  if (!json || !json->is_structured()) return MaskText(text);
  MaskJson(*json);
  return json->dump(-1, ' ', false, Json::error_handler_t::replace);
}
