#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/boost_asio.h"
#include "base/timer.h"
#include "relay/relay_backend.h"

/// What the back end pushes over the command link: remote actions, and word that policy commands
/// wait.
///
///   type (1 byte, 1: JSON) | 0 | length (u16, little-endian) | 5 unused | 0x0a | JSON text
///
/// The marker stands where a relay token has its zero byte.
class BackendNotifications {
 public:
  static constexpr char kMarker = 0x0a;

  BackendNotifications(std::shared_ptr<RelayBackend> backend, BoostAsio& pool)
      : backend_(std::move(backend)), policy_timer_(pool) {}

  /// The JSON text of a frame; nothing, with a log line, when it is not valid.
  static std::optional<std::string> ReadFrame(std::span<const std::byte> frame);
  /// Acts on a text. Belongs to the one thread of the pool.
  void Process(const std::string& text);
  /// Forgets policy updates that still wait: the next login brings the whole policy.
  void Cancel();

 private:
  void RunBackendCommands(const Json& commands);
  void UpdatePolicy(uint64_t command_bitmap);
  void DeliverPolicyUpdate();

  const std::shared_ptr<RelayBackend> backend_;
  std::shared_ptr<BoostAsio> actions_;   // made for the first remote action
  std::deque<uint64_t> policy_updates_;  // that the back-end machine has still to take
  Timer policy_timer_;
};
