#pragma once

#include <cstdint>

#include "backend/machine_states.h"
#include "backend/relay_info.h"
#include "base/json.h"

/// What the command link needs of the rest of the service. Called on the link's own threads,
/// with no lock held.
class RelayBackend {
 public:
  virtual ~RelayBackend() = default;

  /// Asks the back end for a relay of info's category. Blocks; 20200 on success.
  virtual int GetRelayInfo(RelayInfo& info) = 0;
  virtual bool InternetReachable() = 0;
  virtual void SetRelayConnected(bool connected) = 0;

  /// The state of the back-end machine.
  virtual int State() = 0;
  /// The machine keeps the update until it rests.
  virtual void DeliverPolicyUpdate(uint64_t command_bitmap) = 0;
  /// Remote actions pushed by the back end. May take minutes.
  virtual void HandleAction(const Json& commands) = 0;
};
