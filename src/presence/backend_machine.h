#pragma once

#include <cstdint>
#include <string>

#include "backend/relay_info.h"
#include "presence/be_env_data.h"

/// The signals of the back-end machine. Only its waiting states accept any.
enum BackendSignal : int {
  PROSIG_NONE,
  PROSIG_SYS2BE_LOGIN,
  PROSIG_SYS2BE_LOGOUT,
  PROSIG_SYS2BE_DISCONNECT,
  PROSIG_SYS2BE_EXIT,
  PROSIG_SYS2BE_POLICY_UPDATE,  // value: the command bitmap, or 0
  PROSIG_SYS2BE_INITHB_UPDATE,
  PROSIG_SYS2BE_FORCE_RESTART,
  PROSIG_SYS2BE_FORCE_DISCONNECT_LOGOFF,
  PROSIG_BE2RELAY_CONNECT,
  PROSIG_BE2RELAY_DISCONNECT,
  PROSIG_BE2RELAY_EXIT,
  PROSIG_RELAY2BE_DISCONNECTED,
  PROSIG_RELAY2BE_EXITED,
  PROSIG_SYS2BE_DISCONNECT_NOTIFY,
};

/// The back-end machine as the rest of the service uses it, from any thread. QMSZorBEMach is the
/// real one.
class BackendMachine {
 public:
  virtual ~BackendMachine() = default;

  /// A QMSZorBEMach::StateIndex; -1 before the start.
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
