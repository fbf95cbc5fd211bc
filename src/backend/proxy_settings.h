#pragma once

#include <cstdint>
#include <string>

/// An HTTP proxy and the account it wants.
struct ProxyInfo {
  std::string scheme = "http";
  std::string host;
  uint16_t port = 0;
  std::string auth_scheme = "basic";  // "basic" or "ntlm"; empty: basic until the proxy objects
  std::string user;
  std::string password;

  /// False: no proxy.
  bool IsValid() const;
  /// "user:password", "user:", or empty. A user name without a password may hold both.
  std::string GetUserInfo() const;
};

/// The proxy that the user configured for the cloud, as the configuration has it now.
struct CloudProxySettings {
  int mode = 0;  // 0 none, 1 automatic, 2 manual
  ProxyInfo auto_server;
  ProxyInfo manual_server;

  /// The server of the mode; not valid when none is to be used.
  ProxyInfo Selected() const;
};

/// Reads the settings afresh, so that a change counts from the next connection on.
CloudProxySettings GetCloudProxySettings();
