#include "session/controller_links.h"

#include <signal.h>
#include <unistd.h>

#include "relay/cloud_channel.h"

bool ControllerLinks::StartChannel(const RelayInfo& info, std::function<bool()> on_setup) {
  return CloudChannel::Create(info, std::move(on_setup));
}

void ControllerLinks::RestartService() { kill(getpid(), SIGTERM); }
