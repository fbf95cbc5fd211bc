#include "session/channel_admission.h"

#include <openssl/crypto.h>

#include <chrono>
#include <thread>

#include "base/json.h"
#include "base/logger.h"
#include "base/process.h"
#include "desktop/active_session_monitor.h"
#include "session/capabilities.h"
#include "session/permission_request.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Control";
constexpr auto kLimitWait = 10s;
constexpr auto kTranscriptLimit = 10s;

void LogAllowed(const Json& viewer, bool rmm, const char* kind) {
  LogInfo(LOG_QMF, "[{}] {}Allow \"{}\" for {} session", kTag, rmm ? "[RMM] " : "",
          JsonToString(JsonMember(viewer, "displayName")), kind);
}

}  // namespace

bool SameSecret(const std::string& one, const std::string& other) {
  return !one.empty() && one.size() == other.size() &&
         CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

int ChannelAdmission::DecideChat(const ZEPA_MSG& request, Json* viewer, bool* rmm) const {
  const bool proven =
      !links_->ProvenKey(ProofIn(request), rmm).empty();  // before any program runs for this viewer
  if (!proven || !channels_) return AUTH_REFUSED;
  const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  if (const std::string absence = ReasonOfAbsence(desktop); !absence.empty()) {
    LogError(LOG_QMF, "[{}] Reject chat session for {}", kTag, absence);
    return AUTH_SCREEN_LOCKED;
  }
  const auto json = ParseJson(JsonTextIn(request));
  if (!json) {
    LogError(LOG_QMF, "[{}] Failed to parse the request for a chat session", kTag);
    return AUTH_REFUSED;
  }
  *viewer = *json;
  LogAllowed(*viewer, *rmm, "chat");
  return AUTH_OK;
}

ChannelAdmission::ChannelPtr ChannelAdmission::TakePlace(const StreamPtr& stream,
                                                         LimitReached reached, const char* kind,
                                                         const std::function<ChannelPtr()>& make) {
  const auto deadline = std::chrono::steady_clock::now() + kLimitWait;
  while (true) {
    std::unique_lock lock(places_mutex_);
    const auto [full, limit] = (SessionMgr::Instance().*reached)();
    if (!full) return make();
    lock.unlock();
    LogError(LOG_QMF, "[{}] {} session limit ({}) reached, waiting...", kTag, kind, limit);
    if (!stream->connected() || std::chrono::steady_clock::now() > deadline) return nullptr;
    std::this_thread::sleep_for(1s);
  }
}

void ChannelAdmission::AuthChatSession(const StreamPtr& stream, const ZEPA_MSG& request) {
  if (!stream) return LogError(LOG_QMF, "[{}] AuthChatSession(): No connection or msg", kTag);
  Json viewer;
  bool rmm = false;
  int result = DecideChat(request, &viewer, &rmm);
  ChannelPtr chat;
  if (result == AUTH_OK) {
    chat = TakePlace(stream, &SessionMgr::ChatLimitReached, "Chat",
                     [&] { return channels_->CreateChat(stream, viewer, rmm); });
    if (!chat) result = AUTH_LIMIT;
  }
  SendChannelAck(stream, ACK_CHAT_SESSION, result);
  if (chat) RunChat(*chat);
}

void ChannelAdmission::RunChat(PreSessionChannels::Channel& chat) {
  Session& session = *chat.session();
  if (!desktop_->WaitChatLaunched()) return;
  StoreHideBubble("HideBubbleChatSession", session.viewer().hide_bubble);
  session.SetStarted(true);
  if (session.id() < 1)
    return LogError(LOG_QMF, "[{}] Chat session ID ({}) is invalid!", kTag, session.id());
  desktop_->SendChatMessage(false, std::to_string(session.id()), session.viewer().display_name, "");
  desktop_->RequestTranscript(false, session);
  chat.Run();
  session.SetStarted(false);
  FinishTranscript(session, kTranscriptLimit);
}

ChannelAdmission::ChannelPtr ChannelAdmission::AdmitFile(const StreamPtr& stream,
                                                         const ZEPA_MSG& request, int* result) {
  *result = AUTH_ACCOUNT_REFUSED;
  bool rmm = false;
  if (links_->ProvenKey(ProofIn(request), &rmm).empty() || !channels_) return nullptr;
  auto viewer = ParseJson(JsonTextIn(request));
  if (!viewer) {
    LogError(LOG_QMF, "[{}] Failed to parse the request for a file session", kTag);
    return nullptr;
  }
  LogAllowed(*viewer, rmm, "file");
  // Where no file session is allowed, nobody may try out passwords.
  if (SessionMgr::Instance().FileLimitReached().second == 0) return nullptr;
  // Before he gets a channel, whose end would close the connection on which he may try again.
  const std::string password = JsonToString(JsonMember(*viewer, "osPwd"));
  if (password.empty()) {
    *result = AUTH_NO_PASSWORD;
    return nullptr;
  }
  if (pam_auth(JsonToString(JsonMember(*viewer, "osAcct")), password) != 0) {
    LogError(LOG_QMF, "[{}] System account/password verification failed!!", kTag);
    return nullptr;
  }
  LogInfo(LOG_QMF, "[{}] System account/password verified", kTag);
  viewer->erase("osPwd");
  auto channel = TakePlace(stream, &SessionMgr::FileLimitReached, "File",
                           [&] { return channels_->CreateFile(stream, *viewer, rmm); });
  if (channel) *result = AUTH_OK;
  return channel;
}

void ChannelAdmission::AuthFileSession(const StreamPtr& stream, const ZEPA_MSG& request) {
  if (!stream) return;
  LogDebug(LOG_QMF, "[{}] AuthFileSession", kTag);
  int result = AUTH_ACCOUNT_REFUSED;
  const auto channel = AdmitFile(stream, request, &result);
  if (result != AUTH_OK) {
    LogInfo(LOG_QMF, "[{}] Reject a viewer from file session{}", kTag,
            result == AUTH_NO_PASSWORD ? " for missing password" : "");
    SendChannelAck(stream, ACK_FILE_SESSION, result, "");
    return;
  }
  const auto session = channel->session();
  const ViewerInfo viewer = session->viewer();
  LogInfo(LOG_QMF, "[{}] Accept \"{}\" for file session", kTag, viewer.display_name);
  session->SetStarted(true);
  const int64_t id = session->id();
  LogInfo(LOG_QMF, "[{}] File session id: {}", kTag, id);
  const Json answer = {
      {"featureOp", fmt::format("{:#08x}", viewer.feature_options & kHiddenFilesOption)},
      {"fileSessionID", std::to_string(id)},
      {"sessionKey", session->key()}};
  SendChannelAck(stream, ACK_FILE_SESSION, AUTH_OK, answer.dump());
  StoreHideBubble("HideBubbleFileSession", viewer.hide_bubble);
  channel->Run();
  channels_->DisconnectFTC(id, 0);
}

namespace {

/// The id and key by which a viewer names its session. False, with a line in the log, when they
/// are not there; such a viewer gets no answer.
bool ReadSessionKey(const StreamPtr& stream, const ZEPA_MSG& request, const char* id_member,
                    int64_t* id, std::string* key) {
  const auto json = stream ? ParseJson(JsonTextIn(request)) : std::nullopt;
  if (json) {
    *id = JsonToInt64(JsonMember(*json, id_member));
    *key = JsonToString(JsonMember(*json, "sessionKey"));
  }
  const bool valid = json && *id >= 0 && !key->empty();
  if (!valid) LogError(LOG_QMF, "[{}] Invalid parameter", kTag);
  return valid;
}

}  // namespace

void ChannelAdmission::AuthFileTransferChannel(const StreamPtr& stream, const ZEPA_MSG& request) {
  LogDebug(LOG_QMF, "[{}] AuthFileTransferChannel", kTag);
  int64_t id = 0;
  std::string key;
  if (!ReadSessionKey(stream, request, "fileSessionID", &id, &key)) return;
  const auto remote = find_remote_(key);
  if (remote) {
    id = remote->id();
    LogInfo(LOG_QMF, "[{}] Found key in remote session, session_id: {}", kTag, id);
  } else {
    const auto file = SessionMgr::Instance().FindSessionById(id);
    // One that has ended stays here until the reports of its files have arrived.
    if (!file || !file->admitted() || !SameSecret(file->key(), key)) {
      LogError(LOG_QMF, "[{}] Failed to find session key in file, session_id: {}", kTag, id);
      id = 0;
    }
  }
  Attach(stream, ACK_FILE_TRANSFER, id > 0, id, remote != nullptr);
}

void ChannelAdmission::AuthUsbOp(const StreamPtr& stream, const ZEPA_MSG& request) {
  LogDebug(LOG_QMF, "[{}] AuthUsbOp", kTag);
  int64_t id = 0;
  std::string key;
  if (!ReadSessionKey(stream, request, "remoteSessionID", &id, &key)) return;
  const auto remote = find_remote_(key);
  LogInfo(LOG_QMF, "[{}] USBOP session {}", kTag, remote ? "accepted" : "rejected");
  Attach(stream, ACK_USB, remote != nullptr, remote ? remote->id() : 0, true);
}

void ChannelAdmission::Attach(const StreamPtr& stream, AckType type, bool admit, int64_t id,
                              bool of_remote_session) {
  const auto channel =
      admit && channels_ ? channels_->CreateFTC(stream, id, of_remote_session) : nullptr;
  SendChannelAck(stream, type, channel ? AUTH_OK : AUTH_REFUSED);
  if (channel) channel->Run();
}
