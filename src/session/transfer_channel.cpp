#include "session/transfer_channel.h"

#include "base/logger.h"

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
  if (!links->FindRelay(kTag, info, viewer_uuid)) return false;
  const auto tell_viewer = [send = std::move(send)](OrderedJson answer) {
    answer["request"] = "newSession";
    const std::string text = answer.dump();
    if (text.size() <= kLongestAnswer) return send(text);
    LogError(LOG_QMF, "[{}] Relay info oversize ({})", kTag, text.size());
    return false;
  };
  if (links->StartChannel(info, tell_viewer)) return true;
  LogError(LOG_QMF, "[{}] Failed to start new {} channel", kTag, type);
  return false;
}
