#pragma once

#include <cstdint>

/// Asks the running service to act at once. `kind`: a UtilityRequest. With `wait` it is 0 only
/// when the service answers that it succeeded, which an upload may do after minutes; else when the
/// request is sent. 1 is failure, told on standard error.
int NotifyStreamer(uint32_t kind, bool wait);

/// True when this user may not change the settings of a computer that a team manages.
bool NeedAdminPrivileges();
