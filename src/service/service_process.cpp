#include "service/service_process.h"

#include <sys/time.h>

#include <chrono>
#include <string>
#include <thread>

#include "backend/backend_api.h"
#include "backend/reports.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/paths.h"
#include "capture/screen_mgr.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "input/uinput.h"
#include "input/xkb_common.h"
#include "management/one_to_many.h"
#include "management/wake_on_lan.h"
#include "p2p/udp_p2p_conn.h"
#include "pipe/pipe_table.h"
#include "printing/print_mgr.h"
#include "relay/cloud_channel.h"
#include "service/file_parts.h"
#include "service/sharing_parts.h"
#include "session/controller_adapters.h"
#include "session/desktop_parts.h"
#include "session/screen_lease.h"
#include "sessiontable/session_mgr.h"
#include "update/auto_update.h"
#include "usb/remote_usb_manager.h"

namespace {

using namespace std::chrono_literals;
using Systemd::ActiveSessionMonitor;

constexpr char kTag[] = "Core";

ActiveSessionMonitor::IdleReport ReportIdle(const std::string& token, uint64_t seconds) {
  constexpr int kStatisticsId = 55;
  timeval start{};
  gettimeofday(&start, nullptr);
  uint32_t http_status = 0;
  Json answer;
  CBackendApi api(token);
  int result = api.ReportIdle(http_status, answer, GetServerUUID(), seconds);
  int back_end_result = JsonToInt(JsonMember(answer, "result"));
  ReportApiError(kStatisticsId, start.tv_sec, start.tv_usec, http_status, back_end_result);
  return {result, static_cast<int>(http_status), back_end_result,
          answer.is_discarded() ? "" : answer.dump()};
}

bool TestProxy(const DBus::Service::ProxyTest& test) {
  return CBackendApi().TestProxy(test.scheme, test.host, test.port, test.user, test.password);
}

std::shared_ptr<Tunnel> StartTunnel(const std::string& key, const std::string& host, uint16_t port,
                                    Tunnel::Events events) {
  auto tunnel = std::make_shared<UdpP2PConn>(GLOBAL_ASIO, std::move(events));
  return tunnel->Start(key, host, port) ? tunnel : nullptr;
}

/// What the relay's command link needs of the rest.
class RelayLinks : public RelayBackend {
 public:
  explicit RelayLinks(QMSZorBEMach& backend) : backend_(backend) {}

  int GetRelayInfo(RelayInfo& info) override { return backend_.GetRelayInfo(info, ""); }
  bool InternetReachable() override { return CheckInternetConnectivity(); }
  void SetRelayConnected(bool connected) override { DBus::Service::SetRelayConnected(connected); }
  int State() override { return backend_.CurrentIndex(); }
  void DeliverPolicyUpdate(uint64_t command_bitmap) override {
    backend_.Signal(PROSIG_SYS2BE_POLICY_UPDATE, command_bitmap);
  }
  void HandleAction(const Json& commands) override { backend_.PostActionJob(commands); }

 private:
  QMSZorBEMach& backend_;
};

/// Screens outlive the controller by a moment, since their threads are not waited for.
ScreenHooks MakeScreenHooks(const std::shared_ptr<CControlManager>& controller) {
  auto call = [weak = std::weak_ptr(controller)](void (CControlManager::*operation)()) {
    return [weak, operation] {
      if (auto live = weak.lock()) (live.get()->*operation)();
    };
  };
  auto tell = [weak = std::weak_ptr(controller)](SessionEvent type) {
    return [weak, type] {
      if (auto live = weak.lock()) live->PostToAll(type);
    };
  };
  return {
      .display_pauses = tell(EVENT_RELEASE_CLIPBOARD),
      .clipboard_changed = tell(EVENT_SEND_CLIPBOARD),
      .notify_switch_monitor = call(&CControlManager::NotifySwitchMonitor),
      .end_sessions =
          [weak = std::weak_ptr(controller)] {
            if (auto live = weak.lock()) live->EndSessions(SessionKind::Remote);
          },
      .update_file_transfer_status =
          [weak = std::weak_ptr(controller)](bool enable) {
            // The sessions' permissions stay as they are.
            if (auto live = weak.lock()) {
              live->ForSession(0, [enable](CEnvironmentMgr& session) {
                session.UpdateFileTransferStatus(enable);
              });
            }
          },
      .request_sync_keyboard_locks = call(&CControlManager::RequestSyncKeyboardLocks),
      .make_keyboard_map = std::make_shared<XkbCommon>,
      .resize_absolute_mouse =
          [](int width, int height) { UInput::Instance().ResizeAbsoluteMouse(width, height); },
  };
}

/// What the channels outside remote sessions ask for.
PreSession::Links MakeChannelLinks(const Parts& parts, std::shared_ptr<ControllerLinks> links) {
  return {
      .controller = std::move(links),
      .show_line =
          [&parts](const std::string& session, const std::string& user, const std::string& text) {
            return parts.controller->desktop().SendChatMessage(false, session, user, text);
          },
      .remote_request =
          [&parts](int64_t session, int channel, std::string_view json,
                   std::span<const std::byte> data) {
            return parts.controller->AddRemoteFTCRequest(session, channel, std::string(json),
                                                         data.data(), data.size());
          },
      .transfer_channel_ended =
          [&parts](int channel) {
            if (const auto& usb = parts.controller->usb()) usb->DetachChannelDevices(channel);
          }};
}

std::shared_ptr<UsbRedirection> MakeUsb(const std::weak_ptr<PreSession>& channels) {
  return std::make_shared<CRemoteUSBManager>(
      GLOBAL_ASIO,
      CRemoteUSBManager::Links{
          .may_lend =
              [](int64_t id) {
                const auto session = SessionMgr::Instance().FindSessionById(id);
                return session && session->MayLendDevices();
              },
          .send =
              [channels](int channel, const std::string& json, const void* data, size_t size) {
                const auto live = channels.lock();
                const auto* bytes = static_cast<const std::byte*>(data);
                return live && live->SendFTCData(channel, json, FileBlock(bytes, bytes + size));
              }});
}

SessionParts MakeSessionParts(const std::shared_ptr<PrinterJob>& printer,
                              const std::shared_ptr<PreSession>& channels) {
  SessionParts parts = MakeDesktopParts();
  AddSharingParts(parts, channels);
  AddFileParts(parts, channels);
  parts.printer = [printer](const SessionContext& context) {
    return std::make_shared<CPrintMgr>(context, printer);
  };
  return parts;
}

}  // namespace

ServiceProcess::ServiceProcess()
    // A pool of its own, so that a back end that hangs holds up nothing else. Starts of sessions,
    // which each take a thread then, must not wait behind those that carry reports of files.
    : cloud_pool_(std::make_shared<BoostAsio>("CLOUD", SessionMgr::kFileReports + 16)),
      backend_(std::make_unique<QMSZorBEMach>(QMSZorBEMach::STATE_COUNT, cloud_pool_)),
      relay_(std::make_unique<RelayCommand>(std::make_shared<RelayLinks>(*backend_))),
      printer_(std::make_shared<PrinterJob>(GLOBAL_ASIO)),
      parts_{.backend = backend_.get()},
      ctrl_mon_([this] {
        return CtrlMon::State{backend_->CurrentIndex(), backend_->CurrentStateName(),
                              backend_->Steps()};
      }) {
  const auto links = std::make_shared<ControllerLinks>(*backend_, *relay_);
  const auto channels = std::make_shared<PreSession>(MakeChannelLinks(parts_, links));
  parts_.channels = channels;
  parts_.controller = std::make_shared<CControlManager>(
      GLOBAL_ASIO, ControllerSetup{.links = links,
                                   .parts = MakeSessionParts(printer_, channels),
                                   .channels = parts_.channels,
                                   .usb = MakeUsb(channels)});

  backend_->SetLinks(MakeBackendLinks());
  backend_->access_token_changed_.connect(
      [](const std::string& token) { ActiveSessionMonitor::Instance().OnAccessToken(token); });
  SessionMgr::Instance().SetExecutor(cloud_pool_);
  SessionMgr::Instance().SetLinks(std::make_shared<ControllerSessionLinks>(parts_.controller));
  ScreenMgr::Hooks() = MakeScreenHooks(parts_.controller);
  CloudChannel::SetTunnelStarter(StartTunnel);
  DBus::Service::SetProxyTester(TestProxy);
  DBus::Service::SetProxyTestUser(IsDesktopUser);
}

PresenceLinks ServiceProcess::MakeBackendLinks() {
  PresenceLinks links{.sessions = parts_.controller.get(),
                      .relay = relay_.get(),
                      .make_wake_on_lan = [] { return std::make_shared<CWakeOnLanWrapper>(); }};
  if (IsKivEdition()) return links;  // manages nobody's computer

  auto start_job = [this](std::function<void()> job) { jobs_.Start(std::move(job)); };
  auto access_token = [this] { return backend_->env_.access_token_.Get(); };
  auto orders = std::make_shared<OneToMany>(start_job, access_token, GetExeDir() + "/.orders");
  backend_->access_token_changed_.connect([orders](const std::string& token) {
    if (!token.empty()) orders->ReportUnfinished();
  });
  links.orders = orders;
  links.updates = parts_.updates = std::make_shared<AutoUpdate>(AutoUpdate::Links{
      .start_job = start_job,
      .access_token = access_token,
      .active_sessions =
          [] { return static_cast<int>(SessionMgr::Instance().CountActiveSessions()); },
      .refuse_sessions = [](bool refuse) { SessionMgr::Instance().SetClosed(refuse); },
      .hold_orders = [orders] { return orders->HoldOrders(); }});
  return links;
}

ServiceProcess::~ServiceProcess() {
  // These live on.
  CloudChannel::SetTunnelStarter(nullptr);
  SessionMgr::Instance().SetLinks(std::make_shared<SessionLinks>());
  SessionMgr::Instance().SetExecutor(nullptr);
}

void ServiceProcess::Start() {
  ctrl_mon_.Start();
  parts_.controller->Start();
  backend_->Transition(QMSZorBEMach::START);
  backend_->Start();
  OpenPipes();
  if (IsKivEdition())
    kiv_window_.Start();
  else
    agent_.Start();
  FollowDesktopUser();
  printer_->PostCleanUp();
  ScreenLease::PrepareScreen(GLOBAL_ASIO);
}

void ServiceProcess::OpenPipes() {
  auto on_message = [this](PIPE_TYPE pipe, int type, int cmd_id, const char* data, size_t size) {
    // Nobody may answer for a desktop that is not his.
    if (auto gui = pipe == PIPE_GUI ? g_PipeMgrs.Get(PIPE_GUI) : nullptr) {
      gui->SetAway(!IsDesktopUser(gui->peer().uid));  // it may have come in during a change of user
      if (gui->away()) return;
    }
    dispatch_.pipeMsgCallback(pipe, type, cmd_id, data, size);
  };
  auto on_request = [this](uint32_t kind, UniqueFd connection) {
    requests_.Post(kind, std::move(connection));
  };
  for (PIPE_TYPE type : {PIPE_GUI, PIPE_AGENT, PIPE_CHAT}) {
    std::string name = PipeSocketName(type);
    if (name.empty()) continue;
    listeners_.push_back(type == PIPE_GUI
                             ? std::make_unique<PipeMon>(type, name, on_message, on_request)
                             : std::make_unique<PipeMon>(type, name, on_message));
    listeners_.back()->Init(0);
    listeners_.back()->Start();
  }
}

void ServiceProcess::FollowDesktopUser() {
  auto& monitor = ActiveSessionMonitor::Instance();
  monitor.SetIdleReporter(ReportIdle);
  monitor.connect([this](unsigned uid, unsigned) { OnUserChanged(uid); });
  monitor.Start();
}

void ServiceProcess::OnUserChanged(unsigned uid) {
  printer_->PostCheck(true);
  // Some login screens lock the desktop this way: its program stays, and counts again with its
  // user.
  if (auto gui = g_PipeMgrs.Get(PIPE_GUI)) gui->SetAway(!IsDesktopUser(gui->peer().uid));
  if (uid == 0) return;
  if (parts_.channels && SessionMgr::Instance().CountChatSessions() != 0) {
    LogDebug(LOG_QMF, "[{}] Stopping pre-session chat", kTag);
    parts_.channels->CloseSessions(DISCONNECT_USER_CHANGED, SessionKind::Chat);
  }
  parts_.controller->desktop().CloseChat();
}

bool ServiceProcess::Stop() {
  auto& monitor = ActiveSessionMonitor::Instance();
  bool ended = GLOBAL_ASIO->JoinFor(2000);
  ended &= parts_.controller->Stop();
  ended &= jobs_.Stop();
  printer_->Shutdown();
  DBus::Service::Stop();
  agent_.Stop();
  ctrl_mon_.Stop();
  monitor.Stop();
  LogInfo(LOG_QMF, "[{}] Stopping QMSZorBEMach", kTag);
  backend_->Shutdown();
  relay_->Stop(false);
  ClosePipes();
  kiv_window_.Stop();
  ended &= requests_.Stop(1000);
  ended &= monitor.Join(2s);
  monitor.disconnect_all_slots();
  ScreenMgr::SetInstance(nullptr);
  ended &= WaitForBackend();
  cloud_pool_->ForceStop(0);
  ended &= cloud_pool_->JoinFor(1000);
  return ended && !PipeMgr::AnyLeftBehind();
}

void ServiceProcess::ClosePipes() {
  for (PIPE_TYPE type : {PIPE_GUI, PIPE_AGENT, PIPE_CHAT}) {
    if (g_PipeMgrs.Get(type)) LogInfo(LOG_QMF, "[{}] Stopping PipeMgrs[{}]", kTag, PipeName(type));
    g_PipeMgrs.Stop(type);
  }
  for (auto& listener : listeners_) listener->Stop();
  for (PIPE_TYPE type : {PIPE_CHAT, PIPE_AGENT, PIPE_GUI}) g_PipeMgrs.Drop(type);
}

/// Its last word to the back end may take a while.
bool ServiceProcess::WaitForBackend() {
  for (int tries = 50; backend_->CurrentIndex() != QMSZorBEMach::EXIT; --tries) {
    if (tries == 0) return false;
    std::this_thread::sleep_for(100ms);
  }
  return true;
}
