#pragma once

#include <string>
#include <vector>

#include "backend/relay_info.h"

/// The standing link to the relay, for those who steer it or need to know of it. RelayCommand is
/// the real one.
class CommandLink {
 public:
  virtual ~CommandLink() = default;

  /// Starts the link, or starts it again from the request for relay information.
  virtual void Reconnect() = 0;
  /// Closes the link; `restart` builds a new one from new relay information.
  virtual void Stop(bool restart) = 0;
  /// The present relay. Its QUIC server serves other channels too.
  virtual RelayInfo GetRelayInfo() const = 0;
  /// This host's keys that a viewer may have been given: the present one, and for a while after a
  /// change the one before. Never log them.
  virtual std::vector<std::string> RelayKeys() const = 0;
  /// Tells the relay to forget this host and stops. False when the relay did not confirm.
  virtual bool ShutdownRelay() = 0;
};
