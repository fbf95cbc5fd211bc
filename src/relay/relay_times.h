#pragma once

#include <chrono>

#include "relay/relay_connection.h"

/// A closed range, of which each delay is a random value: many computers must not return to a
/// failed server at the same moment.
struct DelayRange {
  std::chrono::milliseconds min;
  std::chrono::milliseconds max;

  std::chrono::milliseconds Draw() const;
};

/// The pace of the command link.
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
  ms old_key = s(120);  // longer than a viewer needs to get in

  DelayRange zone_start = {s(60), s(300)};
  ms zone_round = s(30);
  s zone_echo = s(4);

  RelayLimits link;
};
