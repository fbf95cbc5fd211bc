#include "session/controller_links.h"

#include <signal.h>
#include <unistd.h>

#include "backend/results.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/quit_flag.h"
#include "base/registry.h"
#include "base/text.h"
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

std::string ControllerLinks::ProvenKey(std::span<const uint8_t> proof, bool* rmm) const {
  *rmm = false;
  std::string key = ProvenKey(proof, SessionSecret(false));
  if (!key.empty()) return key;
  key = ProvenKey(proof, SessionSecret(true));
  *rmm = !key.empty();
  return key;
}

std::string ControllerLinks::SessionSecret(bool rmm) const {
  if (!rmm) return ServiceToken();
  return HasRmmCode() ? Registry::Instance().ReadRmmSessionPwd() : "";
}

void ControllerLinks::ResetComponent() {
  backend_.env_.command_session_status_ = 0;
  backend_.env_.command_session_client_ = "";
}

bool ControllerLinks::FindRelay(const char* tag, RelayInfo& info, const std::string& viewer_uuid) {
  // The text goes into a URL.
  const int result = backend_.GetRelayInfo(info, UriEscape(viewer_uuid));
  if (result == kBackendSuccess) return true;
  LogError(LOG_QMF, "[{}] GetRelayInfo({}) failed with {}", tag, info.category_, result);
  return false;
}

bool ControllerLinks::StartChannel(const RelayInfo& info,
                                   std::function<bool(OrderedJson relay)> tell) {
  return CreateChannel(
      info, [info, tell = std::move(tell)] { return tell(BuildRelayInfoJson(info, true)); });
}

bool ControllerLinks::CreateChannel(const RelayInfo& info, std::function<bool()> on_setup) {
  return CloudChannel::Create(info, std::move(on_setup));
}

bool ControllerLinks::LaunchChat() { return ::LaunchChat(PipeSocketName(PIPE_CHAT)); }

void ControllerLinks::RestartService() { EndProcess(); }
