#include "service/connections.h"

#include <algorithm>

#include "backend/backend_api.h"
#include "capture/screen_mgr.h"
#include "dbus/network_manager_client.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "desktop/launch.h"
#include "pipe/pipe_table.h"
#include "service/pipe_mon.h"
#include "session/reenrolment.h"
#include "sessiontable/session_mgr.h"

// What the local programs ask for.

int LocalProgramLinks::BackendState() { return parts_.backend->CurrentIndex(); }
void LocalProgramLinks::SignalBackend(int signal) {
  parts_.backend->Signal(static_cast<BackendSignal>(signal));
}
void LocalProgramLinks::Online() { parts_.backend->Online(); }
void LocalProgramLinks::Offline() { parts_.backend->Offline(); }
void LocalProgramLinks::SetUserOffline(bool offline) {
  parts_.backend->env_.user_offline_ = offline;
}
void LocalProgramLinks::RequestOffline() { parts_.backend->env_.offline_requested_ = true; }
std::string LocalProgramLinks::TeamName() { return parts_.backend->env_.team_name_; }
std::string LocalProgramLinks::TeamOwner() { return parts_.backend->env_.team_owner_; }

int LocalProgramLinks::ComponentIndex() { return parts_.backend->env_.command_session_index_; }
void LocalProgramLinks::SetComponent(int index, int status, const std::string& client) {
  auto& env = parts_.backend->env_;
  env.command_session_index_ = index;
  env.command_session_client_ = client;
  env.command_session_status_ = status;  // last: a waiting start looks at it
}
void LocalProgramLinks::SetComponentSession(const std::string& client, const std::string& id) {
  parts_.backend->env_.command_session_client_ = client;
  parts_.backend->env_.command_session_id_ = id;
}

bool LocalProgramLinks::GetTeam(const std::string& account, const std::string& password,
                                Json* answer) {
  uint32_t http_status = 0;
  CBackendApi api("", account, password);
  api.GetTeam(http_status, *answer, "");
  return http_status == 200 && answer->is_object();
}

bool LocalProgramLinks::UploadLogs(int reason) {
  return parts_.controller->log_upload().UploadLogs(reason);
}
void LocalProgramLinks::GatherSystemInfo() { parts_.controller->log_upload().GatherSystemInfo(); }
void LocalProgramLinks::UpdateRmmCode() { ::UpdateRmmCode(*parts_.controller->links()); }
void LocalProgramLinks::UpdateRmmSessionPwdTtl() { parts_.controller->UpdateRmmSessionPwdTtl(); }
void LocalProgramLinks::DisconnectAll(int reason) { parts_.controller->DisconnectAll(reason); }
void LocalProgramLinks::SetGuiReady(bool ready) {
  parts_.controller->admission().permission().SetGuiReady(ready);
}
void LocalProgramLinks::SetPermissionResponse(int answer) {
  parts_.controller->admission().permission().SetResponse(answer);
}
void LocalProgramLinks::HandleChatTranscript(const std::string& session, const std::string& path) {
  parts_.controller->desktop().HandleChatTranscript(session, path);
}
void LocalProgramLinks::SendEvent(ObjEvent* event, bool async) {
  CBaseObj::SendEvent(parts_.controller.get(), event, async);
}

void LocalProgramLinks::ApplyBlankScreen() {
  if (auto screen = ScreenMgr::Instance()) screen->OnBlankScreenTimer();
}
void LocalProgramLinks::ApplyLockKbms() {
  if (auto screen = ScreenMgr::Instance()) screen->OnLockKbmsTimer();
}

// What the back-end machine asks for.

void BackendLinks::SetBackendConnected(bool connected) {
  DBus::Service::SetBackendConnected(connected);
}
void BackendLinks::SetTeamName(const std::string& name) { DBus::Service::SetTeamName(name); }
void BackendLinks::SetTeamOwner(const std::string& owner) { DBus::Service::SetTeamOwner(owner); }
void BackendLinks::SetNotification(const std::string& text) {
  DBus::Service::SetNotification(text);
}

std::vector<NetDev> BackendLinks::GetDevices() {
  std::vector<NetDev> devices;
  for (const auto& device : DBus::NetworkManagerClient::Instance().GetDevices())
    devices.push_back({device.interface, device.mac, device.address,
                       DBus::NetworkManagerClient::IsWifiDevice(device.type)});
  return devices;
}
boost::signals2::connection BackendLinks::ConnectNetworkState(std::function<void(unsigned)> slot) {
  return DBus::NetworkManagerClient::Instance().StateChanged().connect(std::move(slot));
}

std::string BackendLinks::GetActiveUser() {
  auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  return session.IsGreeter() ? "" : session.user;
}
uint64_t BackendLinks::GetIdleTime() {
  return Systemd::ActiveSessionMonitor::Instance().GetIdleTime();
}
void BackendLinks::SetReportIdle(uint64_t seconds) {
  Systemd::ActiveSessionMonitor::Instance().SetReportIdle(seconds);
}
boost::signals2::connection BackendLinks::ConnectUserChange(
    std::function<void(uid_t, uid_t)> slot) {
  return Systemd::ActiveSessionMonitor::Instance().connect(std::move(slot));
}

bool BackendLinks::SendGUIText(int type, int cmd_id, const std::string& text) {
  return g_PipeMgrs.Send(PIPE_GUI, type, cmd_id, text);
}
void BackendLinks::StopGuiPipe() { g_PipeMgrs.Stop(PIPE_GUI); }
void BackendLinks::SendEvent(ObjEvent* event, bool async) {
  CBaseObj::SendEvent(parts_.controller.get(), event, async);
}
void BackendLinks::DisconnectAll(int reason) { parts_.controller->DisconnectAll(reason); }
void BackendLinks::DisconnectSessions(const std::vector<int64_t>& ids, int reason) {
  parts_.controller->DisconnectSessions(ids, reason);
}
void BackendLinks::StopEnvMgr() { parts_.controller->StopEnvMgr(0); }
void BackendLinks::ForceRestart() { parts_.backend->Signal(PROSIG_SYS2BE_FORCE_RESTART); }
bool BackendLinks::IsRemoteControlEnabledForAll() {
  return parts_.controller->IsRemoteControlEnabledForAll();
}
void BackendLinks::Redeploy(const std::string& code, bool reset, uint64_t team_id) {
  ::Redeploy(*parts_.controller->links(), code, reset, static_cast<int64_t>(team_id));
}

int BackendLinks::CountActiveSessions() {
  return static_cast<int>(SessionMgr::Instance().CountActiveSessions());
}
int BackendLinks::CountRemoteSessions() {
  return static_cast<int>(SessionMgr::Instance().CountRemoteSessions());
}
int BackendLinks::CountFileSessions() {
  return static_cast<int>(SessionMgr::Instance().CountFileSessions());
}
int BackendLinks::CountChatSessions() {
  return static_cast<int>(SessionMgr::Instance().CountChatSessions());
}
SessionLimits BackendLinks::GetSessionLimits() {
  const SessionMgr& table = SessionMgr::Instance();
  return {table.remote_limit_, table.component_limit_, table.chat_limit_, table.file_limit_};
}
void BackendLinks::SetSessionLimits(const SessionLimits& limits) {
  SessionMgr& table = SessionMgr::Instance();
  table.remote_limit_ = limits.remote;
  table.component_limit_ = limits.component;
  table.chat_limit_ = limits.chat;
  table.file_limit_ = limits.file;
}

void BackendLinks::Reconnect() { parts_.relay->Reconnect(); }
void BackendLinks::Stop(bool restart) { parts_.relay->Stop(restart); }
void BackendLinks::ShutdownRelay() { parts_.relay->ShutdownRelay(); }
RelayInfo BackendLinks::GetRelayInfo() { return parts_.relay->GetRelayInfo(); }

// What the relay's command link asks for.

int RelayLinks::GetRelayInfo(RelayInfo& info) { return parts_.backend->GetRelayInfo(info, ""); }
bool RelayLinks::InternetReachable() { return CheckInternetConnectivity(); }
void RelayLinks::SetRelayConnected(bool connected) { DBus::Service::SetRelayConnected(connected); }
int RelayLinks::State() { return parts_.backend->CurrentIndex(); }
void RelayLinks::DeliverPolicyUpdate(uint64_t command_bitmap) {
  parts_.backend->Signal(PROSIG_SYS2BE_POLICY_UPDATE, command_bitmap);
}
void RelayLinks::HandleAction(const Json& commands) { parts_.backend->PostActionJob(commands); }

// What session control asks for.

int SessionControlLinks::BackendState() { return parts_.backend->CurrentIndex(); }
void SessionControlLinks::SignalBackend(int signal) {
  parts_.backend->Signal(static_cast<BackendSignal>(signal));
}
void SessionControlLinks::RequestOffline() { parts_.backend->env_.offline_requested_ = true; }
std::string SessionControlLinks::AccessToken() { return parts_.backend->env_.access_token_; }
std::string SessionControlLinks::ServiceToken() { return parts_.backend->env_.share_code_; }
int SessionControlLinks::RequiredPassword() {
  return static_cast<int>(parts_.backend->env_.req_password_);
}
int64_t SessionControlLinks::TeamId() {
  return static_cast<int64_t>(parts_.backend->env_.team_id_);
}
int SessionControlLinks::GetRelayInfo(RelayInfo& info, const std::string& viewer_uuid) {
  return parts_.backend->GetRelayInfo(info, viewer_uuid);
}
ControllerLinks::Component SessionControlLinks::GetComponent() {
  const auto& env = parts_.backend->env_;
  return {.index = env.command_session_index_, .state = env.command_session_status_};
}
void SessionControlLinks::ResetComponent() {
  parts_.backend->env_.command_session_status_ = 0;
  parts_.backend->env_.command_session_client_ = "";
}
bool SessionControlLinks::HasCommandSession() {
  return !parts_.backend->env_.command_session_client_.empty();
}
std::string SessionControlLinks::RelayKey() { return parts_.relay->GetRelayInfo().relay_key_qms_; }
bool SessionControlLinks::LaunchChat() { return ::LaunchChat(PipeSocketName(PIPE_CHAT)); }
