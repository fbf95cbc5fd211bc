#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <string>

#include "base/registry.h"
#include "utility/configure.h"
#include "utility/start_up.h"
#include "utility/store.h"

namespace {

constexpr const char* kSound[] = {"Output sound on this computer only",
                                  "Output sound over the remote connection only",
                                  "Output sound both over the remote connection and on this "
                                  "computer"};

void PrintText(const char* label, const char* setting) {
  printf("%s%s\n", label, Registry::Instance().ReadString(setting).c_str());
}

void PrintFlag(const char* name, const char* setting, int fallback, bool inverted = false) {
  const bool on = (Registry::Instance().ReadInt(setting, fallback) != 0) != inverted;
  printf("%s: %s\n", name, on ? "Enable" : "Disable");
}

const char* Meaning(std::span<const Choice> choices, int stored) {
  const auto found = std::ranges::find(choices, stored, &Choice::stored);
  return found == choices.end() ? "Unknown" : found->meaning;
}

void PrintProxy() {
  Registry& registry = Registry::Instance();
  const int mode = registry.ReadInt("CloudProxyEnable");
  if (mode != 1 && mode != 2) {
    puts("Proxy settings: No proxy");
    return;
  }
  const std::string prefix = mode == 1 ? "CloudProxyAutoServer" : "CloudProxyManualServer";
  printf("Proxy settings: %s\n", mode == 1 ? "Auto" : "Manual");
  PrintText("  Server scheme: ", (prefix + "Scheme").c_str());
  PrintText("  Server host: ", (prefix + "Host").c_str());
  printf("  Server port: %d\n", registry.ReadInt((prefix + "Port").c_str()));
  PrintText("  Username: ", "CloudProxyAuthUser");
}

}  // namespace

int PrintSettings() {
  if (ExplainUnreadable()) return 1;
  Registry& registry = Registry::Instance();
  PrintText("Computer name: ", "CloudComputerName");
  PrintText("Deployed by: ", "CloudTeamName");
  PrintText("             ", "CloudTeamOwner");
  PrintFlag("Auto update", "AutoUpdateEnable", 1);
  PrintFlag("Auto launch", "AutoStart", 1);
  PrintFlag("Blank screen", "BlankScreen", 0);
  PrintFlag("FIPS", "EnableFips", 0);
  PrintFlag("Hide tray icon", "HideTrayIcon", 1);
  printf("Idle session timeout: %" PRIu64 " minute(s)\n",
         registry.ReadUint64("IdleSessionTimeout"));
  PrintFlag("Sync keyboard locks", "NoSyncKeyboardLocks", 0, true);
  printf("Sound: %s\n", kSound[GetSoundOption()]);
  printf("Additional password to connect: %s\n",
         Meaning(kSecurityOptions, registry.ReadInt("ReqPassword", 16)));
  printf("Request permission to connect:\n  %s\n",
         Meaning(kPermissionOptions, registry.ReadInt("ReqPermission")));
  PrintFlag("Lock screen at the start of session", "LockScreenOnConnect", 0);
  PrintFlag("Lock screen at the end of session", "LockScreenOnDisconnect", 0);
  if (!registry.ReadString("LastUploadLog").empty()) PrintText("Log ID: ", "LastUploadLog");
  PrintProxy();
  if (registry.HasKey("CloudRelayFrontEnd"))
    PrintText("Relay Front End (RFE): ", "CloudRelayFrontEnd");
  return 0;
}
