#include "session/controller_links.h"

#include <signal.h>
#include <unistd.h>

#include "base/quit_flag.h"
#include "desktop/launch.h"
#include "pipe/pipe_messages.h"
#include "relay/cloud_channel.h"

void ControllerLinks::ResetComponent() {
  backend_.env_.command_session_status_ = 0;
  backend_.env_.command_session_client_ = "";
}

bool ControllerLinks::StartChannel(const RelayInfo& info, std::function<bool()> on_setup) {
  return CloudChannel::Create(info, std::move(on_setup));
}

bool ControllerLinks::LaunchChat() { return ::LaunchChat(PipeSocketName(PIPE_CHAT)); }

void ControllerLinks::RestartService() { EndProcess(); }
