#include "session/transfer_channel.h"

#include "backend/relay_info.h"
#include "backend/results.h"
#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "FTC";
constexpr size_t kLongestAnswer = 2043;

}  // namespace

bool OpenTransferChannel(std::shared_ptr<ControllerLinks> links, const Json& request,
                         const std::string& type, const std::string& viewer_uuid,
                         std::function<bool(const std::string& answer)> send) {
  const int quic_version = JsonToInt(JsonMember(request, "quicVersion"));
  LogInfo(LOG_QMF, "[{}] New {} channel, client QUIC v{}", kTag, type, quic_version);
  RelayInfo info(type, quic_version);
  if (int result = links->GetRelayInfo(info, UriEscape(viewer_uuid)); result != kBackendSuccess) {
    LogError(LOG_QMF, "[{}] GetRelayInfo({}) failed with {}", kTag, type, result);
    return false;
  }
  OrderedJson answer;
  BuildRelayInfoJson(answer, info, true);
  answer["request"] = "newSession";
  const auto on_setup = [send = std::move(send), text = answer.dump()] {
    if (text.size() <= kLongestAnswer) return send(text);
    LogError(LOG_QMF, "[{}] Relay info oversize ({})", kTag, text.size());
    return false;
  };
  if (links->StartChannel(info, on_setup)) return true;
  LogError(LOG_QMF, "[{}] Failed to start new {} channel", kTag, type);
  return false;
}
