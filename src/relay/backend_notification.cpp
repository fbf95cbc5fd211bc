#include "relay/backend_notification.h"

#include <boost/asio/post.hpp>

#include "backend/mask_secrets.h"
#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/quit_flag.h"
#include "base/registry.h"

namespace {

constexpr char kTag[] = "RelayCmd";
constexpr uint8_t kJson = 1;
constexpr long kMostWaiting = 128;  // notifications of up to 16 KB

}  // namespace

std::optional<std::string> BackendNotifications::ReadFrame(std::span<const std::byte> frame) {
  ByteReader reader(frame);
  const uint8_t type = reader.U8();
  reader.Skip(1);
  const size_t length = reader.U16Le();
  reader.Skip(6);
  if (type != kJson) {
    LogError(LOG_OBJ, "[{}] Notification type error", kTag);
    return std::nullopt;
  }
  if (length > reader.left()) {
    LogError(LOG_OBJ, "[{}] Notification size error, expecting {} but got only {}", kTag, length,
             reader.left());
    return std::nullopt;
  }
  const auto text = reader.Bytes(length);
  return std::string(reinterpret_cast<const char*>(text.data()), text.size());
}

std::shared_ptr<const void> BackendNotifications::TakePlace() const {
  if (place_.use_count() <= kMostWaiting) return place_;
  LogError(LOG_QMF, "[{}] Too many notifications", kTag);
  return nullptr;
}

void BackendNotifications::Process(const std::string& text) {
  if (text.empty()) return;
  LogDebug(LOG_OBJ, "[{}] ProcessNotification \"{}\"", kTag, MaskSecrets(text));
  const auto notification = ParseJson(text);
  if (!notification) {
    return LogError(LOG_QMF, "[{}] Fail to parse {}", kTag,
                    "a notification of " + std::to_string(text.size()) + " bytes");
  }
  const Json& command = JsonMember(*notification, "backend_cmd");
  const Json& commands = JsonMember(command, "commands");
  const uint64_t team = JsonToUInt64(JsonMember(*notification, "qzb_team_id"));
  const std::string device = JsonToString(JsonMember(command, "dev_uuid"));
  Registry& registry = Registry::Instance();
  if (team != 0 && !device.empty() &&
      (team != registry.ReadUint64("CloudTeamID") || device != registry.ReadString("ServerUUID")))
    return;
  RunBackendCommands(commands);

  const uint64_t bitmap =
      JsonToUInt64(JsonMember(JsonMember(commands, "policy_cmd"), "command_bitmap"));
  if (bitmap == 0 && JsonToString(JsonMember(*notification, "cmd")) != "update_policy") return;
  // A device that is not logged in reads the policy with its next login.
  if (backend_->State() > BackendStates::WAIT_LOGIN) backend_->DeliverPolicyUpdate(bitmap);
}

void BackendNotifications::RunBackendCommands(const Json& commands) {
  if (commands.is_null()) return;
  if (!actions_) actions_ = std::make_shared<BoostAsio>("RELAY_ACT", 1);
  // A script may run for minutes: the pool keeps itself until then, and nobody waits for it.
  boost::asio::post(actions_->context(),
                    [pool = actions_, backend = backend_, place = place_, commands] {
                      if (!g_QuitRequested) backend->HandleAction(commands);
                    });
}
