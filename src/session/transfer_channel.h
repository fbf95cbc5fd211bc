#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/json.h"
#include "session/controller_links.h"

/// Answers a viewer's "newSession": asks the back end for a relay, starts a channel there and
/// tells the viewer by `send` where it is. `type`: what the channel is for.
///
/// Blocks for the back end and for up to 15 s until the viewer uses the channel; `send` is called
/// on the channel's thread, also after that. Keeps nothing of its caller: who asked may be gone.
bool OpenTransferChannel(std::shared_ptr<ControllerLinks> links, const Json& request,
                         const std::string& type, const std::string& viewer_uuid,
                         std::function<bool(const std::string& answer)> send);
