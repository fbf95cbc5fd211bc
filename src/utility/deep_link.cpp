#include "utility/deep_link.h"

#include <glib.h>

#include <algorithm>
#include <boost/url/parse.hpp>
#include <boost/url/url.hpp>
#include <boost/url/url_view.hpp>
#include <cstdint>
#include <cstdio>
#include <map>

#include "base/logger.h"
#include "base/registry.h"
#include "pipe/pipe_messages.h"
#include "utility/notify_streamer.h"
#include "utility/start_up.h"
#include "utility/store.h"

namespace {

constexpr char kScheme[] = "qz-streamer";
constexpr char kHost[] = "com.quillmere.streamer";
constexpr char kGroup[] = "RMM";
constexpr uint64_t kDefaultTtl = 120;  // seconds
constexpr int kNoPassword = 16;

struct RmmQueryCounters {
  int recognised = 0;
  int failed = 0;
};

int Error(const std::string& text) {
  LogError(LOG_OBJ, "[{}] {}", kTag, text);
  fprintf(stderr, "%s\n", text.c_str());
  return 1;
}

/// The value as a log or a terminal may show it.
std::string Shown(const std::string& name, const std::string& value) {
  return name == "rmm_session_pwd" || name == "securitycode" ? "******" : value;
}

Outcome StoreTtl(const std::string& value) {
  const std::optional<long> seconds = LeadingNumber(value);
  if (!seconds) return Outcome::Refused;
  return Written(Registry::Instance().WriteUint64(
      "rmm_session_pwd_ttl", *seconds == 0 ? kDefaultTtl : static_cast<uint64_t>(*seconds),
      kGroup));
}

const std::map<std::string, Store> kParameters = {
    {"rmm_code", AnyText("rmm_code", kGroup)},
    {"rmm_session_pwd", Password("rmm_session_pwd", kGroup)},
    {"rmm_session_pwd_ttl", StoreTtl},
    {"sec_opt", SecurityOption(kGroup)},
    {"securitycode", Password("PW", kGroup)},
    {"req_perm", OneOf("ReqPermission", kPermissionOptions, kGroup)},
    {"hidetrayicon", OneOf("HideTrayIcon", kOffOn)},
    {"force_disconnect",
     [](const std::string&) { return Written(NotifyStreamer(CLI_REQ_FORCE_DISCONNECT) == 0); }},
};

void rmm_handle_query(const std::string& name, const std::string& value,
                      RmmQueryCounters& counters) {
  const std::string shown = Shown(name, value);
  LogDebug(LOG_OBJ, "[{}] rmm_handle_query(\"{}\", \"{}\")", kTag, name, shown);
  if (name.empty() || value.empty()) {
    ++counters.failed;
    Error(fmt::format("[RMM] rmm_handle_query({}, {}) failed", name, shown));
    return;
  }
  const auto known = kParameters.find(name);
  Outcome outcome = Outcome::NotWritten;
  if (known != kParameters.end()) {
    ++counters.recognised;
    outcome = known->second(value);
  }
  if (outcome == Outcome::Done) return;
  ++counters.failed;
  Error(outcome == Outcome::Refused ? fmt::format("[RMM] Invalid option for {}: {}", name, shown)
                                    : fmt::format("[RMM] Failed setting {} to {}", name, shown));
}

/// Gives the value of a key that is missing or 0.
bool Complete(const char* key, uint64_t value) {
  Registry& registry = Registry::Instance();
  if (registry.ReadUint64(key, 0, kGroup) != 0 || registry.WriteUint64(key, value, kGroup))
    return true;
  Error(fmt::format("[RMM] Failed setting {} to {}", key, value));
  return false;
}

std::string Asterisks(const std::string& password) {
  return std::string(g_utf8_strlen(password.c_str(), -1), '*');
}

/// The option behind a stored number, empty for 0 and for what no option stands for.
std::string OptionOf(const char* key, std::span<const Choice> choices) {
  const uint64_t stored = Registry::Instance().ReadUint64(key, 0, kGroup);
  if (stored == 0) return "";
  const auto found = std::ranges::find(choices, stored, &Choice::stored);
  if (found != choices.end()) return found->value;
  Error(fmt::format("[RMM] {} has invalid value of {:x}", key, stored));
  return "";
}

}  // namespace

int HandleURI(const std::string& uri) {
  if (uri.empty()) return Error("[RMM] URI is empty");
  const auto parsed = boost::urls::parse_uri(uri);
  if (!parsed) return Error("[RMM] Invalid URI");
  const boost::urls::url_view link = *parsed;
  if (link.scheme() != kScheme) return Error("[RMM] Unsupported URI scheme");
  if (link.host() != kHost) return Error("[RMM] Unsupported URI host");
  if (link.encoded_query().empty()) return Error("[RMM] Empty query");
  if (ExplainUnwritable()) return 1;

  LogInfo(LOG_OBJ, "[{}] HandleURI({}://{})", kTag, kScheme, kHost);  // the values follow, masked
  std::map<std::string, bool> given;
  RmmQueryCounters counters;
  for (const auto& parameter : link.params()) {
    given[parameter.key] = true;
    rmm_handle_query(parameter.key, parameter.value, counters);
  }
  if (counters.recognised == 0 || counters.failed != 0) return 1;
  if (given["rmm_session_pwd"] && !Complete("rmm_session_pwd_ttl", kDefaultTtl)) return 1;
  if (!Complete("ReqPassword", kNoPassword)) return 1;

  if (given["rmm_code"] && NotifyStreamer(CLI_REQ_RMM_CODE) != 0)
    return Error("[RMM] Failed to notify the streamer of rmm_code");
  if ((given["rmm_session_pwd"] || given["rmm_session_pwd_ttl"]) &&
      NotifyStreamer(CLI_REQ_RMM_SESSION_PWD) != 0)
    return Error("[RMM] Failed to notify the streamer of rmm_session_pwd or ttl");
  return 0;
}

int PrintRmmUri() {
  if (ExplainUnreadable()) return 1;
  Registry& registry = Registry::Instance();
  if (!registry.HasGroup(kGroup)) return 0;

  boost::urls::url link;
  link.set_scheme(kScheme);
  link.set_host(kHost);
  auto add = [&link](const char* name, const std::string& value) {
    link.params().append({name, value});
  };
  if (registry.HasKey("rmm_code", kGroup))
    add("rmm_code", registry.ReadString("rmm_code", "", kGroup));
  if (registry.HasKey("rmm_session_pwd", kGroup))
    add("rmm_session_pwd", Asterisks(registry.ReadRmmSessionPwd()));
  if (registry.HasKey("rmm_session_pwd_ttl", kGroup))
    add("rmm_session_pwd_ttl", registry.ReadString("rmm_session_pwd_ttl", "", kGroup));
  if (std::string option = OptionOf("ReqPassword", kSecurityOptions); !option.empty())
    add("sec_opt", option);
  if (registry.HasKey("PW", kGroup)) add("securitycode", Asterisks(registry.ReadGroupPwd(kGroup)));
  if (std::string option = OptionOf("ReqPermission", kPermissionOptions); !option.empty())
    add("req_perm", option);
  if (registry.HasKey("HideTrayIcon")) add("hidetrayicon", registry.ReadString("HideTrayIcon"));
  printf("%s\n", link.c_str());
  return 0;
}
