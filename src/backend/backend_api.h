#pragma once

#include <cstdint>
#include <mutex>
#include <string>

#include "backend/curl_command.h"
#include "base/json.h"

/// Client of the back end's REST API, made for one request or one task and used on one thread.
///
/// An operation blocks until curl has ended and returns curl's result: 0 when there was an
/// answer, 28 for a time-out, -1 when curl could not be run, 2 when the arguments were refused
/// and nothing was sent. `http_status` is 0 without an answer; `answer` is the JSON document
/// {"result", "data", "messages"}, discarded when there was none. 20200 is success.
///
/// Values go into the query as they are given, unless noted. Every request ends after 25 s.
class CBackendApi {
 public:
  /// Any of the three may be empty; without credentials the fallback account speaks.
  explicit CBackendApi(std::string access_token = "", std::string user = "",
                       std::string password = "");

  /// From now on all requests with an access token go where this one, a login, went: an enrolment
  /// may meanwhile name another back end, which does not know the token.
  void KeepHostForLogin() const;
  /// True when the settings name another back end than the login's by now. As long as the login's
  /// answers (`login_works`), the other one must answer too.
  static bool LoginHasMoved(bool login_works);
  /// For a request that renews the login, and so has to go there without an access token.
  void UseHostOfLogin() { of_login_ = true; }

  int VerifyUser(uint32_t& http_status, Json& answer, const std::string& email,
                 const std::string& password, uint32_t os, const std::string& dev_uuid,
                 const std::string& dev_name, uint32_t auto_login, const std::string& auth_m,
                 uint32_t auth_i, uint64_t capability, const std::string& capability_hex);
  int RefreshToken(uint32_t& http_status, Json& answer, const std::string& refresh_token,
                   const std::string& email, const std::string& dev_uuid);
  int PutServers(uint32_t& http_status, Json& answer, const OrderedJson& document);
  /// Returns `http_status` as it was when there is no device id.
  int SendHeartbeat(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                    uint64_t uptime, const std::string& sub_uuid, uint64_t idle_time,
                    uint64_t sub_uuid_time);
  int Logout(uint32_t& http_status, Json& answer, const std::string& dev_uuid);
  int GetPolicy(uint32_t& http_status, Json& answer, const OrderedJson& document);
  int GetPolicyCommand(uint32_t& http_status, Json& answer, uint64_t command_bitmap);
  int CreateServiceToken(uint32_t& http_status, Json& answer, uint32_t category, uint32_t mode,
                         uint32_t kind, const std::string& dev_uuid, uint32_t status,
                         const std::string& token, const std::string& target_dev_uuid,
                         const std::string& team_code);
  int GetTeam(uint32_t& http_status, Json& answer, const std::string& team_id);
  int UnlinkStreamer(uint32_t& http_status, Json& answer, const std::string& dev_uuid);
  int GetRelayInfo(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                   const std::string& qmc_dev_uuid, const std::string& category,
                   const std::string& zone, const std::string& relay_fe,
                   const std::string& team_code = "", const std::string& region = "",
                   const std::string& provider = "", const std::string& tier = "");
  int Deploy(uint32_t& http_status, Json& answer, const std::string& code, bool reset);
  /// The region that Deploy asked, since its code names one; empty for the device's own.
  const std::string& deploy_region() const { return deploy_region_; }
  /// Encodes the item and the four names.
  int ReportSessionLog(uint32_t& http_status, Json& answer, uint32_t category, uint32_t option,
                       uint32_t progress, uint32_t result, const std::string& qmc_dev_uuid,
                       const std::string& qms_dev_uuid, const std::string& item,
                       const std::string& amount, int64_t session_id, uint32_t uptime,
                       const std::string& qmc_user, const std::string& qmc_name,
                       const std::string& qms_user, const std::string& qms_name);
  /// Below 300 s the device counts as in use again.
  int ReportIdle(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                 uint64_t idle_time);
  int CheckUpdate(uint32_t& http_status, Json& answer, const std::string& product_code,
                  const std::string& dev_uuid);
  int ReportStatus(uint32_t& http_status, Json& answer, const OrderedJson& document);
  /// Encodes the timestamp.
  int ConfirmSchedule(uint32_t& http_status, Json& answer, const std::string& dev_uuid,
                      const std::string& action_id, const std::string& timestamp,
                      uint64_t qzb_team_id);
  int ReportScheduleResult(uint32_t& http_status, Json& answer, const OrderedJson& document);
  int ReportSessionAsp(uint32_t& http_status, Json& answer, const std::string& category);

  /// A log upload, in this order. Results are HTTP statuses, 0 when refused.
  /// reason 1: a person asked for it, 2: the back end did.
  int RequestLogUpload(const std::string& dev_uuid, int reason, const std::string& comment,
                       std::string& session_code, std::string& upload_url);
  int UploadLogFiles(const std::string& session_code, const std::string& upload_url,
                     const std::string& file_path);
  /// result 1: every file went up, 2: not all.
  int UploadLogReportResult(const std::string& dev_uuid, const std::string& session_code,
                            int result);

  /// True when the back end sent a fresh token back.
  bool GetPublicIp(std::string& address, uint32_t connect_timeout);
  /// Tries a proxy with Basic, then with NTLM, and stores the scheme that worked.
  bool TestProxy(const std::string& scheme, const std::string& host, uint16_t port,
                 const std::string& user, const std::string& password);

 private:
  struct Request {
    std::string path;  // after the API's base path
    std::string query = "";
    uint32_t method = CurlCommand::GET;
    uint32_t content_type = CurlCommand::NONE;
    std::string body = "";
    bool relay_host = false;
  };
  void FindHost();
  void Prepare(const Request& request);
  int Send(std::string& error, uint32_t& http_status, std::string& response,
           const Request& request);
  int SendApi(uint32_t& http_status, Json& answer, const Request& request);

  struct Address {
    std::string host;  // empty: none is kept
    std::string relay_host;
    uint16_t port = 0;
    bool operator==(const Address&) const = default;
  };
  static std::mutex login_mutex_;  // guards login_address_
  static Address login_address_;

  Address address_;
  bool region_known_ = false;  // else address_ is only the one to ask first
  std::string base_url_;
  CurlCommand curl_;
  const std::string user_;
  const std::string password_;
  const std::string access_token_;
  bool of_login_;  // carries one of its tokens
  std::string deploy_region_;
};
