#include "utility/configure.h"

#include <fcntl.h>
#include <fmt/core.h>

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <vector>

#include "backend/backend_host.h"
#include "backend/region_info.h"
#include "base/registry.h"
#include "pipe/pipe_messages.h"
#include "utility/notify_streamer.h"
#include "utility/start_up.h"
#include "utility/store.h"

namespace {

struct Key {
  const char* name;
  const char* values;  // for the help
  const char* meaning;
  Store store;                // null: nothing to write
  std::string failure = "";   // empty: "Failed to set KEY=VALUE"
  uint32_t notification = 0;  // 0: the service notices the change by itself
};

/// For what should be gone: no matter if it was there.
Outcome Removed(const char* setting, const char* group = "DEFAULT") {
  Registry& registry = Registry::Instance();
  return Written(registry.RemoveKey(setting, group) ||
                 faccessat(AT_FDCWD, registry.Path().c_str(), W_OK, AT_EACCESS) == 0);
}

Outcome StoreSound(const std::string& value) {
  const std::optional<long> sound = LeadingNumber(value);
  if (!sound || *sound < 0 || *sound > 2) return Outcome::Refused;
  return Written(SetSoundOption(static_cast<int>(*sound)));
}

Outcome StoreServerId(const std::string& value) {
  const uint64_t id = value == "beqa" ? 241 : value == "gateway" ? kGatewayServerId : 0;
  if (id == 0 && value != "production") return Outcome::Refused;
  if (!Registry::Instance().WriteUint64("CloudServerID", id)) return Outcome::NotWritten;
  ForgetRegionTable();  // of the back end before
  return Outcome::Done;
}

Outcome StoreIdleTimeout(const std::string& value) {
  constexpr long kLongest = 9999;
  char* end = nullptr;
  const long minutes = strtol(value.c_str(), &end, 10);
  const bool is_number = end != value.c_str() && *end == '\0';
  if (!is_number || minutes < 0 || minutes > kLongest) return Outcome::Refused;
  return Written(
      Registry::Instance().WriteUint64("IdleSessionTimeout", static_cast<uint64_t>(minutes)));
}

Outcome StoreKeyboardLocks(const std::string& value) {
  if (value == "1") return Removed("NoSyncKeyboardLocks");
  if (value != "0") return Outcome::Refused;
  return Written(Registry::Instance().WriteInt("NoSyncKeyboardLocks", 1));
}

Outcome StoreRelayFrontEnd(const std::string& value) {
  if (value == "clear") return Removed("CloudRelayFrontEnd");
  return AnyText("CloudRelayFrontEnd")(value);
}

constexpr Choice kLogLevels[] = {{"trace", 0}, {"debug", 1},    {"info", 2}, {"warn", 3},
                                 {"err", 4},   {"critical", 5}, {"off", 6}};
constexpr Choice kLogSinks[] = {{"rotating", 0}, {"syslog", 1}, {"stdout", 2}};

const std::vector<Key>& Keys() {
  static const std::vector<Key> keys = {
      {"list", "all", "show the settings", nullptr},
      {"devname", "TEXT", "name of this computer for viewers", AnyText("CloudComputerName"), "",
       CLI_REQ_SET_DEVNAME},
      {"sec_opt", "0, 1, 2", "viewers also need: nothing, the security code, a Linux login",
       SecurityOption(), "Failed to set security option", CLI_REQ_SET_SECURITY_OPTION},
      {"securitycode", "TEXT", "the security code", Password("PW"), "Failed to set security code"},
      {"req_perm", "0, 1, 2, 3",
       "ask the user before a session: no; yes, and without an answer\n"
       "refuse; allow; refuse, but allow at the login screen",
       OneOf("ReqPermission", kPermissionOptions), "Failed to set request permission option"},
      {"lock_screen_on_connect", "0, 1", "lock the screen when a session begins",
       OneOf("LockScreenOnConnect", kOffOn), "Failed to set lock screen on connect option"},
      {"lock_screen_on_disconnect", "0, 1", "lock the screen when a session ends",
       OneOf("LockScreenOnDisconnect", kOffOn), "Failed to set lock screen on disconnect option"},
      {"idle_session_timeout", "0 - 9999", "minutes until an idle session ends, 0: never",
       StoreIdleTimeout, "Failed to set idle session timout, the value should be (0 - 9999)"},
      {"sound", "0, 1, 2", "heard on this computer, at the viewer, at both", StoreSound,
       "Failed to set sound option"},
      {"sync_keyboard_locks", "0, 1", "Caps Lock and the like follow the viewer's keyboard",
       StoreKeyboardLocks, "Failed to set sync keyboard locks option"},
      {"hide_window", "0, 1", "start without the window", OneOf("HideWindow", kOffOn),
       "Failed to set hide window option"},
      {"hide_tray_icon", "0, 1", "no icon in the panel", OneOf("HideTrayIcon", kOffOn),
       "Failed to set hide tray icon option"},
      {"auto_update", "0, 1", "keep the program up to date", OneOf("AutoUpdateEnable", kOffOn),
       "Failed to set auto update option"},
      {"update_need_report", "TEXT", "the version whose installation is still to be reported",
       AnyText("UpdateNeedReport"), "Failed to set update need report"},
      {"server_id", "production, beqa, gateway", "the back end", StoreServerId,
       "Failed to set server ID"},
      {"user_server", "HOST", "address of the gateway", AnyText("CloudUserServer"),
       "Failed to set user server"},
      {"user_port", "PORT", "port of the gateway", AnyText("CloudUserPort"),
       "Failed to set user port"},
      {"relayfe", "TEXT, clear", "front end of the relay; restarts the service", StoreRelayFrontEnd,
       "Failed to set relayfe", CLI_REQ_RESTART},
      {"fips", "0, 1", "validated cryptography only; restarts the service",
       OneOf("EnableFips", kOffOn), "Failed to set FIPS option", CLI_REQ_RESTART},
      {"os_name", "TEXT", "name of the operating system for the back end", AnyText("SysOSName"),
       "Failed to set OS name"},
      {"log_level", "trace, debug, info, warn, err, critical, off", "what the logs tell",
       OneOf("LogLevel", kLogLevels), "Failed to set debug level"},
      {"log_sink", "rotating, syslog, stdout", "where the logs go", OneOf("LogSink", kLogSinks),
       "Failed to set debug sink"},
      {"resetportal", "any", "ask again which screens a Wayland desktop shares",
       [](const std::string&) { return Removed("PortalScreencastRestoreToken", "*"); }},
      {"resetuuid", "any", "give this computer a new device id; restarts the service", nullptr,
       "The service has not confirmed a new device id", CLI_REQ_RESET_UUID},
      {"restart", "any", "restart the service", nullptr, "", CLI_REQ_RESTART},
  };
  return keys;
}

int Fail(const std::string& text, const std::string& reason = "") {
  fprintf(stderr, "%s\n%s", text.c_str(), reason.c_str());
  return 1;
}

}  // namespace

int ConfigureStreamer(const std::string& key, const std::string& value) {
  if (key.empty() || value.empty()) return 1;
  if (key == "list") return PrintSettings();
  const std::string unnamed = "Failed to set " + key + "=" + value;
  for (const Key& known : Keys()) {
    if (key != known.name) continue;
    std::string failure = known.failure.empty() ? unnamed : known.failure;
    if (key == "relayfe" && value == "clear") failure = "Failed to clear relayfe";
    switch (known.store ? known.store(value) : Outcome::Done) {
      case Outcome::Refused:
        return Fail(failure, fmt::format("Accepted values: {}\n", known.values));
      case Outcome::NotWritten:
        Fail(failure);
        ExplainUnwritable();
        return 1;
      case Outcome::Done:
        if (!known.notification || NotifyStreamer(known.notification) == 0) return 0;
        return Fail(known.store ? "The setting is stored. It holds when the service starts."
                                : failure);
    }
  }
  return Fail(unnamed, "There is no such key. \"QMUtility --help\" lists them.\n");
}

void PrintKeys() {
  constexpr int kIndent = 41;
  for (const Key& key : Keys()) {
    const int used = printf("  %-26s%s", key.name, key.values);
    const bool too_long = used >= kIndent;
    if (too_long) putchar('\n');
    std::string meaning = key.meaning;
    for (size_t at = 0; (at = meaning.find('\n', at)) != meaning.npos; ++at)
      meaning.insert(at + 1, kIndent, ' ');
    printf("%*s%s\n", too_long ? kIndent : kIndent - used, "", meaning.c_str());
  }
}

bool SetSoundOption(int sound) {
  if (sound < 0 || sound > 2) return false;
  return Registry::Instance().Change(
      {{"NoAudioToClient", sound == 0 ? "1" : "0"}, {"MuteServerAudio", sound == 1 ? "1" : "0"}});
}

int GetSoundOption() {
  const bool not_to_viewer = Registry::Instance().ReadBool("NoAudioToClient", true);
  const bool not_here = Registry::Instance().ReadBool("MuteServerAudio", false);
  if (not_to_viewer) return 0;
  return not_here ? 1 : 2;
}
