#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// One region of the relay service, with the echo times measured to it. The command link's
/// thread owns the samples; an echo works on the descriptive fields, which never change.
struct RelayZone {
  using Duration = std::chrono::nanoseconds;

  std::string zone;
  std::string region;
  std::string provider;
  std::string tier;
  std::string version;
  std::string ip;  // of the echo service
  uint16_t port = 443;
  std::string web_socket_url;  // measured instead when set

  /// Sends one echo and waits for it: the time it took, or `limit` when none came.
  Duration SendEcho(std::chrono::seconds limit) const;

  void Reset();
  /// Each sample weighs as much as all before it.
  void AddSample(Duration sample);

  size_t samples = 0;
  Duration average = Duration::max();
};

/// By name.
using RelayZones = std::map<std::string, std::shared_ptr<RelayZone>>;
