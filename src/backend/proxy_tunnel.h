#pragma once

#include <cstdint>
#include <string>

#include "backend/proxy_settings.h"

/// Opens a tunnel to host:port through the proxy that the blocking socket `fd` is connected
/// to. Returns the proxy's HTTP status: 200, the tunnel is open; 0, there was no answer within
/// 30 s. The socket stays the caller's and holds nothing unread after a 200.
///
/// Basic notes in the configuration when the proxy asks for NTLM, for the next connection.
int SetupProxyBasic(int fd, const ProxyInfo& proxy, const std::string& host, uint16_t port);
int SetupProxyNTLM(int fd, const ProxyInfo& proxy, const std::string& host, uint16_t port);
