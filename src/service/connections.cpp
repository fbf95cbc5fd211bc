#include "service/connections.h"

#include <algorithm>

#include "backend/backend_api.h"
#include "capture/screen_mgr.h"
#include "dbus/network_manager_client.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "pipe/pipe_table.h"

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
