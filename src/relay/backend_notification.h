#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/boost_asio.h"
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

  explicit BackendNotifications(std::shared_ptr<RelayBackend> backend)
      : backend_(std::move(backend)) {}

  /// The JSON text of a frame; nothing, with a log line, when it is not valid.
  static std::optional<std::string> ReadFrame(std::span<const std::byte> frame);
  /// To be held until the text is processed. Null when too many wait for that, or for their
  /// actions. Any thread may ask.
  std::shared_ptr<const void> TakePlace() const;
  /// Acts on a text. One thread at a time.
  void Process(const std::string& text);

 private:
  void RunBackendCommands(const Json& commands);

  const std::shared_ptr<RelayBackend> backend_;
  std::shared_ptr<BoostAsio> actions_;  // made for the first remote action
  const std::shared_ptr<const int> place_ = std::make_shared<int>();  // its owners are counted
};
