#pragma once

#include "presession/pre_session.h"
#include "session/session_parts.h"

/// The file browser and the file transfers of remote sessions, for ControllerSetup.
void AddFileParts(SessionParts& parts, const std::weak_ptr<PreSession>& channels);
