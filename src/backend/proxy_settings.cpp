#include "backend/proxy_settings.h"

#include <algorithm>

#include "base/registry.h"

namespace {

ProxyInfo ReadServer(const std::string& prefix) {
  Registry& registry = Registry::Instance();
  ProxyInfo server;
  server.scheme = registry.ReadString((prefix + "Scheme").c_str(), "http");
  server.host = registry.ReadString((prefix + "Host").c_str());
  server.port = static_cast<uint16_t>(std::max(registry.ReadInt((prefix + "Port").c_str()), 0));
  server.auth_scheme = registry.ReadString("CloudProxyAuthScheme");
  server.user = registry.ReadString("CloudProxyAuthUser");
  server.password = registry.ReadCloudProxyAuthPassword();
  return server;
}

}  // namespace

bool ProxyInfo::IsValid() const { return scheme == "http" && !host.empty() && port != 0; }

std::string ProxyInfo::GetUserInfo() const {
  // Without a colon curl asks for the password, and its question spoils the answer.
  const bool complete = user.empty() || (password.empty() && user.find(':') != std::string::npos);
  return complete ? user : user + ":" + password;
}

ProxyInfo CloudProxySettings::Selected() const {
  if (mode == 1) return auto_server;
  if (mode == 2) return manual_server;
  return {};
}

CloudProxySettings GetCloudProxySettings() {
  CloudProxySettings settings;
  switch (Registry::Instance().ReadInt("CloudProxyEnable")) {
    case 1:
      settings.mode = 1;
      settings.auto_server = ReadServer("CloudProxyAutoServer");
      break;
    case 2:
      settings.mode = 2;
      settings.manual_server = ReadServer("CloudProxyManualServer");
      break;
  }
  return settings;
}
