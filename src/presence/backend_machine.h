#pragma once

#include <cstdint>
#include <string>

#include "backend/machine_states.h"
#include "backend/relay_info.h"
#include "presence/be_env_data.h"

/// The back-end machine as the rest of the service uses it, from any thread. QMSZorBEMach is the
/// real one.
class BackendMachine {
 public:
  virtual ~BackendMachine() = default;

  /// A BackendStates::Index; -1 before the start.
  virtual int BackendState() const = 0;
  /// Hands the signal to the current state, on this thread.
  virtual void Signal(BackendSignal signal, uint64_t value = 0) = 0;
  /// Ends the sessions and, when the user wants it offline, takes the device off the back end.
  virtual void Offline() = 0;
  /// Asks the back end for a relay of the category in `info`. 20200: `info` is filled. Else 0.
  /// Blocks; one look-up runs at a time.
  virtual int GetRelayInfo(RelayInfo& info, const std::string& client_uuid) = 0;

  QMSZorBEEnvData env_;
};
