#pragma once

#include <vector>

#include "session/admission_ack.h"

/// Tells viewers why they have to go, a DisconnectReason, and closes their connections. However
/// many read nothing, it takes no longer than 2 s.
void SayFarewell(const std::vector<StreamPtr>& viewers, int reason);
