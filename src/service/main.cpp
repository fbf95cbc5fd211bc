#include <sys/time.h>

#include <memory>
#include <thread>

#include "backend/backend_api.h"
#include "backend/reports.h"
#include "base/boost_asio.h"
#include "base/identity.h"
#include "base/log_setup.h"
#include "base/logger.h"
#include "base/obj_mgr.h"
#include "base/paths.h"
#include "base/quit_flag.h"
#include "capture/screen_mgr.h"
#include "crash/crash_handler.h"
#include "crypto/keyring.h"
#include "crypto/lib_crypto.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "input/uinput.h"
#include "input/xkb_common.h"
#include "media/pulse_audio.h"
#include "p2p/udp_p2p_conn.h"
#include "pipe/pipe_table.h"
#include "relay/cloud_channel.h"
#include "service/companion.h"
#include "service/connections.h"
#include "service/ctrl_mon.h"
#include "service/pipe_dispatch.h"
#include "service/pipe_mon.h"
#include "service/session_components.h"
#include "service/termination.h"
#include "service/utility_requests.h"
#include "session/controller_adapters.h"
#include "sessiontable/session_mgr.h"

namespace {

constexpr char kTag[] = "Core";
constexpr int kStartFailed = 255;

Systemd::ActiveSessionMonitor::IdleReport ReportIdle(const std::string& token, uint64_t seconds) {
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

/// Everything between the start and the end of the service, which main takes step by step.
class ServiceProcess {
 public:
  void CreateParts();
  void CreateSessionControl();
  bool StartStatus();
  void StartBackend();
  void OpenPipes();
  void StartCompanions();
  void FollowDesktopUser();
  void TakeUpScreen();

  /// Stops the parts in their order. False when a thread of one is still busy.
  bool ShutDown();

 private:
  void OnUserChanged(unsigned uid);

  bool WaitForBackend();

  Parts parts_;
  LocalProgramLinks links_{parts_};
  BackendLinks backend_links_{parts_};
  std::unique_ptr<CtrlMon> ctrl_mon_;
  PipeDispatch dispatch_{links_};
  UtilityRequests requests_{links_, dispatch_};
  std::vector<std::unique_ptr<PipeMon>> listeners_;
  AgentSupervisor agent_;
  KivWindow kiv_window_;
};

void ServiceProcess::CreateParts() {
  parts_.backend = std::make_unique<QMSZorBEMach>(QMSZorBEMach::STATE_COUNT, GLOBAL_ASIO);
  parts_.relay = std::make_unique<RelayCommand>(std::make_shared<RelayLinks>(parts_));
  parts_.backend->SetLinks(&backend_links_);
}

void ServiceProcess::CreateSessionControl() {
  parts_.controller = std::make_shared<CControlManager>(
      GLOBAL_ASIO, ControllerSetup{.links = std::make_shared<SessionControlLinks>(parts_),
                                   .parts = MakeSessionParts()});
  auto links = std::make_shared<ControllerSessionLinks>(parts_.controller);
  // A pool of its own, so that a back end that hangs holds up session reports only.
  SessionMgr::Instance().SetExecutor(std::make_shared<BoostAsio>("SESSION", 2));
  SessionMgr::Instance().SetLinks(links);

  ScreenMgr::Hooks() = {
      .post_event =
          [this](int type) {
            ObjEvent event{.type = type};
            CBaseObj::SendEvent(parts_.controller.get(), &event, true);
          },
      .notify_switch_monitor = [this] { parts_.controller->NotifySwitchMonitor(); },
      .update_file_transfer_status =
          [links](bool enable) { links->UpdateFileTransferStatus(enable, 0); },
      .request_sync_keyboard_locks = [this] { parts_.controller->RequestSyncKeyboardLocks(); },
      .make_keyboard_map = std::make_shared<XkbCommon>,
      .resize_absolute_mouse =
          [](int width, int height) { UInput::Instance().ResizeAbsoluteMouse(width, height); },
  };
  CloudChannel::SetTunnelStarter([](const std::string& key, const std::string& host, uint16_t port,
                                    Tunnel::Events events) -> std::shared_ptr<Tunnel> {
    auto tunnel = std::make_shared<UdpP2PConn>(GLOBAL_ASIO, std::move(events));
    return tunnel->Start(key, host, port) ? tunnel : nullptr;
  });
}

bool ServiceProcess::StartStatus() {
  DBus::Service::SetProxyTester(TestProxy);
  DBus::Service::SetProxyTestUser(IsDesktopUser);
  return DBus::Service::Start();
}

void ServiceProcess::StartBackend() {
  ctrl_mon_ = std::make_unique<CtrlMon>([this] {
    return CtrlMon::State{parts_.backend->CurrentIndex(), parts_.backend->CurrentStateName()};
  });
  ctrl_mon_->Start();
  parts_.controller->Start();
  parts_.backend->access_token_changed_.connect([](const std::string& token) {
    Systemd::ActiveSessionMonitor::Instance().OnAccessToken(token);
  });
  parts_.backend->Transition(QMSZorBEMach::START);
  parts_.backend->Start();
}

void ServiceProcess::OpenPipes() {
  auto on_message = [this](PIPE_TYPE pipe, int type, int cmd_id, const char* data, size_t size) {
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

void ServiceProcess::StartCompanions() {
  if (IsKivEdition())
    kiv_window_.Start();
  else
    agent_.Start();
}

void ServiceProcess::FollowDesktopUser() {
  auto& monitor = Systemd::ActiveSessionMonitor::Instance();
  monitor.SetIdleReporter(ReportIdle);
  monitor.connect([this](unsigned uid, unsigned) { OnUserChanged(uid); });
  monitor.Start();
}

void ServiceProcess::TakeUpScreen() {
  ScreenMgr::SetInstance(std::make_shared<ScreenMgr>(GLOBAL_ASIO, false));
  ScreenMgr::Instance()->GiveBack();
}

void ServiceProcess::OnUserChanged(unsigned uid) {
  // Nobody may answer for a desktop that is no longer his.
  for (PIPE_TYPE type : {PIPE_GUI, PIPE_AGENT}) {
    auto pipe = g_PipeMgrs.Get(type);
    if (pipe && !IsDesktopUser(pipe->peer_uid())) g_PipeMgrs.Drop(type);
  }
  if (uid == 0) return;
  constexpr int kUserChanged = 2;
  if (links_.CountChatSessions() != 0) {
    LogDebug(LOG_QMF, "[{}] Stopping pre-session chat", kTag);
    links_.CloseChats(kUserChanged);
  }
  g_PipeMgrs.Drop(PIPE_CHAT);
}

bool ServiceProcess::ShutDown() {
  bool ended = GLOBAL_ASIO->JoinFor(2000);
  ended &= parts_.controller->Stop();
  DBus::Service::Stop();
  agent_.Stop();
  ctrl_mon_->Stop();
  auto& monitor = Systemd::ActiveSessionMonitor::Instance();
  monitor.Stop();
  LogInfo(LOG_QMF, "[{}] Stopping QMSZorBEMach", kTag);
  parts_.backend->Shutdown();
  parts_.relay->Stop(false);

  for (PIPE_TYPE type : {PIPE_GUI, PIPE_AGENT, PIPE_CHAT}) {
    if (g_PipeMgrs.Get(type)) LogInfo(LOG_QMF, "[{}] Stopping PipeMgrs[{}]", kTag, PipeName(type));
    g_PipeMgrs.Stop(type);
  }
  for (auto& listener : listeners_) listener->Stop();
  for (PIPE_TYPE type : {PIPE_CHAT, PIPE_AGENT, PIPE_GUI}) g_PipeMgrs.Drop(type);
  kiv_window_.Stop();
  ended &= requests_.Stop(1000);
  ended &= monitor.Join(std::chrono::seconds(2));
  monitor.disconnect_all_slots();
  ScreenMgr::SetInstance(nullptr);
  ended &= WaitForBackend();
  return ended && !PipeMgr::AnyLeftBehind();
}

/// Its last word to the back end may take a while.
bool ServiceProcess::WaitForBackend() {
  for (int tries = 50; parts_.backend->CurrentIndex() != QMSZorBEMach::EXIT; --tries) {
    if (tries == 0) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  parts_.backend->SetLinks(nullptr);
  return true;
}

void PrepareLogging() {
  InitLogRegistry();
  InitLogging();
}

void PrepareCrashDumps() { InstallCrashHandler(GetExeDir() + "/dump"); }

void PrepareKeys() {
  LIB_CRYPTO::Init();
  Keyring::Instance().Init();
}

/// What a run that was killed left with the sound server.
void ResetSound() {
  PulseAudio& sound = PulseAudio::Instance();
  sound.SetEnvironmentVariables();
  sound.DeleteNullSinks();
  sound.DeleteVirtualSources();
}

}  // namespace

int main() {
  PrepareLogging();
  PrepareCrashDumps();  // before any other thread
  PrepareKeys();
  ResetSound();
  GLOBAL_ASIO = std::make_shared<BoostAsio>("GLOBAL_ASIO", 4);
  Termination::Watch();
  UInput::Instance().Create(1920, 1080);

  auto service = std::make_unique<ServiceProcess>();
  service->CreateParts();
  service->CreateSessionControl();
  if (!service->StartStatus()) {
    LogError(LOG_QMF, "[{}] The service cannot work without the bus", kTag);
    Termination::ExitNow(kStartFailed);
  }
  service->StartBackend();
  service->OpenPipes();
  service->StartCompanions();
  service->FollowDesktopUser();
  service->TakeUpScreen();

  Termination::Wait();
  bool ended = service->ShutDown();
  Termination::CleanRuntimeDir();
  LogInfo(LOG_QMF, "[{}] QMFeature exit(0)", kTag);
  if (!ended) Termination::ExitNow(0);  // a thread still uses what would be destroyed now

  service.reset();
  CObjMgr::Instance().Stop();
  Termination::Finish();
  GLOBAL_ASIO.reset();
  return 0;
}
