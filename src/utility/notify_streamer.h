#pragma once

#include <cstdint>

/// Asks the running service to act at once. `kind`: a UtilityRequest. 0 when the request is sent;
/// for an upload and a new device id only when the service answers that it succeeded, which an
/// upload may take minutes for. 1 is failure, told on standard error.
int NotifyStreamer(uint32_t kind);

/// True when this user may not change the settings of a computer that a team manages.
bool NeedAdminPrivileges();
