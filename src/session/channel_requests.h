#pragma once

#include "session/admission_ack.h"
#include "session/controller_links.h"

/// Has the agent start a component for a viewer; 0 when it did.
using ComponentStarter = std::function<int(const std::string& request)>;

/// Serves a viewer's request for a channel, which comes on the command link: checks its proof,
/// asks the back end for a relay of that kind, starts a cloud channel there (or a component
/// through the agent) and tells the viewer where it is.
///
/// Blocks for the back end and then for up to 15 s until the viewer uses the channel.
/// An unproven viewer gets no answer.
void ServeChannelRequest(ControllerLinks& links, const ComponentStarter& start_component,
                         const StreamPtr& stream, const ZEPA_MSG& request);
