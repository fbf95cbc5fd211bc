#include "backend/backend_api.h"

#include <glib.h>

#include <algorithm>
#include <ctime>

#include "backend/backend_host.h"
#include "backend/credentials.h"
#include "backend/mask_secrets.h"
#include "backend/region_lookup.h"
#include "backend/results.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/text.h"

namespace {

constexpr char kBasePath[] = "api/varnok/v3";
constexpr int kRefused = 2;
constexpr uint32_t kServerError = 500;  // the first HTTP status of its kind
constexpr uint64_t kIdleSeconds = 300;
constexpr uint32_t kShortTimeout = 10;
// A back end that accepts and stays silent must not hold relay look-ups, nor a state of the
// back-end machine until the watchdog ends the service.
constexpr char kTimeLimit[] = "--max-time 25";
// Files may take long, but not without moving.
constexpr char kStallLimit[] = "--speed-limit 1 --speed-time 60";

/// "&name=value", or nothing for an empty value.
std::string Optional(const char* name, const std::string& value) {
  return value.empty() ? "" : fmt::format("&{}={}", name, value);
}
std::string Optional(const char* name, uint64_t value) {
  return value == 0 ? "" : fmt::format("&{}={}", name, value);
}

std::string Dump(const OrderedJson& document) {
  return document.dump(-1, ' ', false, OrderedJson::error_handler_t::replace);
}

uint32_t ServerId() { return static_cast<uint32_t>(Registry::Instance().ReadInt("CloudServerID")); }

bool HasControlCharacter(const std::string& text) {
  return std::any_of(text.begin(), text.end(),
                     [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

/// Header lines that the back end's policy asks for, and the "From" line that lists them.
void AddCustomHeaders(std::vector<std::string>& headers) {
  const std::string setting = Registry::Instance().ReadString("CustomHttpHeader");
  if (setting.empty()) return;
  std::string list;
  const Json custom = ParseJson(setting).value_or(Json());
  if (custom.is_structured()) {
    for (const auto& [name, member] : custom.items()) {
      const std::string value = member.is_string() ? member.get<std::string>() : "";
      if (name.empty() || value.empty() || HasControlCharacter(name + value)) continue;
      headers.push_back(name + ": " + value);
      list += (list.empty() ? "" : ",") + name + "/" + value;
    }
  }
  headers.push_back("From: " + list);
}

}  // namespace

std::mutex CBackendApi::login_mutex_;
CBackendApi::Address CBackendApi::login_address_;

CBackendApi::CBackendApi(std::string access_token, std::string user, std::string password)
    : user_(std::move(user)),
      password_(std::move(password)),
      access_token_(std::move(access_token)),
      of_login_(!access_token_.empty()) {}

void CBackendApi::KeepHostForLogin() const {
  std::lock_guard lock(login_mutex_);
  login_address_ = region_known_ ? address_ : Address();
}

bool CBackendApi::LoginHasMoved(bool login_works) {
  std::unique_lock lock(login_mutex_);
  const Address login = login_address_;
  lock.unlock();
  if (login.host.empty()) return false;  // each request looks for its host anyway
  CBackendApi api;
  const auto is_elsewhere = [&] { return api.region_known_ && api.address_ != login; };
  api.FindHost();
  if (!login_works || !is_elsewhere()) return is_elsewhere();
  // Settings that somebody is still changing lead nowhere, or to another host a moment later: no
  // reason to give up a login that works. Nor is a back end that fails.
  uint32_t http_status = 0;
  Json answer;
  api.curl_.SetConnectTimeout(kShortTimeout);
  api.SendApi(http_status, answer, {.path = "/echo/" + GetServerUUID()});
  return http_status != 0 && http_status < kServerError && is_elsewhere();
}

void CBackendApi::FindHost() {
  if (of_login_) {
    std::lock_guard lock(login_mutex_);
    address_ = login_address_;
    if (!address_.host.empty()) return;
  }
  uint32_t server_id = 0;
  std::string* region = deploy_region_.empty() ? nullptr : &deploy_region_;
  region_known_ = ResolveBackendHost(server_id, address_.host, address_.port, &address_.relay_host,
                                     region, curl_.proxy);
  if (!region_known_) LogWarning(LOG_OBJ, "[{}] Failed to lookup region", "Prepare");
}

void CBackendApi::Prepare(const Request& request) {
  FindHost();
  const std::string host =
      fmt::format("{}:{}", request.relay_host ? address_.relay_host : address_.host, address_.port);
  base_url_ = "https://" + host;

  std::vector<std::string> headers = {
      MakeAuthorizationHeader(user_, password_, access_token_), "User-Agent: " + GetUserAgent(),
      "Date: " + FormatTime("%a, %d %b %Y %T %Z", false, time(nullptr)),
      "X-QL-DevUUID: " + Registry::Instance().ReadString("ServerUUID"), "Host: " + host};
  AddCustomHeaders(headers);

  curl_.SetVerify(true);
  curl_.SetMethod(request.method);
  curl_.SetContentType(request.content_type);
  curl_.SetData(request.body);
  curl_.SetHeaders(std::move(headers));
  curl_.SetOptions({kTimeLimit});
}

int CBackendApi::Send(std::string& error, uint32_t& http_status, std::string& response,
                      const Request& request) {
  Prepare(request);
  std::string url = base_url_ + "/" + kBasePath + request.path;
  if (!request.query.empty()) url += "?" + request.query;
  curl_.SetUrl(std::move(url));
  return curl_.Run(error, http_status, response);
}

int CBackendApi::SendApi(uint32_t& http_status, Json& answer, const Request& request) {
  std::string error, response;
  const int result = Send(error, http_status, response, request);
  answer = ParseJson(response).value_or(Json(Json::value_t::discarded));
  const uint64_t api_result = JsonToUInt64(JsonMember(answer, "result"));
  if (http_status != 200 || api_result != kBackendSuccess)
    LogError(LOG_OBJ, "[{}] {}\n\nhttp_status_code = {}, api_result = {}, http_response = {}\n\n",
             "SendApi", curl_.GetMaskedCommand(), http_status, api_result, MaskSecrets(response));
  return result;
}

int CBackendApi::VerifyUser(uint32_t& http_status, Json& answer, const std::string& email,
                            const std::string& password, uint32_t os, const std::string& dev_uuid,
                            const std::string& dev_name, uint32_t auto_login,
                            const std::string& auth_m, uint32_t auth_i, uint64_t capability,
                            const std::string& capability_hex) {
  if (email.empty() || password.empty() || os == 0 || dev_uuid.empty() || dev_name.empty() ||
      capability == 0 || capability_hex.empty())
    return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/user/verify",
                  .query = fmt::format("email={}&password={}&os={}&dev_uuid={}&dev_name={}"
                                       "&auto_login={}&auth_m={}&auth_i={}&capability={}"
                                       "&capability_hex={}",
                                       email, password, os, dev_uuid, dev_name, auto_login, auth_m,
                                       auth_i, capability, capability_hex),
                  .method = CurlCommand::PUT,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::RefreshToken(uint32_t& http_status, Json& answer, const std::string& refresh_token,
                              const std::string& email, const std::string& dev_uuid) {
  if (refresh_token.empty() || email.empty() || dev_uuid.empty()) return kRefused;
  UseHostOfLogin();
  return SendApi(http_status, answer,
                 {.path = "/refresh_token",
                  .query = fmt::format("refresh_token={}&email={}&dev_uuid={}", refresh_token,
                                       email, dev_uuid),
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::PutServers(uint32_t& http_status, Json& answer, const OrderedJson& document) {
  if (document.empty()) return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/servers",
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::JSON,
                  .body = Dump(document)});
}

int CBackendApi::SendHeartbeat(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                               uint64_t uptime, const std::string& sub_uuid, uint64_t idle_time,
                               uint64_t sub_uuid_time) {
  if (dev_uuid.empty()) return static_cast<int>(http_status);
  return SendApi(http_status, answer,
                 {.path = "/servers/heartbeat/" + dev_uuid,
                  .query = fmt::format("uptime={}", uptime) + Optional("sub_uuid", sub_uuid) +
                           Optional("sub_uuid_time", sub_uuid_time) +
                           Optional("idle_time", idle_time > kIdleSeconds ? idle_time : 0),
                  .method = CurlCommand::PUT,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::Logout(uint32_t& http_status, Json& answer, const std::string& dev_uuid) {
  if (dev_uuid.empty()) return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/servers/" + dev_uuid, .method = CurlCommand::DELETE});
}

int CBackendApi::GetPolicy(uint32_t& http_status, Json& answer, const OrderedJson& document) {
  if (document.empty()) return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/policy",
                  .method = CurlCommand::PUT,
                  .content_type = CurlCommand::JSON,
                  .body = Dump(document)});
}

int CBackendApi::GetPolicyCommand(uint32_t& http_status, Json& answer, uint64_t command_bitmap) {
  if (command_bitmap == 0) return kRefused;
  return SendApi(http_status, answer, {.path = "/policy_cmd/" + std::to_string(command_bitmap)});
}

int CBackendApi::CreateServiceToken(uint32_t& http_status, Json& answer, uint32_t category,
                                    uint32_t mode, uint32_t kind, const std::string& dev_uuid,
                                    uint32_t status, const std::string& token,
                                    const std::string& target_dev_uuid,
                                    const std::string& team_code) {
  if (category == 0 || mode < 1 || mode > 4 || kind < 1 || kind > 2 || status > 1 ||
      dev_uuid.empty())
    return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/service",
                  .query = fmt::format("category={}&mode={}&kind={}&dev_uuid={}&status={}",
                                       category, mode, kind, dev_uuid, status) +
                           Optional("token", token) + Optional("target_dev_uuid", target_dev_uuid) +
                           Optional("team_code", team_code),
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::GetTeam(uint32_t& http_status, Json& answer, const std::string& team_id) {
  return SendApi(http_status, answer, {.path = team_id.empty() ? "/team" : "/team/" + team_id});
}

int CBackendApi::UnlinkStreamer(uint32_t& http_status, Json& answer, const std::string& dev_uuid) {
  if (dev_uuid.empty()) return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/unlink_qms/" + dev_uuid, .method = CurlCommand::DELETE});
}

int CBackendApi::GetRelayInfo(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                              const std::string& qmc_dev_uuid, const std::string& category,
                              const std::string& zone, const std::string& relay_fe,
                              const std::string& team_code, const std::string& region,
                              const std::string& provider, const std::string& tier) {
  if (dev_uuid.empty()) return kRefused;
  const uint32_t server_id = ServerId();
  const auto status =
      static_cast<uint32_t>(Registry::Instance().ReadInt("InfraGenStatus", 0x03020003));
  uint32_t generation = 2;
  if (server_id != kGatewayServerId) {
    generation = status & 0xFF;
    if (!IsValidInfraGenStatus(status)) {
      LogError(LOG_OBJ, "[{}] Invalid infra_gen current value = {}, server_type = {}!",
               "GetRelayInfo", generation, server_id);
      return kRefused;
    }
  }
  return SendApi(
      http_status, answer,
      {.path = "/relay",
       .query = fmt::format("dev_uuid={}&gen={}", dev_uuid, generation) +
                Optional("qmc_dev_uuid", qmc_dev_uuid) + Optional("category", category) +
                Optional("zone", zone) + Optional("team_code", IsKivEdition() ? team_code : "") +
                Optional("relayfe", Base64Encode(relay_fe)) + Optional("region", region) +
                Optional("provider", provider) + Optional("tier", tier),
       .method = CurlCommand::POST,
       .content_type = CurlCommand::FORM,
       .relay_host = true});
}

int CBackendApi::Deploy(uint32_t& http_status, Json& answer, const std::string& code, bool reset) {
  constexpr char tag[] = "Deploy";
  LogInfo(LOG_OBJ, "[{}] Varnok Api V3 Deploy, deploy code: {}, reset: {}", tag, "******", reset);
  if (code.empty()) {
    LogError(LOG_OBJ, "[{}] Deployment code is empty!", tag);
    return kRefused;
  }
  if (ServerId() != kGatewayServerId) deploy_region_ = RegionOfCode(code);
  return SendApi(http_status, answer,
                 {.path = "/deploy/" + UriEscape(code) + (reset ? "" : "?reset=0")});
}

int CBackendApi::ReportSessionLog(uint32_t& http_status, Json& answer, uint32_t category,
                                  uint32_t option, uint32_t progress, uint32_t result,
                                  const std::string& qmc_dev_uuid, const std::string& qms_dev_uuid,
                                  const std::string& item, const std::string& amount,
                                  int64_t session_id, uint32_t uptime, const std::string& qmc_user,
                                  const std::string& qmc_name, const std::string& qms_user,
                                  const std::string& qms_name) {
  std::string query =
      fmt::format("category={}&progress={}&result={}&qmc_dev_uuid={}&qms_dev_uuid={}&session_id={}",
                  category, progress, result, qmc_dev_uuid, qms_dev_uuid, session_id) +
      Optional("option", option) + Optional("item", UriEscape(item)) + Optional("amount", amount) +
      Optional("uptime", uptime) + Optional("qmc_user", UriEscape(qmc_user)) +
      Optional("qmc_name", UriEscape(qmc_name)) + Optional("qms_user", UriEscape(qms_user)) +
      Optional("qms_name", UriEscape(qms_name));
  LogDebug(LOG_OBJ, "[{}] {}", "ReportSessionLog", MaskSecrets(query));
  return SendApi(http_status, answer,
                 {.path = "/session",
                  .query = std::move(query),
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::ReportIdle(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                            uint64_t idle_time) {
  if (dev_uuid.empty()) return kRefused;
  curl_.SetConnectTimeout(kShortTimeout);
  if (idle_time < kIdleSeconds)
    return SendApi(http_status, answer,
                   {.path = "/servers/idle/" + dev_uuid,
                    .method = CurlCommand::DELETE,
                    .content_type = CurlCommand::FORM});
  return SendApi(http_status, answer,
                 {.path = "/servers/idle",
                  .query = fmt::format("dev_uuid={}&idle_time={}", dev_uuid, idle_time),
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::CheckUpdate(uint32_t& http_status, Json& answer, const std::string& product_code,
                             const std::string& dev_uuid) {
  const bool gateway = ServerId() == kGatewayServerId;
  if (dev_uuid.empty() || (product_code.empty() && !gateway)) return kRefused;
  curl_.SetConnectTimeout(kShortTimeout);
  return SendApi(
      http_status, answer,
      {.path = "/check_update",
       .query = (gateway ? "" : "product_code=" + product_code + "&") + "dev_uuid=" + dev_uuid,
       .content_type = CurlCommand::FORM});
}

int CBackendApi::ReportStatus(uint32_t& http_status, Json& answer, const OrderedJson& document) {
  if (!document.is_structured()) return kRefused;
  curl_.SetConnectTimeout(kShortTimeout);
  return SendApi(http_status, answer,
                 {.path = "/report_status",
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::JSON,
                  .body = Dump(document)});
}

int CBackendApi::ConfirmSchedule(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                                 const std::string& action_id, const std::string& timestamp,
                                 uint64_t qzb_team_id) {
  if (dev_uuid.empty() || action_id.empty() || timestamp.empty()) return kRefused;
  return SendApi(http_status, answer,
                 {.path = "/confirm_schedule",
                  .query = fmt::format("dev_uuid={}&action_id={}&timestamp={}", dev_uuid, action_id,
                                       UriEscape(timestamp)) +
                           Optional("qzb_team_id", qzb_team_id),
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::ReportScheduleResult(uint32_t& http_status, Json& answer,
                                      const OrderedJson& document) {
  if (!document.is_structured()) return kRefused;
  curl_.SetConnectTimeout(kShortTimeout);
  return SendApi(http_status, answer,
                 {.path = "/servers/schedule_result",
                  .method = CurlCommand::POST,
                  .content_type = CurlCommand::JSON,
                  .body = Dump(document)});
}

int CBackendApi::ReportSessionAsp(uint32_t& http_status, Json& answer,
                                  const std::string& category) {
  curl_.SetConnectTimeout(kShortTimeout);
  return SendApi(http_status, answer,
                 {.path = "/session_asp",
                  .query = category.empty() ? "" : "category=" + category,
                  .content_type = CurlCommand::FORM});
}

int CBackendApi::RequestLogUpload(const std::string& dev_uuid, int reason,
                                  const std::string& comment, std::string& session_code,
                                  std::string& upload_url) {
  if (dev_uuid.empty() || (reason != 1 && reason != 2)) return 0;
  session_code.clear();
  upload_url.clear();
  uint32_t http_status = 0;
  Json answer;
  SendApi(http_status, answer,
          {.path = "/upload_log",
           .query = fmt::format("dev_uuid={}&reason={}", dev_uuid, reason) +
                    Optional("comment", UriEscape(comment)),
           .method = CurlCommand::POST,
           .content_type = CurlCommand::FORM});
  if (JsonToUInt64(JsonMember(answer, "result")) == kBackendSuccess) {
    const Json& data = JsonMember(answer, "data");
    session_code = JsonToString(JsonMember(data, "session_code"));
    upload_url = JsonToString(JsonMember(data, "upload_url"));
  }
  return static_cast<int>(http_status);
}

int CBackendApi::UploadLogFiles(const std::string& session_code, const std::string& upload_url,
                                const std::string& file_path) {
  if (session_code.empty() || upload_url.empty() || file_path.empty()) return 0;
  // curl's form syntax gives ";" and "," in a bare path a meaning.
  std::string path;
  for (char c : file_path) {
    if (c == '\\' || c == '"') path += '\\';
    path += c;
  }
  CurlCommand curl;
  curl.SetMethod(CurlCommand::POST);
  curl.SetOptions({"--form-string " + ShellQuote("session_code=" + session_code),
                   "--form " + ShellQuote("logfiles[]=@\"" + path + "\""),
                   "--user-agent " + ShellQuote("LNXQMS upload"), kStallLimit});
  curl.SetUrl(upload_url);
  std::string error, response;
  uint32_t http_status = 0;
  curl.Run(error, http_status, response);
  return static_cast<int>(http_status);
}

int CBackendApi::UploadLogReportResult(const std::string& dev_uuid, const std::string& session_code,
                                       int result) {
  if (dev_uuid.empty() || session_code.empty() || result < 1 || result > 99999) return 0;
  uint32_t http_status = 0;
  Json answer;
  SendApi(http_status, answer,
          {.path = "/upload_log",
           .query =
               fmt::format("dev_uuid={}&session_code={}&result={}", dev_uuid, session_code, result),
           .method = CurlCommand::PUT,
           .content_type = CurlCommand::FORM});
  if (JsonToUInt64(JsonMember(answer, "result")) != kBackendSuccess)
    LogError(LOG_OBJ, "[{}] Failed to report log for log upload", "UploadLogReportResult");
  return static_cast<int>(http_status);
}

bool CBackendApi::GetPublicIp(std::string& address, uint32_t connect_timeout) {
  address.clear();
  curl_.SetConnectTimeout(connect_timeout);
  char* uuid = g_uuid_string_random();
  const std::string token = uuid;
  g_free(uuid);
  uint32_t http_status = 0;
  Json answer;
  SendApi(http_status, answer, {.path = "/echo/" + token});
  const Json& data = JsonMember(answer, "data");
  if (JsonToUInt64(JsonMember(answer, "result")) != kBackendSuccess ||
      JsonToString(JsonMember(data, "token")) != token)
    return false;
  address = JsonToString(JsonMember(data, "public_ip"));
  return true;
}

bool CBackendApi::TestProxy(const std::string& scheme, const std::string& host, uint16_t port,
                            const std::string& user, const std::string& password) {
  constexpr char tag[] = "TestProxy";
  LogDebug(LOG_OBJ, "[{}] Testing proxy - scheme = {}, host = {}, port = {}", tag, scheme, host,
           port);
  curl_.proxy = {scheme, host, port, "basic", user, password};
  std::string address;
  bool reached = false;
  if (!curl_.proxy.IsValid()) {
    LogError(LOG_OBJ, "[{}] Proxy info is invalid!", tag);
  } else {
    reached = GetPublicIp(address, kShortTimeout);
    if (!reached) {
      LogWarning(LOG_OBJ,
                 "[{}] Failed with Basic authentication, retry with NTLM authentication...", tag);
      curl_.proxy.auth_scheme = "ntlm";
      reached = GetPublicIp(address, kShortTimeout);
    }
    if (reached) {
      LogDebug(LOG_OBJ, "[{}] Proxy test succeeded, public_ip = {}, auth_scheme = {}", tag, address,
               curl_.proxy.auth_scheme);
      Registry::Instance().WriteString("CloudProxyAuthScheme", curl_.proxy.auth_scheme);
    } else {
      LogDebug(LOG_OBJ, "[{}] Proxy test failed!", tag);
      Registry::Instance().RemoveKey("CloudProxyAuthScheme");
    }
  }
  curl_.proxy = {};
  return reached;
}
