#include "service/pipe_dispatch.h"

#include <algorithm>
#include <charconv>
#include <thread>

#include "backend/backend_api.h"
#include "backend/enrolment.h"
#include "backend/results.h"
#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/quit_flag.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "dbus/service.h"
#include "pipe/pipe_table.h"
#include "presence/be_mach.h"
#include "service/peer.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Core";
constexpr int kEnrolmentRefused = 2;  // see VerifyDeployCode

/// Not when it has just answered and is about to end: what comes now would be lost.
bool IsBusy(const std::future<void>& task) {
  return task.valid() && task.wait_for(100ms) != std::future_status::ready;
}

/// The parts of a payload that are separated by zero bytes.
class Texts {
 public:
  Texts(const char* data, size_t size) : reader_(data, size) {}
  std::string Next() { return reader_.Text(); }

 private:
  ByteReader reader_;
};

/// The back end's id of a session; 0 for anything else.
int64_t SessionId(const std::string& text) {
  int64_t id = 0;
  std::from_chars(text.data(), text.data() + text.size(), id);
  return id;
}

Json ParseAgentData(const char* data, size_t size) {
  auto json = ParseJson({data, size});
  if (json && json->is_object()) return *json;
  LogError(LOG_OBJ, "[{}] Failed to parse {}", kTag, data);
  return nullptr;
}

/// Enrols the computer for that program, which alone learns the result. When it has gone, or this
/// thread was interrupted, nothing more happens.
void EnrolFor(const std::weak_ptr<PipeMgr>& asker, const ucred& peer, const std::string& code) {
  const auto still_there = [&asker] {
    auto program = asker.lock();
    return program && program->running() && !ThreadInterrupted() ? program : nullptr;
  };
  int result = kEnrolmentRefused;
  std::vector<std::string> messages = {
      "You are not allowed to change the settings of remote access."};
  // The orders of a team run as root, and this program may be anybody's who sits here.
  const bool allowed = MayConfigure(peer, true);
  if (!still_there()) return;
  if (allowed) {
    result = VerifyDeployCode(code, false, messages, true);
  } else {
    LogWarning(LOG_QMF, "[{}] User {} may not enrol this computer", kTag, peer.uid);
  }
  if (const auto program = still_there()) {
    program->Send(QMFEAT_NOTIFY_BE_SERVER_DCODE_RESULT, result,
                  messages.empty() ? "" : messages.front());
  }
}

}  // namespace

void PipeDispatch::pipeMsgCallback(PIPE_TYPE pipe, int type, int cmd_id, const char* data,
                                   size_t size) {
  switch (pipe) {
    case PIPE_GUI:
      return OnGui(type, cmd_id, data, size);
    case PIPE_CHAT:
      return OnChat(type, cmd_id, data, size);
    case PIPE_AGENT:
      return OnAgent(type, cmd_id, data, size);
  }
}

void PipeDispatch::OnGui(int type, int cmd_id, const char* data, size_t size) {
  switch (type) {
    case QMFEAT_NOTIFY_BE_SERVER_LOGIN:
      return Login();
    case QMFEAT_NOTIFY_BE_SERVER_CLIENT_TERMINATE:
      return g_PipeMgrs.Stop(PIPE_GUI);
    case QMFEAT_NOTIFY_BE_SERVER_LOGOUT:
      parts_.backend->env_.user_offline_ = true;
      g_PipeMgrs.Stop(PIPE_GUI);
      return parts_.backend->Offline();
    case QMFEAT_NOTIFY_BE_SERVER_UPDATE_SETTING:
      return ApplySettings();
    case QMFEAT_NOTIFY_BE_SERVER_UPLOAD_LOG:
      LogInfo(LOG_QMF, "[{}] Uploading log from UI", kTag);
      return parts_.controller->log_upload().UploadLogs(LogUpload::FOR_USER);
    case QMFEAT_NOTIFY_BE_SERVER_VERIFY_DCODE:
      if (data) Enrol(data);
      return;
    case GUI_NOTIFY_QMFEAT_BLANK_SCREEN_CHANGED:
      if (auto screen = ScreenMgr::Instance()) screen->OnBlankScreenTimer();
      return parts_.controller->PostToAll(EVENT_SEND_STATUS);
    case GUI_NOTIFY_QMFEAT_LOCK_KBMS_CHANGED:
      LogInfo(LOG_QMF, "[{}] Lock keyboard and mouse setting changed", kTag);
      if (auto screen = ScreenMgr::Instance()) screen->OnLockKbmsTimer();
      return parts_.controller->PostToAll(EVENT_SEND_STATUS);
    case GUI_NOTIFY_QMFEAT_PROXY_CHANGED:
      LogInfo(LOG_QMF, "[{}] Proxy setting changed", kTag);
      // A device that the old proxy kept offline may be in a pause of up to an hour.
      parts_.backend->env_.internet_reachable_ = true;
      if (parts_.backend->BackendState() != QMSZorBEMach::WAIT_LOGOUT) return;
      LogInfo(LOG_QMF, "[{}] Disconnect streamer", kTag);
      return parts_.backend->Signal(PROSIG_SYS2BE_DISCONNECT);
    case GUI_NOTIFY_QMFEAT_GATHER_SYSTEM_INFO:
      return parts_.controller->log_upload().GatherSystemInfo();
    case GUI_NOTIFY_QMFEAT_GUI_READY:
      LogInfo(LOG_QMF, "[{}] GUI is ready", kTag);
      return parts_.controller->admission().permission().SetGuiReady(true);
    case GUI_NOTIFY_QMFEAT_PERMISSION_RESPONSE:
      LogInfo(LOG_QMF, "[{}] GUI permission request dialog response = {}", kTag, cmd_id);
      return parts_.controller->admission().permission().SetResponse(cmd_id);
    case GUI_NOTIFY_QMFEAT_CHECK_UPDATES:
      return updates_.Answer(cmd_id, data ? data : "");
    case GUI_NOTIFY_QMFEAT_QLID_IS_ADMIN:
      return AnswerIsTeamAdmin(data, size);
    case GUI_NOTIFY_QMFEAT_CLOSE_SESSION:
      LogInfo(LOG_QMF, "[{}] GUI close session, session id = {}", kTag, data ? data : "");
      return parts_.controller->DisconnectAll(DISCONNECT_BY_USER);
  }
}

void PipeDispatch::Login() {
  QMSZorBEEnvData& env = parts_.backend->env_;
  env.user_offline_ = false;
  const std::string team = env.team_name_, owner = env.team_owner_;
  if (!team.empty() && !owner.empty() &&
      parts_.backend->BackendState() != QMSZorBEMach::WAIT_LOGIN) {
    DBus::Service::SetTeamName(team);
    DBus::Service::SetTeamOwner(owner);
    // The login that is under way may still fail, by what the user has just corrected.
    if (!env.signed_on_) env.login_requested_ = true;
    return;
  }
  LogInfo(LOG_QMF, "[{}] Login request", kTag);
  // The machine passes through START and LOGIN by itself.
  for (auto pause = 1ms; !g_QuitRequested && !ThreadInterrupted();
       pause = std::min(pause * 2, 50ms)) {
    int state = parts_.backend->BackendState();
    if (state == QMSZorBEMach::WAIT_LOGIN) return parts_.backend->Signal(PROSIG_SYS2BE_LOGIN);
    if (state > QMSZorBEMach::LOGIN) {
      LogInfo(LOG_QMF, "[{}] PostSignal PROSIG_SYS2BE_LOGOUT", kTag);
      env.RequestNewLogin();
      return parts_.backend->Signal(PROSIG_SYS2BE_LOGOUT);
    }
    std::this_thread::sleep_for(pause);
  }
}

void PipeDispatch::ApplySettings() {
  LogInfo(LOG_QMF, "[{}] QMFEAT_NOTIFY_BE_SERVER_UPDATE_SETTING", kTag);
  std::lock_guard lock(task_mutex_);
  if (IsBusy(settings_task_)) return;
  settings_task_ = std::async(std::launch::async, [this] {
    SetThreadName("ApplySettings");
    while (!g_QuitRequested) {
      if (parts_.backend->BackendState() == QMSZorBEMach::WAIT_LOGOUT)
        return parts_.backend->Signal(PROSIG_SYS2BE_INITHB_UPDATE);
      std::this_thread::sleep_for(100ms);
    }
  });
}

void PipeDispatch::Enrol(const std::string& code) {
  const auto program = g_PipeMgrs.Get(PIPE_GUI);
  if (!program) return;
  std::lock_guard lock(task_mutex_);
  const bool repeated = code == enrolment_code_ && program == enrolling_program_.lock();
  if (repeated && IsBusy(enrolment_)) return;
  // The one before may wait for a dialog that nobody sees any more.
  interrupt_.Set();
  interrupt_ = InterruptFlag();
  enrolling_program_ = program;
  enrolment_code_ = code;
  enrolment_ = std::async(std::launch::async,
                          [before = std::move(enrolment_), interrupt = interrupt_,
                           asker = std::weak_ptr(program), peer = program->peer(), code]() mutable {
                            SetThreadName("Enrol");
                            before = {};  // waits for its end
                            interrupt.Adopt();
                            EnrolFor(asker, peer, code);
                          });
}

void PipeDispatch::AnswerIsTeamAdmin(const char* data, size_t size) {
  Texts texts(data, size);
  std::string account = texts.Next(), password = texts.Next();
  LogDebug(LOG_QMF, "[{}] GUI_NOTIFY_QMFEAT_QLID_IS_ADMIN QLID = {}", kTag, account);
  if (account.empty() || password.empty()) return;

  Json answer;
  uint32_t http_status = 0;
  CBackendApi("", account, password).GetTeam(http_status, answer, "");
  const uint32_t result = http_status == 200 ? JsonToUInt(JsonMember(answer, "result")) : 0;
  bool is_admin = false;
  std::string message;
  const Json& team = JsonMember(JsonMember(answer, "data"), "business_team");
  if (result == kBackendSuccess && !team.is_null()) {
    const Json& user = JsonMember(team, "user");
    std::string role = JsonToString(JsonMember(user, "role"));
    is_admin =
        JsonToBool(JsonMember(user, "status")) &&
        JsonToString(JsonMember(team, "id")) == Registry::Instance().ReadString("CloudTeamID") &&
        JsonToString(JsonMember(user, "qlid")) == account && (role == "owner" || role == "admin");
    if (is_admin) {
      LogDebug(LOG_QMF, "[{}] Team user ({}) is owner/admin", kTag, account);
    } else {
      LogError(LOG_QMF, "[{}] Team user ({}) is not owner/admin", kTag, account);
      message = IsCloudServerID245() ? "You are not an admin on this Quillmere team."
                                     : "You are not an admin on this Quillmere Business team.";
    }
  }
  if (const Json& messages = JsonMember(answer, "messages");
      result != kBackendSuccess && messages.is_array() && !messages.empty()) {
    LogError(LOG_QMF, "[{}] Team failed with result: {}, messages: {}", kTag, result,
             messages.dump(-1, ' ', false, Json::error_handler_t::replace));
    message = JsonToString(messages.front());
  }

  std::string reply = account;
  if (!message.empty()) reply += '\0' + message;
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_GUI_QLID_IS_ADMIN, is_admin, reply);
}

void PipeDispatch::OnChat(int type, int cmd_id, const char* data, size_t size) {
  Texts texts(data, size);
  switch (type) {
    case QMCHAT_NOTIFY_QMFEAT_READY:
      return LogInfo(LOG_QMF, "[{}] QMChat is ready", kTag);
    case QMCHAT_NOTIFY_QMFEAT_EXIT:
      LogInfo(LOG_QMF, "[{}] QMChat exited", kTag);
      if (parts_.channels) parts_.channels->StopAllChats();
      return g_PipeMgrs.Stop(PIPE_CHAT);
    case QMCHAT_NOTIFY_QMFEAT_MESSAGE: {
      std::string session = texts.Next(), user = texts.Next(), text = texts.Next();
      if (cmd_id == CHAT_IN_SESSION || session.empty() || user.empty() || text.empty()) return;
      LogDebug(LOG_QMF, "[{}] Sending chat message to session {}", kTag, session);
      if (parts_.channels) parts_.channels->SendChatMessage(SessionId(session), text);
      return;
    }
    case QMCHAT_NOTIFY_QMFEAT_CLOSE_SESSION: {
      std::string session = texts.Next();
      LogDebug(LOG_QMF, "[{}] QMCHAT_NOTIFY_QMFEAT_CLOSE_SESSION, in-session = {}, session_id = {}",
               kTag, cmd_id, session);
      if (cmd_id == CHAT_IN_SESSION || session.empty()) return;
      if (parts_.channels) parts_.channels->DisconnectChat(SessionId(session), DISCONNECT_BY_USER);
      return;
    }
    case QMCHAT_NOTIFY_QMFEAT_CHAT_TRANSCRIPT_FINISHED: {
      std::string session = texts.Next(), path = texts.Next();
      LogDebug(LOG_QMF, "[{}] QMCHAT_NOTIFY_QMFEAT_CHAT_TRANSCRIPT_FINISHED msg = {}", kTag,
               session);
      const auto window = g_PipeMgrs.Get(PIPE_CHAT);
      if (!window || session.empty() || path.empty()) return;
      return parts_.controller->desktop().HandleChatTranscript(window->peer().uid, session, path);
    }
  }
}

void PipeDispatch::OnAgent(int type, int cmd_id, const char* data, size_t size) {
  QMSZorBEEnvData& env = parts_.backend->env_;
  switch (type) {
    case QMAGENT_NOTIFY_QMFEAT_CMPT_STATUS: {
      if (!data) return;
      Json status = ParseAgentData(data, size);
      int index = JsonToInt(JsonMember(status, "index"));
      if (index == 0) return;
      env.command_session_index_ = index;
      env.command_session_client_ = JsonToString(JsonMember(status, "displayname"));
      env.command_session_status_ = cmd_id;  // last: a waiting start looks at it
      return;
    }
    case QMAGENT_NOTIFY_QMFEAT_CMPT_SESSION: {
      if (!data || cmd_id != env.command_session_index_) return;
      Json session = ParseAgentData(data, size);
      if (session.is_null()) return;
      const std::string client = JsonToString(JsonMember(session, "displayname"));
      const std::string id = JsonToString(JsonMember(session, "session_id"));
      env.command_session_client_ = client;
      env.command_session_id_ = id;
      DBus::Service::SetCommandSessionClient(client);
      return DBus::Service::SetCommandSessionId(id);
    }
    case QMAGENT_NOTIFY_QMFEAT_CMPT_CLOSED:
      if (cmd_id == env.command_session_index_) EndComponent();
  }
}

void PipeDispatch::EndComponent() {
  QMSZorBEEnvData& env = parts_.backend->env_;
  env.command_session_index_ = 0;
  env.command_session_client_ = "";
  env.command_session_status_ = 0;
  DBus::Service::SetCommandSessionClient("");
  DBus::Service::SetCommandSessionId("");
}
