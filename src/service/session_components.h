#pragma once

#include "session/session_parts.h"

/// The components that remote sessions are put together from, as session control knows them.
SessionParts MakeSessionParts();
