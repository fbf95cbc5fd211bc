#pragma once

#include "session/session_parts.h"

/// The real input, media and data channel of a session, for ControllerSetup.
SessionParts MakeDesktopParts();
