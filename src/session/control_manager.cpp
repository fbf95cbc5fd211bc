#include "session/control_manager.h"

#include <algorithm>

#include "base/identity.h"
#include "base/json.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/version.h"
#include "capture/screen_mgr.h"
#include "crypto/lib_crypto.h"
#include "desktop/active_session_monitor.h"
#include "desktop/screen_lock.h"
#include "pipe/pipe_table.h"
#include "session/controller_adapters.h"
#include "session/reenrolment.h"
#include "sessiontable/session_mgr.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Control";
constexpr auto kStopLimit = 4s;  // the rest of the service wants to end in order too
constexpr auto kTranscriptLimit = 15s;
constexpr int kUploadStopLimit = 1000;  // ms
constexpr int kTellNothing = -1;
constexpr uint32_t kRequestKeyboardLocks = 8;

/// A run that ended while a session encoded on the GPU was perhaps ended by its driver: see
/// EncoderChoice. Only before the first session, because each counts itself there.
void CheckHardwareAcceleration() {
  Registry& registry = Registry::Instance();
  if (!registry.HasKey("EnableHardwareAcceleration")) return;
  const bool enabled = registry.ReadInt("EnableHardwareAcceleration") != 0;
  const int state = registry.ReadInt("HardwareAccelerationRunState");
  registry.WriteBool("EnableHardwareAcceleration", enabled);
  if (!enabled) {
    registry.WriteInt("HardwareAccelerationRunState", 0);
  } else if (state != 0) {
    LogWarning(LOG_QMF, "[{}] Invalid REG_KEY_HW_ACCELERATION_RUN_STATE value: {}, set state -1",
               kTag, state);
    registry.WriteInt("HardwareAccelerationRunState", -1);
  }
}

void LockScreenIf(const char* setting) {
  if (!Registry::Instance().ReadBool(setting)) return;
  LockScreen(Systemd::ActiveSessionMonitor::Instance().GetActiveSession());
}

}  // namespace

CControlManager::CControlManager(std::shared_ptr<BoostAsio> pool, ControllerSetup setup)
    : pool_(std::move(pool)),
      setup_(std::move(setup)),
      self_(std::make_shared<std::weak_ptr<CControlManager>>()),
      desktop_(std::make_shared<DesktopPrograms>(setup_.links)),
      admission_(setup_.links, *this, pool_,
                 [self = self_] {
                   if (auto live = self->lock()) live->StopEnvMgr(0);
                 }),
      channel_admission_(setup_.links, setup_.channels, desktop_,
                         [this](const std::string& key) { return FindByKey(key); }),
      log_upload_(setup_.links),
      rmm_password_(std::make_shared<RmmPassword>(pool_,
                                                  [self = self_] {
                                                    auto live = self->lock();
                                                    return live && live->HasRmmSession();
                                                  })),
      idle_(std::make_shared<RemoteIdleMgr>(pool_, [self = self_] {
        if (auto live = self->lock()) live->EndSessions(SessionKind::Remote);
      })) {}

CControlManager::~CControlManager() {
  std::unique_lock lock(mutex_);
  auto endings = std::move(endings_);
  lock.unlock();
  endings.clear();  // waits
}

void CControlManager::Start() {
  LogInfo(LOG_OBJ, "[{}] server version  : {}", kTag, kProductVersion);
  LogInfo(LOG_OBJ, "[{}] server feat opt : 0x{:X}", kTag, kHostFeatures);
  LogInfo(LOG_OBJ, "[{}] monitor is running...", kTag);
  CheckHardwareAcceleration();
  *self_ = std::dynamic_pointer_cast<CControlManager>(shared_from_this());
  door_ = std::make_shared<ControllerDoor>(self_);
  SessionAdmission::Register(door_);
}

bool CControlManager::Stop() {
  stopping_ = true;
  if (door_) {
    SessionAdmission::Register(nullptr);
    door_->StopSignal();
  }
  DisconnectAll(DISCONNECT_SHUTDOWN);
  const auto deadline = std::chrono::steady_clock::now() + kStopLimit;
  std::unique_lock lock(mutex_);
  bool ended = ended_.wait_until(lock, deadline, [this] { return ending_sessions_ == 0; });
  lock.unlock();
  if (door_) ended &= door_->WaitUntilEmpty(deadline);
  return log_upload_.Stop(kUploadStopLimit) && ended && !left_behind_;
}

std::vector<CControlManager::EnvironmentPtr> CControlManager::Environments() const {
  std::lock_guard lock(mutex_);
  return environments_;
}

CControlManager::EnvironmentPtr CControlManager::FindById(int64_t id) const {
  for (auto& environment : Environments())
    if (id != 0 && environment->session()->id() == id) return environment;
  return nullptr;
}

std::shared_ptr<Session> CControlManager::FindByKey(const std::string& key) const {
  for (const auto& environment : Environments())
    if (SameSecret(environment->session()->key(), key)) return environment->session();
  return nullptr;
}

std::shared_ptr<CEnvData> CControlManager::GetFirstSession() const {
  std::lock_guard lock(mutex_);
  return environments_.empty() ? nullptr : environments_.front()->env();
}

bool CControlManager::HasRmmSession() const {
  const auto running = Environments();
  return std::any_of(running.begin(), running.end(), [](const EnvironmentPtr& environment) {
    return environment->session()->IsRmmRemoteSession();
  });
}

void CControlManager::RunRemoteSession(const StreamPtr& stream) {
  AdmittedSession admitted = admission_.Take(stream);
  if (!admitted.env) return LogError(LOG_QMF, "[{}] RunRemoteSession(): no session", kTag);
  const SessionServices services = {
      .links = setup_.links,
      .desktop = desktop_,
      .idle = idle_,
      .parts = &setup_.parts,
      .post_to_others = [self = self_, session = admitted.env->session_->handle()](ObjEvent& event,
                                                                                   bool queued) {
        if (auto live = self->lock()) live->PostToOthers(event, queued, session);
      }};
  const auto environment =
      std::make_shared<CEnvironmentMgr>(this, pool_, std::move(admitted), stream, services);
  bool primary;
  {
    std::lock_guard lock(mutex_);
    primary = environments_.empty();
    environment->env()->primary_ = primary;
    environments_.push_back(environment);
  }
  LogDebug(LOG_QMF, "[{}] [{}] primary remote session = {}", kTag, environment->handle(), primary);
  if (stopping_) {
    StopEnvMgr(0);
    return;
  }
  if (environment->Start()) LockScreenIf("LockScreenOnConnect");
  LogInfo(LOG_OBJ, "[{}] Done remote session", kTag);
}

template <typename Wanted>
bool CControlManager::End(Wanted&& wanted, int reason) {
  std::vector<EnvironmentPtr> chosen;
  std::vector<std::future<void>> finished;  // released after the lock
  std::lock_guard lock(mutex_);
  std::erase_if(environments_, [&](const EnvironmentPtr& environment) {
    if (!wanted(*environment)) return false;
    chosen.push_back(environment);
    return true;
  });
  if (!environments_.empty() && !environments_.front()->env()->primary_.exchange(true)) {
    LogDebug(LOG_QMF, "[{}] Set session ({}) as primary remote session", kTag,
             environments_.front()->handle());
  }
  const auto running = std::partition(endings_.begin(), endings_.end(), [](const auto& ending) {
    return ending.wait_for(0s) == std::future_status::ready;
  });
  std::move(endings_.begin(), running, std::back_inserter(finished));
  endings_.erase(endings_.begin(), running);
  stopping_sessions_ += static_cast<int>(chosen.size());
  ending_sessions_ += static_cast<int>(chosen.size());
  for (EnvironmentPtr& environment : chosen) {
    endings_.push_back(std::async(std::launch::async,
                                  [this, environment = std::move(environment), reason]() mutable {
                                    EndSession(std::move(environment), reason);
                                  }));
  }
  return !chosen.empty();
}

void CControlManager::EndSession(EnvironmentPtr environment, int reason) {
  SetThreadName("EndSession");
  const auto session = environment->session();
  const int64_t id = session->id();
  LogDebug(LOG_QMF, "[{}] StopEnvMgr() session idx = {}, id = {}", kTag, session->handle(), id);
  if (setup_.usb) setup_.usb->DetachSessionDevices(id);
  if (reason != kTellNothing) environment->Dismiss(reason);
  if (setup_.channels) setup_.channels->DisconnectFTC(id, 0);
  if (!environment->HandleStop()) left_behind_ = true;
  bool last;
  {
    std::lock_guard lock(mutex_);
    last = --stopping_sessions_ == 0 && environments_.empty();
  }
  if (last) {
    LockScreenIf("LockScreenOnDisconnect");
    // Locking takes a while, and a viewer may have come back meanwhile.
    if (setup_.usb && Environments().empty()) setup_.usb->Stop();
  }
  environment->ReleaseScreen();
  if (session->IsRmmRemoteSession()) UpdateRmmSessionPwdTtl();
  environment.reset();

  // The viewer and the desktop are done with; the back end may take its time.
  session->SetStarted(false);
  FinishTranscript(*session, kTranscriptLimit);
  SessionMgr::Instance().DeleteSession(session->handle());
  std::lock_guard lock(mutex_);
  --ending_sessions_;
  ended_.notify_all();
}

bool CControlManager::StopEnvMgr(uint32_t session) {
  return End(
      [session](const CEnvironmentMgr& environment) {
        return session == 0 || environment.handle() == session;
      },
      kTellNothing);
}

void CControlManager::DisconnectAll(int reason) {
  End([](const CEnvironmentMgr&) { return true; }, reason);
  if (g_PipeMgrs.Get(PIPE_AGENT))
    g_PipeMgrs.Send(PIPE_AGENT, QMFEAT_NOTIFY_QMAGENT_DISCONNECT, reason);
  if (setup_.channels) setup_.channels->CloseSessions(reason, std::nullopt);
}

void CControlManager::DisconnectSessions(const std::vector<int64_t>& ids, int reason) {
  for (const int64_t id : ids) {
    LogInfo(LOG_QMF, "[{}] Disconnect sessions session id: {}", kTag, id);
    if (id == 0) continue;
    const auto is_wanted = [id](const CEnvironmentMgr& environment) {
      return environment.session()->id() == id;
    };
    const auto& channels = setup_.channels;
    if (End(is_wanted, reason) ||
        (channels && (channels->DisconnectChat(id, reason) ||
                      channels->DisconnectFile(id, reason) || channels->DisconnectFTC(id, reason))))
      continue;
    LogWarning(LOG_QMF, "[{}] The session id({}) that does not exist in the current QMS", kTag, id);
  }
}

void CControlManager::EndSessions(SessionKind kind) {
  if (kind == SessionKind::Remote) {
    End([](const CEnvironmentMgr&) { return true; }, DISCONNECT_TIME_IS_UP);
  } else if (setup_.channels) {
    setup_.channels->CloseSessions(DISCONNECT_TIME_IS_UP, kind);
  }
}

void CControlManager::PostEvent(ObjEvent* event, bool async) {
  CBaseObj::PostEvent(event, async && event->type != EVENT_EXIT);
}

void CControlManager::HandleEvent(const ObjEvent* event) {
  const auto screen = ScreenMgr::Instance();
  switch (event->type) {
    case EVENT_EXIT:
      StopEnvMgr(static_cast<uint32_t>(event->arg));
      return;
    case EVENT_KEYBOARD_LOCKS:
      if (event->arg != 0) keyboard_lock_session_ = static_cast<uint32_t>(event->arg);
      return;
    case EVENT_APPLY_BLANK_SCREEN:
      if (screen) screen->OnBlankScreenTimer();
      return PostToAll(EVENT_SEND_STATUS);
    case EVENT_APPLY_INPUT_LOCK:
      if (screen) screen->OnLockKbmsTimer();
      return PostToAll(EVENT_SEND_STATUS);
    default:
      LogDebug(LOG_QMF, "[{}] Unhandled event type = {}", kTag, event->type);
  }
}

void CControlManager::UploadLogs() {
  LogDebug(LOG_QMF, "[{}] E_CLOUD_DO_LOG_UPLOAD", kTag);
  g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_GUI_LOG_UPLOAD_REQUESTED);
  log_upload_.UploadLogs(LogUpload::FOR_BACKEND);
}

void CControlManager::Redeploy(const std::string& code, bool reset, int64_t team_id) {
  ::Redeploy(*setup_.links, code, reset, team_id);
}

void CControlManager::PostToOthers(ObjEvent& event, bool queued, uint32_t session) {
  for (const auto& environment : Environments())
    if (environment->handle() != session) environment->PostEvent(&event, queued);
}

void CControlManager::PostToAll(SessionEvent type) {
  ObjEvent event = {.type = type, .latest = true};
  PostToOthers(event, true, 0);
}

void CControlManager::HandleInAll(const CommandMsg& command) {
  ObjEvent event = {.type = EVENT_CLIENT_COMMAND, .data = reinterpret_cast<uintptr_t>(&command)};
  PostToOthers(event, false, 0);
}

void CControlManager::NotifySwitchMonitor() {
  const auto running = Environments();
  if (running.empty()) return;
  // At their own pace: a viewer with a slow link must not keep the others waiting.
  ObjEvent event = {.type = EVENT_MONITOR_SWITCHED, .latest = true};
  PostToOthers(event, true, running.front()->handle());
  running.front()->SwitchMonitorOfChildren();
}

void CControlManager::RequestSyncKeyboardLocks() {
  uint32_t wanted = keyboard_lock_session_;
  if (wanted == 0) return;
  const auto running = Environments();
  auto found = std::find_if(
      running.begin(), running.end(),
      [wanted](const EnvironmentPtr& environment) { return environment->handle() == wanted; });
  if (found == running.end()) {
    keyboard_lock_session_.compare_exchange_strong(wanted, 0);
    found = running.begin();  // the primary one
  }
  if (found == running.end()) {
    return LogError(LOG_QMF, "[{}] Failed to request remote client to sync keyboard locks", kTag);
  }
  (*found)->SendCommand({.type = CMD_HOST_REQUEST, .wparam = kRequestKeyboardLocks});
}

bool CControlManager::IsRemoteControlEnabledForAll() const {
  const auto running = Environments();
  return std::all_of(running.begin(), running.end(), [](const EnvironmentPtr& environment) {
    return environment->env()->remote_control_.load();
  });
}

void CControlManager::ApplyPermission(uint32_t session, const SessionPermission& permission) {
  ForSession(session, [&](CEnvironmentMgr& environment) {
    if (setup_.usb && !environment.session()->MayLendDevices())
      setup_.usb->DetachSessionDevices(environment.session()->id());
    environment.ApplyPermission(permission);
  });
}

void CControlManager::SendDeviceRedirectionStatus(int64_t id) {
  if (IsKivEdition() || IsArmArch()) {
    return LogError(LOG_QMF, "[{}] {} does not support device redirection!", kTag,
                    IsKivEdition() ? "AQMS" : "ARM");
  }
  const auto environment = FindById(id);
  if (!environment) return;
  const int mode = environment->session()->redirection_mode();
  LogInfo(LOG_QMF, "[{}] SendDeviceRedirectionStatus({}) = {:#x}", kTag, id, mode);
  environment->SendCommand({.type = CMD_DEVICE_REDIRECTION, .lparam = static_cast<uint32_t>(mode)});
}

bool CControlManager::AddRemoteFTCRequest(int64_t session_id, int channel,
                                          const std::string& request, const void* data,
                                          size_t size) {
  const Json json = ParseJson(request).value_or(Json());
  const std::string name = JsonToString(JsonMember(json, "request"));
  if (name == "usbAttach" || name == "usbDetach" || name == "usbData") {
    const std::string hardware_id = JsonToString(JsonMember(json, "hardwareID"));
    if (name != "usbData") {
      LogInfo(LOG_QMF,
              "[{}] AddRemoteFTCRequest: Session ID: {}, ftc_session_idx: {}, USB cmd: {}, "
              "HWID: {}",
              kTag, session_id, channel, name, hardware_id);
    }
    if (!setup_.usb) return false;
    setup_.usb->HandleStubRequest(name, hardware_id, data, size, channel, session_id);
    return true;
  }
  const auto environment = FindById(session_id);
  return environment && environment->AddRemoteFTCAction(channel, request, data, size);
}
