#pragma once

/// The states and signals of the machine that keeps the device logged in at the back end, for all
/// who must name them.

namespace BackendStates {
enum Index : int {
  EXIT,
  START,
  WAIT_LOGIN,
  LOGIN,
  PUT_SERVINFO,
  WAIT_LOGOUT,
  SEND_HBEAT,
  LOGOUT,
  CQMS_LOGIN,
  POLICY,
  SERVICE_TOKEN,
  UPDATE_POLICY,
  REMOVE_STREAMER,
  STATE_COUNT,
};
}  // namespace BackendStates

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
