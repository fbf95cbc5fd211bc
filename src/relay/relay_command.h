#pragma once

#include <memory>

#include "backend/relay_info.h"
#include "relay/relay_backend.h"
#include "relay/relay_times.h"

/// The standing link to the relay, on which viewers ask for channels and the back end pushes
/// notifications.
///
/// A link serves one request and is then replaced at once; a lost one is replaced after a random
/// delay. All decisions are made on one thread, "RELAY_CMD_0"; what links report is bound to the
/// link it came from, so that nothing that an old link left behind touches its successor.
class RelayCommand {
 public:
  explicit RelayCommand(std::shared_ptr<RelayBackend> backend, const RelayTimes& times = {});
  /// Stops, and waits for the thread.
  ~RelayCommand();

  /// Starts the link, or starts it again from the request for relay information.
  void Reconnect();
  /// Closes the link; `restart` builds a new one from new relay information.
  void Stop(bool restart);
  /// The present relay. Its QUIC server serves other channels too.
  RelayInfo GetRelayInfo() const;
  /// Tells the relay to forget this host and stops. False when the relay did not confirm.
  bool ShutdownRelay();

 private:
  class Core;
  const std::shared_ptr<Core> core_;
};
