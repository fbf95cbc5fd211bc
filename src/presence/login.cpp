#include "presence/login.h"

#include <algorithm>

#include "backend/backend_api.h"
#include "backend/backend_host.h"
#include "backend/credentials.h"
#include "backend/mask_secrets.h"
#include "base/identity.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/text.h"
#include "crypto/keyring.h"
#include "presence/access_token.h"
#include "presence/backend_call.h"
#include "presence/capabilities.h"

namespace {

constexpr uint64_t kRenewalRetry = 60;  // seconds, after a token could not be renewed

/// The account that speaks for a device which logs in by a code; empty for any other.
void LoginAccount(QMSZorBEEnvData& env, std::string& email, std::string& password) {
  env.code_login_ = IsKivEdition() || !env.team_code_.empty() || !env.rmm_code_.empty();
  if (env.code_login_) {
    SetDefaultBasicCredentials(email, password);
    if (env.account_.empty()) env.account_ = email;
  } else {
    env.account_ = LowerCase(Registry::Instance().ReadString("CloudUserAccount"));
  }
}

/// Keeps the key that proved the token: the next secrets for the back end go under it.
void KeepBackendKey(const std::string& access_token, const std::string& public_key) {
  std::string error = VerifyAccessToken(access_token, public_key, InstallSetting("TokenIssuer"));
  if (!error.empty()) {
    LogError(LOG_QMF, "[{}] Failed to verify access_token with be_public_key: {}", kTag, error);
    return;
  }
  LogDebug(LOG_QMF, "[{}] access_token verified with be_public_key", kTag);
  Keyring::Instance().SaveKeyPair("be", "", public_key);
}

}  // namespace

void QMSZorBEMach::SetAccessToken(const std::string& token) {
  env_.access_token_ = token;
  access_token_changed_(token);
}

/// Renews a token when nine tenths of its life are over.
void QMSZorBEMach::StartTokenTimer(int id, const Json& ttl) {
  int64_t seconds = std::max<int64_t>(int64_t{JsonToInt(ttl)} * 9 / 10, 60);
  StartTimer(id, static_cast<uint64_t>(seconds));
  LogDebug(LOG_QMF, "[{}] {} ttl = {} secs", kTag,
           id == TIMER_T2_ACCESS_TOKEN ? "TIMER_T2_ACCESS_TOKEN" : "TIMER_T2_REFRESH_TOKEN",
           seconds);
}

int QMSZorBEMach::VerifyUser(const std::string& renewed) {
  const bool renewal = !renewed.empty();
  std::string email, password;
  LoginAccount(env_, email, password);
  if (!env_.code_login_) env_.password_ = Registry::Instance().ReadCloudUserPwd();
  std::string cipher_text;
  int key_id = EncryptWithSessionKey(UriEscape(password), cipher_text);

  BackendCall call;
  CBackendApi api;
  if (renewal) api.UseHostOfLogin();
  api.VerifyUser(call.http_status, call.answer, UriEscape(email), UriEscape(cipher_text), 6,
                 renewal ? DeviceId() : GetServerUUID(), UriEscape(GetComputerName()), 1,
                 env_.server_id_ == kGatewayServerId ? "E2" : "E1", static_cast<uint32_t>(key_id),
                 g_ServiceCapabilities[0], ServiceCapabilitiesHex());
  if (call.Answered())
    LogInfo(LOG_QMF, "[{}] {} response: {}", kTag, renewal ? "VERIFY" : "LOGIN",
            MaskSecrets(call.answer.dump()));
  call.Report(2, call.Result());
  if (call.Result() != kBackendSuccess) return call.Result();
  if (renewal && renewed != env_.refresh_token_.Get()) return kBackendSuccess;  // logged out since
  env_.login_expired_ = false;
  if (!renewal) api.KeepHostForLogin();

  const Json& user = call.Data("user");
  const Json& tokens = JsonMember(user, "auth_tokens");
  std::string access_token = JsonToString(JsonMember(tokens, "access_token"));
  std::string auth_token = JsonToString(JsonMember(user, "auth_token"));
  if (!access_token.empty() || (renewal && auth_token.empty())) {
    SetAccessToken("T2:" + access_token);
    std::string refresh_token = JsonToString(JsonMember(tokens, "refresh_token"));
    if (!refresh_token.empty()) {
      env_.refresh_token_ = refresh_token;
      StartTokenTimer(TIMER_T2_ACCESS_TOKEN, JsonMember(tokens, "access_token_ttl"));
      StartTokenTimer(TIMER_T2_REFRESH_TOKEN, JsonMember(tokens, "refresh_token_ttl"));
    }
  } else {
    SetAccessToken(auth_token.empty() ? env_.access_token_.Get() : "T1:" + auth_token);
  }
  if (!renewal && links_.updates) {
    CountStep();
    links_.updates->ReportUpdateResult();
  }

  std::string public_key = JsonToString(JsonMember(tokens, "be_public_key"));
  if (!IsKivEdition() && !access_token.empty() && !public_key.empty())
    KeepBackendKey(access_token, public_key);
  return kBackendSuccess;
}

void QMSZorBEMach::FollowSettings(bool login_works) {
  // A back end of another kind costs the device its settings, see WAIT_LOGIN's ResolveServer.
  const int id = Registry::Instance().ReadInt("CloudServerID");
  const bool same_kind = static_cast<uint32_t>(id) == env_.server_id_;
  if (!same_kind && !EnrolledAnew(env_.login_team_.value_or(""))) return;
  if (!CBackendApi::LoginHasMoved(login_works)) return;
  LogInfo(LOG_QMF, "[{}] The settings name another back end", kTag);
  env_.RequestNewLogin();
}

void QMSZorBEMach::VerifyLogin() {
  const std::string token = env_.refresh_token_;
  if (token.empty() || VerifyUser(token) == kBackendSuccess) return;
  LogError(LOG_QMF, "[{}] Refresh token failed", kTag);
  if (token == env_.refresh_token_.Get()) StartTimer(TIMER_T2_REFRESH_TOKEN, kRenewalRetry);
}

void QMSZorBEMach::RefreshToken() {
  const std::string token = env_.refresh_token_;
  if (token.empty()) return LogError(LOG_QMF, "[{}] No refresh token!", kTag);
  std::string email, password;
  LoginAccount(env_, email, password);

  BackendCall call;
  CBackendApi().RefreshToken(call.http_status, call.answer, token, UriEscape(email), DeviceId());
  if (call.Answered())
    LogInfo(LOG_QMF, "[{}] REFRESH response: {}", kTag, MaskSecrets(call.answer.dump()));
  call.Report(65, call.Result());
  if (token != env_.refresh_token_.Get()) return;  // the device has logged out since, or in anew
  if (call.Result() == kBackendLoginExpired) {
    env_.access_token_ = "";
    return ReportLoginExpired();
  }
  if (call.Result() != kBackendSuccess) return StartTimer(TIMER_T2_ACCESS_TOKEN, kRenewalRetry);

  std::string access_token = JsonToString(call.Data("access_token"));
  if (access_token.empty()) return;
  SetAccessToken("T2:" + access_token);
  StartTokenTimer(TIMER_T2_ACCESS_TOKEN, call.Data("access_token_ttl"));
  std::string refresh_token = JsonToString(call.Data("refresh_token"));
  if (!refresh_token.empty()) {
    env_.refresh_token_ = refresh_token;
    StartTokenTimer(TIMER_T2_REFRESH_TOKEN, call.Data("refresh_token_ttl"));
  }
}

int QMSZorBEStateBELogin::Login() {
  const std::string team = env_.team_code_;
  int result = mach_.VerifyUser();
  const bool refused = result % 1000 == 401;
  if (result == kBackendSuccess || refused) env_.login_team_ = team;
  if (result == kBackendSuccess) {
    fail_count_ = 0;
    TakeFormerIdOffline();
    return LOGGED_IN;
  }
  if (refused) {
    LogError(LOG_QMF, "[{}] LOGIN failed, force log off", kTag);
    return REFUSED;
  }
  return Failed("LOGIN");
}

void QMSZorBEStateBELogin::TakeFormerIdOffline() {
  const std::string former = env_.listed_id_;
  if (former.empty() || former == GetServerUUID()) return;
  mach_.CountStep();
  BackendCall call;
  CBackendApi(env_.access_token_).Logout(call.http_status, call.answer, former);
  env_.listed_id_ = "";
}

int QMSZorBEStateBELogin::OnEvent(int code) {
  switch (code) {
    case FAILED:
      return RetryLater();
    case RETRY:
      return QMSZorBEMach::LOGIN;
    case LOGGED_IN:
      return QMSZorBEMach::PUT_SERVINFO;
    case REFUSED:
      return QMSZorBEMach::REMOVE_STREAMER;
  }
  return Unhandled(spdlog::level::warn, "QMSZorBEStateBELogin ignore event", code,
                   QMSZorBEMach::LOGIN);
}

bool QMSZorBEStateLogout::Enter() {
  env_.account_ = "";
  env_.password_ = "";
  env_.refresh_token_ = "";  // whatever renews this login just now has no effect any more
  mach_.CancelTimer(QMSZorBEMach::TIMER_T2_ACCESS_TOKEN);
  mach_.CancelTimer(QMSZorBEMach::TIMER_T2_REFRESH_TOKEN);
  return QMSZorBEWorkerState::Enter();
}

int QMSZorBEStateLogout::Logout() {
  if (env_.user_offline_) AwaitSessionsEnd();
  BackendCall call;
  CBackendApi(env_.access_token_).Logout(call.http_status, call.answer, mach_.DeviceId());
  env_.listed_id_ = "";
  if (call.Answered())
    LogInfo(LOG_QMF, "[{}] LOGOUT response: {}", kTag, MaskSecrets(call.answer.dump()));
  call.Report(15, call.Result());
  int code = FAILED;
  if (call.Result() == kBackendSuccess) {
    mach_.SetAccessToken("");
    code = LOGGED_OUT;
  }

  mach_.CountStep();
  mach_.links().relay->Stop(false);
  mach_.links().relay->ShutdownRelay();
  mach_.Pause(1);
  return code;
}

int QMSZorBEStateLogout::OnEvent(int code) {
  switch (code) {
    case FAILED:
      return QMSZorBEMach::WAIT_LOGIN;
    case LOGGED_OUT:
      return mach_.Stopping() || env_.exit_process_ ? QMSZorBEMach::EXIT : QMSZorBEMach::WAIT_LOGIN;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateLogout ignore event", code,
                   QMSZorBEMach::WAIT_LOGIN);
}

void QMSZorBEStateLogout::OnSignal(MachSignal* signal) { LogIgnored(*signal); }
