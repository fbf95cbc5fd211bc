#include "session/desktop_programs.h"

#include <fcntl.h>
#include <unistd.h>

#include <charconv>
#include <chrono>
#include <thread>

#include "backend/curl_command.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "desktop/active_session_monitor.h"
#include "pipe/pipe_table.h"
#include "sessiontable/session_mgr.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kTag[] = "Control";
constexpr auto kLaunchLimit = 5s;
constexpr auto kLastRecords = 2s;
constexpr auto kPollPeriod = 100ms;
constexpr auto kComponentLimit = 10s;
constexpr auto kComponentPoll = 500ms;
constexpr int kComponentStarted = 2;

/// Adds the record to a file of the service's own, which nobody can exchange while it is uploaded;
/// an empty `copy` becomes a new one. False unless `path` is a regular file of that user.
bool TakeRecord(uid_t user, const std::string& path, std::string* copy) {
  const std::string file = copy->empty() ? CreateRuntimeTmpFile("transcript", "") : *copy;
  const UniqueFd fd(open(file.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
  const bool taken = fd && AppendPlainFile(path, fd.get(), user);
  if (taken)
    *copy = file;
  else if (copy->empty())
    unlink(file.c_str());
  return taken;
}

bool UploadChatTranscript(const std::string& url, const std::string& path,
                          std::chrono::seconds limit) {
  CurlCommand curl;
  curl.SetMethod(CurlCommand::PUT);
  curl.SetUrl(url);
  curl.SetOptions(
      {"--data-binary " + ShellQuote("@" + path), fmt::format("--max-time {}", limit.count())});
  std::string error, response;
  uint32_t status = 0;
  curl.Run(error, status, response);
  LogInfo(LOG_QMF, "[{}] Upload chat transcript file success: {}, http code: {}", kTag,
          status == 200, status);
  return status == 200;
}

void AddText(std::string* data, const std::string& text) { data->append(text).push_back('\0'); }

}  // namespace

bool DesktopPrograms::WaitChatLaunched() {
  if (g_PipeMgrs.IsRunning(PIPE_CHAT)) return true;
  std::lock_guard lock(launch_mutex_);
  if (g_PipeMgrs.IsRunning(PIPE_CHAT)) return true;
  g_PipeMgrs.Drop(PIPE_CHAT);
  if (!links_->LaunchChat()) return false;
  const auto deadline = steady_clock::now() + kLaunchLimit;
  while (!g_PipeMgrs.IsRunning(PIPE_CHAT)) {
    if (steady_clock::now() > deadline) {
      LogError(LOG_QMF, "[{}] Timeout launching QMChat", kTag);
      return false;
    }
    std::this_thread::sleep_for(kPollPeriod);
  }
  return true;
}

bool DesktopPrograms::SendChatMessage(bool in_session, const std::string& session_id,
                                      std::string user, const std::string& text) {
  if (session_id.empty() || user.empty()) return false;
  user.resize(std::min(user.find('@', 1), user.size()));
  std::string data;
  for (const std::string& part : {session_id, user, text, std::string()}) AddText(&data, part);
  return g_PipeMgrs.Send(PIPE_CHAT, QMFEAT_NOTIFY_QMCHAT_MESSAGE, in_session, data);
}

void DesktopPrograms::RequestTranscript(bool in_session, Session& session) {
  if (session.transcript().url.empty()) return;
  const std::string id = std::to_string(session.id());
  const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  const std::string path = fmt::format("{}/chat_transcript_{}.txt", desktop.xdg_runtime_dir, id);
  session.UpdateTranscript([&path](ChatTranscript& wanted) {
    wanted.path = path;
    wanted.requested = true;
  });
  LogInfo(LOG_QMF, "[{}] Send chat a transcript notification in_session: {}, session_id: {}", kTag,
          in_session, id);
  std::string data;
  for (const std::string& part : {id, path, std::string()}) AddText(&data, part);
  if (g_PipeMgrs.Send(PIPE_CHAT, QMFEAT_NOTIFY_QMCHAT_CHAT_TRANSCRIPT, in_session, data)) return;
  LogError(LOG_QMF, "[{}] Failed to notify QMChat of transcript URL/PATH, id = {}", kTag, id);
  session.UpdateTranscript([](ChatTranscript& missing) { missing.path.clear(); });
}

void DesktopPrograms::HandleChatTranscript(uid_t user, const std::string& session_id,
                                           const std::string& path) {
  LogInfo(LOG_QMF, "[{}] Handle chat transcript session_id: {}, file_path: {}", kTag, session_id,
          path);
  int64_t id = 0;
  std::from_chars(session_id.data(), session_id.data() + session_id.size(), id);
  const auto session = SessionMgr::Instance().FindSessionById(id);
  if (!session) return LogError(LOG_QMF, "[{}] Failed finding session with id = {}", kTag, id);
  ChatTranscript transcript = session->transcript();
  if (transcript.path.empty())
    return LogError(LOG_QMF, "[{}] Session {} does not need chat transcript", kTag, id);
  if (path != transcript.path || !TakeRecord(user, path, &transcript.copy))
    return LogError(LOG_QMF, "[{}] Chat transcript file \"{}\" does not exist!", kTag, path);
  unlink(path.c_str());
  session->UpdateTranscript([&transcript](ChatTranscript& written) {
    written.copy = std::move(transcript.copy);
    written.path.clear();
  });
}

void DesktopPrograms::CloseChat() {
  auto window = g_PipeMgrs.Get(PIPE_CHAT);
  if (!window) return;
  const uid_t user = window->peer().uid;
  window.reset();  // the last one to hold it closes the connection
  g_PipeMgrs.Drop(PIPE_CHAT);
  const auto deadline = steady_clock::now() + kLastRecords;
  for (const auto& session : SessionMgr::Instance().Sessions()) {
    const std::string path = session->transcript().path;
    if (path.empty()) continue;
    while (access(path.c_str(), F_OK) != 0 && steady_clock::now() < deadline)
      std::this_thread::sleep_for(kPollPeriod);
    HandleChatTranscript(user, std::to_string(session->id()), path);
    session->UpdateTranscript([](ChatTranscript& missing) { missing.path.clear(); });
  }
}

bool AwaitsTranscript(const Session& session) {
  const ChatTranscript transcript = session.transcript();
  return !transcript.path.empty() && g_PipeMgrs.IsRunning(PIPE_CHAT);
}

void FinishTranscript(Session& session, std::chrono::seconds limit) {
  if (session.transcript().url.empty() || !session.transcript().requested) return;
  const auto deadline = steady_clock::now() + limit;
  while (AwaitsTranscript(session) && steady_clock::now() < deadline)
    std::this_thread::sleep_for(kPollPeriod);
  const ChatTranscript transcript = session.transcript();
  bool uploaded = false;
  if (!transcript.copy.empty()) {
    const auto left = std::chrono::ceil<std::chrono::seconds>(deadline - steady_clock::now());
    uploaded = UploadChatTranscript(transcript.url, transcript.copy, std::max(left, 1s));
    unlink(transcript.copy.c_str());
  }
  session.UpdateTranscript([uploaded](ChatTranscript& finished) {
    finished.uploaded = uploaded;
    finished.path.clear();
    finished.copy.clear();
  });
  session.ReportChatTranscript();
}

int DesktopPrograms::StartComponent(const std::string& request) {
  constexpr int kFailed = 2;
  if (request.empty()) return kFailed;
  if (!g_PipeMgrs.Get(PIPE_AGENT)) {
    LogError(LOG_OBJ, "[{}] No connected to agent", kTag);
    return kFailed;
  }
  links_->ResetComponent();
  g_PipeMgrs.Send(PIPE_AGENT, QMFEAT_NOTIFY_QMAGENT_ACCESS_TOKEN, 0, links_->AccessToken());
  g_PipeMgrs.Send(PIPE_AGENT, QMFEAT_NOTIFY_QMAGENT_START_CMPT,
                  static_cast<int>(SessionMgr::Instance().component_limit_), request);
  const auto deadline = steady_clock::now() + kComponentLimit;
  auto component = links_->GetComponent();
  while (steady_clock::now() < deadline && (component.state == 0 || component.state == 1)) {
    if (!g_PipeMgrs.Send(PIPE_AGENT, QMFEAT_NOTIFY_QMAGENT_CMPT_POLL, component.index)) {
      LogError(LOG_QMF, "[{}] Not connected to agent", kTag);
      break;
    }
    std::this_thread::sleep_for(kComponentPoll);
    component = links_->GetComponent();
  }
  if (component.state == kComponentStarted) return 0;
  LogError(LOG_OBJ, "[{}] Failed to start cmpt, {}", kTag, component.state);
  return kFailed;
}
