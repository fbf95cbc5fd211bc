#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "backend/relay_info.h"
#include "relay/relay_backend.h"
#include "relay/relay_connection.h"

/// A closed range, of which each delay is a random value: many computers must not return to a
/// failed server at the same moment.
struct DelayRange {
  std::chrono::milliseconds min;
  std::chrono::milliseconds max;
};

struct RelayTimes {
  using ms = std::chrono::milliseconds;
  using s = std::chrono::seconds;

  ms first_connect = ms(200);  // after new relay information
  DelayRange after_loss = {s(5), s(20)};
  DelayRange after_failure = {s(20), s(60)};
  ms heartbeat = s(25);
  ms session_start = s(5);  // from the viewer's acknowledgement to its request

  DelayRange info_refused = {s(540), s(720)};  // while the internet can be reached
  DelayRange info_offline[3] = {{s(1), s(3)}, {s(5), s(15)}, {s(10), s(300)}};
  DelayRange key_refresh = {s(43200), s(45000)};

  DelayRange zone_start = {s(60), s(300)};
  ms zone_round = s(30);
  std::chrono::seconds zone_echo = s(4);

  RelayLimits link;
};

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
