#include "session/controller_links.h"

#include <signal.h>
#include <unistd.h>

#include "base/quit_flag.h"
#include "desktop/launch.h"
#include "pipe/pipe_messages.h"
#include "relay/cloud_channel.h"
#include "session/auth_checksum.h"

std::string ControllerLinks::ProvenKey(std::span<const uint8_t> proof, const std::string& secret,
                                       const std::string& security_code) const {
  for (const std::string& key : relay_.RelayKeys())
    if (VerifyAuthChecksum(proof, key, secret, security_code)) return key;
  return "";
}

void ControllerLinks::ResetComponent() {
  backend_.env_.command_session_status_ = 0;
  backend_.env_.command_session_client_ = "";
}

bool ControllerLinks::StartChannel(const RelayInfo& info, std::function<bool()> on_setup) {
  return CloudChannel::Create(info, std::move(on_setup));
}

bool ControllerLinks::LaunchChat() { return ::LaunchChat(PipeSocketName(PIPE_CHAT)); }

void ControllerLinks::RestartService() { EndProcess(); }
