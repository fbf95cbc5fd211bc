#pragma once

#include "presession/pre_session.h"
#include "session/session_parts.h"

/// The parts of a session through which the two desktops share what is copied.
void AddSharingParts(SessionParts& parts, const std::weak_ptr<PreSession>& channels);
