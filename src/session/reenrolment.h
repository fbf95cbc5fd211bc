#pragma once

#include <cstdint>
#include <string>

#include "session/controller_links.h"

/// Brings the login in line with a changed "rmm_code", which ties the computer to another
/// account: logs in or out, leaves the present team, restarts the service. Blocks for a request.
void UpdateRmmCode(ControllerLinks& links);

/// The back end's order to enrol again, with another deployment code; `team_id`: only while this
/// is the computer's team, 0: in any case. Restarts the service. Blocks for two requests.
void Redeploy(ControllerLinks& links, const std::string& code, bool reset, int64_t team_id);
