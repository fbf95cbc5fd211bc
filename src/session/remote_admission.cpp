#include "session/remote_admission.h"

#include <unistd.h>

#include <thread>

#include "backend/backend_host.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "capture/screen_mgr.h"
#include "desktop/active_session_monitor.h"
#include "pipe/pipe_table.h"
#include "sessiontable/session_mgr.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Control";
constexpr auto kOlderSessionEnds = 5s;

/// What a viewer has to prove beside the session's secret, "ReqPassword".
enum Credential : uint64_t { CREDENTIAL_NONE = 16, CREDENTIAL_CODE = 20, CREDENTIAL_ACCOUNT = 24 };

const char* Mark(bool rmm) { return rmm ? "[RMM] " : ""; }
const char* Group(bool rmm) { return rmm ? "RMM" : "DEFAULT"; }

SessionCategory Category(bool rmm) {
  if (IsKivEdition()) return rmm ? SESSION_REMOTE_RMM_KIV : SESSION_REMOTE_KIV;
  return rmm ? SESSION_REMOTE_RMM : SESSION_REMOTE;
}

void CompleteNames(bool rmm, ViewerInfo* viewer) {
  if (rmm && viewer->display_name.empty() && !viewer->qlid.empty() &&
      viewer->qlid == InstallSetting("FallbackAccount")) {
    viewer->display_name = "A remote user";
  }
  const bool is_address = viewer->display_name.find('@') != std::string::npos &&
                          viewer->display_name.find('.') != std::string::npos;
  if (viewer->qlid.empty() && is_address) viewer->qlid = viewer->display_name;
  viewer->CompleteDisplayName();
}

int RefuseForLimit() {
  LogError(LOG_QMF, "[{}] MachDoAuth(): Remote session limit reached!", kTag);
  return AUTH_LIMIT;
}

int RefuseForVideoMode() {
  LogError(LOG_QMF, "[{}] MultiVideoStream does not match!", kTag);
  return AUTH_LIMIT;
}

/// Whether the screen is set up for the video streams that the viewer wants.
bool Fits(const ViewerInfo& viewer, const ScreenLease& screen) {
  return !viewer.multi_video_stream || screen.multi_video_stream();
}

/// Or can be, since nobody else uses it once his older session has ended.
bool CanFit(const ViewerInfo& viewer, const ScreenLease& screen, bool returns) {
  return Fits(viewer, screen) || screen.Others() <= (returns ? 1 : 0);
}

VideoSize NegotiateSize(const RemoteRequest& request, bool shared, bool* keep) {
  *keep = request.keep_resolution;
  if (shared) {
    LogInfo(LOG_QMF, "[{}] Use server resolution because of existing remote session", kTag);
    *keep = true;
  }
  if (Systemd::ActiveSessionMonitor::Instance().GetActiveSession().IsGreeter()) {
    LogInfo(LOG_QMF, "[{}] Use server resolution because on greeter", kTag);
    *keep = true;
  }
  const VideoSize size = ChooseResolution(request.size, *keep, request.exact_mode);
  LogInfo(LOG_QMF, "[{}] Using resolution: {}x{}", kTag, size.width, size.height);
  if (request.viewer.optional_features & kFeatureDynamicResolution) {
    LogInfo(LOG_OBJ, "[{}] client enables dynamic resoultion", "Video");
  }
  return size;
}

std::shared_ptr<CEnvData> MakeEnvData(const RemoteRequest& request,
                                      const std::shared_ptr<Session>& session, bool shared) {
  auto env = std::make_shared<CEnvData>();
  const ViewerInfo& viewer = request.viewer;
  env->current_size_ = NegotiateSize(request, shared, &env->use_server_resolution_);
  env->features_ = viewer.accepted_features;
  env->client_platform_ = viewer.type;
  env->exact_mode_ = request.exact_mode;
  env->file64_ = viewer.file64;
  env->multi_video_stream_ = viewer.multi_video_stream;
  env->multi_video_type_ = viewer.multi_video_type;
  env->pp_config_ = viewer.pp_config;
  env->encoder_profile_ = viewer.encoder_profile;
  env->session_ = session;
  env->session_index_ = session->handle();
  return env;
}

}  // namespace

int RemoteAdmission::Admit(const StreamPtr& stream, const ZEPA_MSG& message) {
  LogDebug(LOG_QMF, "[{}] AuthRemoteSession", kTag);
  if (!stream) {
    LogError(LOG_QMF, "[{}] AuthRemoteSession(): no connection", kTag);
    return AUTH_LIMIT;
  }
  RemoteRequest request(message);
  RemoteSessionAck ack = {.with_json = request.viewer.ack_with_json};
  AdmittedSession admitted;
  ack.result = Decide(stream, request, &ack, &admitted);

  int result = ack.result;
  if (sessions_.stopping()) {
    if (result == AUTH_OK) result = AUTH_NOT_SERVED;  // no session may start any more
  } else if (SendAuthAck(stream, ack) <= 0 && result == AUTH_OK) {
    result = AUTH_REFUSED;  // the viewer has gone
  }
  if (result == AUTH_OK) {
    std::lock_guard lock(mutex_);
    admitted_[stream.get()] = std::move(admitted);
  } else if (admitted.env) {
    SessionMgr::Instance().DeleteSession(admitted.env->session_->handle());
  }
  return result;
}

AdmittedSession RemoteAdmission::Take(const StreamPtr& stream) {
  std::lock_guard lock(mutex_);
  auto entry = admitted_.extract(stream.get());
  return entry.empty() ? AdmittedSession() : std::move(entry.mapped());
}

int RemoteAdmission::Decide(const StreamPtr& stream, RemoteRequest& request, RemoteSessionAck* ack,
                            AdmittedSession* admitted) {
  ViewerInfo& viewer = request.viewer;
  LogInfo(LOG_OBJ, "[{}] client feat opt:  0x{:08x}", "Auth", viewer.optional_features);
  LogInfo(LOG_OBJ, "[{}] client feat must: 0x{:08x}", "Auth", request.required_features);
  if (request.required_features != 0) {
    LogWarning(LOG_OBJ, "[{}] client feat must is not supported", "Auth");
    ack->features = request.required_features;
    return AUTH_FEATURE;
  }
  if (!sessions_.CanRedirectUsb()) {
    viewer.remote_usb = false;
    viewer.usb_op = 0;
  }
  ack->features = viewer.accepted_features;
  LogDebug(LOG_QMF, "[{}] Supported optional features, resp = 0x{:x}", kTag, ack->features);

  bool rmm = false;
  int result = CheckCredentials(request, &rmm);
  viewer.account = {};
  LogInfo(LOG_QMF, "[{}] {}Cloud session ID {}match, {} client", kTag, Mark(rmm),
          result == AUTH_OK ? "" : "not ", result == AUTH_OK ? "accept" : "reject");
  if (result != AUTH_OK) return result;

  CompleteNames(rmm, &viewer);
  SessionMgr& table = SessionMgr::Instance();
  // A viewer may come back while this host still takes his lost connection for a session.
  const bool returns = table.FindSessionByAccount(viewer.qlid, viewer.uuid) != nullptr;
  if (table.RemoteLimitReached().first && !returns) return RefuseForLimit();

  auto screen = ScreenLease::Take(pool_, viewer.multi_video_stream, on_screen_lost_);
  if (!screen) {
    ack->json = ScreenErrorJson();
    return AUTH_REFUSED;
  }
  if (!CanFit(viewer, *screen, returns)) return RefuseForVideoMode();

  auto session = table.CreateSession(static_cast<int>(stream->connection_type()), Category(rmm), 0,
                                     "Remote" + MakeSessionKey(), false, false);
  session->UpdateViewer([&viewer](ViewerInfo& info) { info = viewer; });
  session->set_start_token(links_->ServiceToken());
  result = Settle(stream, request, *screen, session);
  if (result == AUTH_OK && !Fits(viewer, *screen)) {  // it was set up for the older session only
    screen.reset();
    screen = ScreenLease::Take(pool_, true, on_screen_lost_);
    if (!screen || !Fits(viewer, *screen)) result = RefuseForVideoMode();
  }
  if (result != AUTH_OK) {
    table.DeleteSession(session->handle());
    return result;
  }

  if (auto manager = ScreenMgr::Instance()) manager->Start();
  ShareEncoderProfile(viewer.encoder_profile);
  admitted->env = MakeEnvData(request, session, screen->Others() > 0);
  admitted->screen = std::move(screen);
  ack->width = static_cast<uint16_t>(admitted->env->current_size_.width);
  ack->height = static_cast<uint16_t>(admitted->env->current_size_.height);
  if (ack->with_json) ack->json = CapabilityJson(*session);
  return AUTH_OK;
}

int RemoteAdmission::CheckCredentials(const RemoteRequest& request, bool* rmm) {
  const int result = CheckCredential(request, false);
  if (result == AUTH_OK || !HasRmmCode()) return result;
  const int second = CheckCredential(request, true);
  *rmm = second == AUTH_OK;
  return second;
}

int RemoteAdmission::CheckCredential(const RemoteRequest& request, bool rmm) {
  Registry& registry = Registry::Instance();
  const uint64_t method =
      rmm ? registry.ReadUint64("ReqPassword", CREDENTIAL_NONE, "RMM") : links_->RequiredPassword();
  std::string code;
  if (method == CREDENTIAL_CODE) {
    code = registry.ReadGroupPwd(Group(rmm));
    if (code.empty()) {
      LogError(LOG_QMF, "[{}] {}Failed to get security code", kTag, Mark(rmm));
      if (!rmm) g_PipeMgrs.Send(PIPE_GUI, QMFEAT_NOTIFY_GUI_NO_SECURITY_CODE);
      return AUTH_REFUSED;
    }
  } else if (method != CREDENTIAL_NONE && method != CREDENTIAL_ACCOUNT) {
    return AUTH_REFUSED;
  }
  if (links_->ProvenKey(request.proof, links_->SessionSecret(rmm), code).empty())
    return AUTH_REFUSED;
  if (method != CREDENTIAL_ACCOUNT) return AUTH_OK;

  // Only now: nobody may try passwords of this computer without knowing the secret.
  const ViewerInfo::Account& account = request.viewer.account;
  if (pam_auth(account.user, account.password) != 0) {
    LogError(LOG_QMF, "[{}] {}System account/password verification failed!!", kTag, Mark(rmm));
    return AUTH_ACCOUNT_REFUSED;
  }
  LogInfo(LOG_QMF, "[{}] {}System account/password verified", kTag, Mark(rmm));
  return AUTH_OK;
}

int RemoteAdmission::Settle(const StreamPtr& stream, const RemoteRequest& request,
                            const ScreenLease& screen, const std::shared_ptr<Session>& session) {
  const ViewerInfo& viewer = request.viewer;
  StoreHideBubble("HideBubbleRemoteSession", viewer.hide_bubble);
  const int result = AskUser(stream, *session);
  if (result != AUTH_OK) return result;
  SessionMgr& table = SessionMgr::Instance();
  const auto older = table.FindSessionByAccount(viewer.qlid, viewer.uuid);
  if (!CanFit(viewer, screen, older != nullptr)) return RefuseForVideoMode();
  if (!table.AdmitRemoteSession(*session, older.get())) return RefuseForLimit();
  LogInfo(LOG_QMF, "[{}] OK, client ({}) {} can connect to AV server", kTag, viewer.display_name,
          viewer.type);
  if (session->IsRmmRemoteSession()) sessions_.UpdateRmmSessionPwdTtl();
  if (!older) return AUTH_OK;
  const auto deadline = std::chrono::steady_clock::now() + kOlderSessionEnds;
  while (older->admitted() && std::chrono::steady_clock::now() < deadline) {
    sessions_.StopEnvMgr(older->handle());  // each time: it may only be about to run
    std::this_thread::sleep_for(10ms);
  }
  return AUTH_OK;
}

int RemoteAdmission::AskUser(const StreamPtr& stream, Session& session) {
  const int setting =
      Registry::Instance().ReadInt("ReqPermission", 0, Group(session.IsRmmRemoteSession()));
  if (setting == PermissionRequest::kOff || IsKivEdition() || geteuid() != 0) return AUTH_OK;
  const ViewerInfo viewer = session.viewer();
  if (permission_.HasToken(viewer.permission_token)) {
    LogInfo(LOG_QMF, "[{}] Client has valid permission token, skip permission request dialog",
            kTag);
    return AUTH_OK;
  }
  return permission_.Request(stream, setting, viewer.optional_features & kFeatureLongDialog,
                             session);
}

void RemoteAdmission::ShareEncoderProfile(uint32_t profile) {
  CommandMsg command = {
      .type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_SET_ENCODER_PROFILE, .lparam = profile};
  command.set_text("sync");
  sessions_.HandleInAll(command);
}
