/*
 * Drives the back-end client against a scripted cloud: Answer sets the replies, a call is made,
 * and Requests or RequestLines hand over what arrived since they were last read. What arrived is
 * compared with literal text, so a change in parameter order or escaping shows up here. Other
 * tests check what enrolment leaves in the registry, the forms of the Authorization line and the
 * relay data for the viewer. Since reading uses up the recorded requests, the place of a Requests
 * call within a test matters.
 */
#include "backend/backend_api.h"

#include <sys/resource.h>
#include <sys/time.h>

#include <csignal>
#include <functional>

#include "backend/credentials.h"
#include "backend/enrolment.h"
#include "backend/relay_info.h"
#include "backend/reports.h"
#include "backend/testing/cloud_fixture.h"
#include "base/identity.h"
#include "base/paths.h"
#include "base/test_kiv_edition.h"
#include "base/text.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const Json kOk = {{"body", R"({"result":20200})"}};

// Starts from the gateway, so that no region look-up adds requests of its own, and answers
// everything with success until a test calls Answer again.
class BackendApiTest : public CloudTest {
 protected:
  BackendApiTest() {
    UseGateway();
    Answer({{"*", kOk}});
  }
  uint32_t http_status_ = 0;
  Json answer_;
};

// Runs a table of calls, each on a new client, and expects either exactly one request with the
// given text or a return of 2 with nothing sent.
TEST_F(BackendApiTest, EachOperationSendsItsRequest) {
  struct Case {
    const char* request;  // empty: refused
    std::function<int(CBackendApi&)> call;
  };
  uint32_t& status = http_status_;
  Json& answer = answer_;
  const OrderedJson body = {{"a", 1}};
  // Neighbouring rows show where a limit lies: the heartbeat leaves out an idle time of 300 but
  // sends 301, while ReportIdle turns 299 into DELETE and 300 into POST. PutServers refuses an
  // empty object, whereas ReportStatus accepts one and refuses null.
  const Case cases[] = {
      {"PUT /user/verify?email=e&password=p&os=6&dev_uuid=d&dev_name=n&auto_login=1&auth_m="
       "&auth_i=2&capability=3&capability_hex=3",
       [&](auto& a) {
         return a.VerifyUser(status, answer, "e", "p", 6, "d", "n", 1, "", 2, 3, "3");
       }},
      {"",
       [&](auto& a) {
         return a.VerifyUser(status, answer, "e", "p", 0, "d", "n", 1, "", 2, 3, "3");
       }},
      {"POST /refresh_token?refresh_token=r&email=e&dev_uuid=d",
       [&](auto& a) { return a.RefreshToken(status, answer, "r", "e", "d"); }},
      {"POST /servers", [&](auto& a) { return a.PutServers(status, answer, body); }},
      {"", [&](auto& a) { return a.PutServers(status, answer, OrderedJson::object()); }},
      {"PUT /servers/heartbeat/d?uptime=0",
       [&](auto& a) { return a.SendHeartbeat(status, answer, "d", 0, "", 300, 0); }},
      {"PUT /servers/heartbeat/d?uptime=1&sub_uuid=s&sub_uuid_time=2&idle_time=301",
       [&](auto& a) { return a.SendHeartbeat(status, answer, "d", 1, "s", 301, 2); }},
      {"DELETE /servers/d", [&](auto& a) { return a.Logout(status, answer, "d"); }},
      {"PUT /policy", [&](auto& a) { return a.GetPolicy(status, answer, body); }},
      {"GET /policy_cmd/5", [&](auto& a) { return a.GetPolicyCommand(status, answer, 5); }},
      {"POST /service?category=3&mode=1&kind=1&dev_uuid=d&status=1&team_code=t",
       [&](auto& a) { return a.CreateServiceToken(status, answer, 3, 1, 1, "d", 1, "", "", "t"); }},
      {"",
       [&](auto& a) { return a.CreateServiceToken(status, answer, 3, 5, 1, "d", 1, "", "", ""); }},
      {"GET /team", [&](auto& a) { return a.GetTeam(status, answer, ""); }},
      {"GET /team/T", [&](auto& a) { return a.GetTeam(status, answer, "T"); }},
      {"DELETE /unlink_qms/d", [&](auto& a) { return a.UnlinkStreamer(status, answer, "d"); }},
      {"POST /relay?dev_uuid=d&gen=2&qmc_dev_uuid=v&category=remote&zone=z&relayfe=ZmU=",
       [&](auto& a) {
         // The argument fe travels as Base64, ZmU=. The team passed last does not appear in this
         // query; in the on-demand edition it does.
         return a.GetRelayInfo(status, answer, "d", "v", "remote", "z", "fe", "team");
       }},
      {"GET /deploy/A%20B?reset=0",
       [&](auto& a) { return a.Deploy(status, answer, "A B", false); }},
      {"GET /deploy/A", [&](auto& a) { return a.Deploy(status, answer, "A", true); }},
      {"POST /session?category=1&progress=2&result=3&qmc_dev_uuid=v&qms_dev_uuid=d&session_id=-1"
       "&item=a%26b&amount=a+b&qmc_user=%C3%A4",
       [&](auto& a) {
         // The & becomes %26 so that it cannot split the parameter, ä goes as its UTF-8 bytes C3
         // A4, and + stays as it is. Zeros and empty strings leave no parameter here, but a
         // session_id of -1 is sent.
         return a.ReportSessionLog(status, answer, 1, 0, 2, 3, "v", "d", "a&b", "a+b", -1, 0, "ä",
                                   "", "", "");
       }},
      {"DELETE /servers/idle/d", [&](auto& a) { return a.ReportIdle(status, answer, "d", 299); }},
      {"POST /servers/idle?dev_uuid=d&idle_time=300",
       [&](auto& a) { return a.ReportIdle(status, answer, "d", 300); }},
      {"GET /check_update?dev_uuid=d",
       [&](auto& a) { return a.CheckUpdate(status, answer, "", "d"); }},
      {"POST /report_status",
       [&](auto& a) { return a.ReportStatus(status, answer, OrderedJson::object()); }},
      {"", [&](auto& a) { return a.ReportStatus(status, answer, nullptr); }},
      {"GET /confirm_schedule?dev_uuid=d&action_id=a&timestamp=1%3A2&qzb_team_id=7",
       [&](auto& a) { return a.ConfirmSchedule(status, answer, "d", "a", "1:2", 7); }},
      {"POST /servers/schedule_result",
       [&](auto& a) { return a.ReportScheduleResult(status, answer, body); }},
      {"GET /session_asp?category=c",
       [&](auto& a) { return a.ReportSessionAsp(status, answer, "c"); }}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.request);
    CBackendApi api("T2:token");
    const bool refused = *c.request == '\0';
    EXPECT_EQ(c.call(api), refused ? 2 : 0);
    std::string request = c.request;
    // Puts the base path behind the method: in "GET /team" the space is at 3, so inserting at 4
    // gives "GET /api/varnok/v3/team". In an empty row find returns npos, which wraps to 0 when 1
    // is added.
    request.insert(std::min(request.find(' ') + 1, request.size()),
                   refused ? "" : "/api/varnok/v3");
    if (refused)
      EXPECT_THAT(RequestLines(), IsEmpty());
    else
      EXPECT_THAT(RequestLines(), ElementsAre(request));
  }
}

TEST_F(BackendApiTest, HeadersNameTheDeviceAndWhatThePolicyAdds) {
  // Just X-A and X-B may become headers: n is not text, and the line break in X-C, real once the
  // JSON is parsed, would end its header line and begin another.
  registry_.WriteString("CustomHttpHeader", R"({"X-B":"2","X-A":"1","n":3,"X-C":"a\r\nEvil: 1"})");
  EXPECT_EQ(CBackendApi("T2:token").GetTeam(http_status_, answer_, ""), 0);
  const auto requests = Requests();
  ASSERT_EQ(requests.size(), 1U);
  std::vector<std::string> headers;
  for (const Json& header : requests[0]["headers"])
    if (header[0] != "Date" && header[0] != "Accept")
      headers.push_back(header[0].get<std::string>() + ": " + header[1].get<std::string>());
  EXPECT_THAT(headers, testing::UnorderedElementsAre(
                           "Host: gw.quillmere.test:443", "Authorization: Bearer token",
                           "User-Agent: QMS/3.8.2.0 quillmere2 linux", "X-QL-DevUUID: dev-1",
                           "X-A: 1", "X-B: 2", "From: X-A/1,X-B/2"));
}

TEST_F(BackendApiTest, OnDemandEditionNamesItselfAndItsTeam) {
  if (!InKivEdition()) return;
  CBackendApi api("T2:token");
  EXPECT_EQ(api.GetRelayInfo(http_status_, answer_, "d", "", "chat", "", "", "team"), 0);
  const auto requests = Requests();
  ASSERT_EQ(requests.size(), 1U);
  EXPECT_EQ(requests[0]["query"], "dev_uuid=d&gen=2&category=chat&team_code=team");
  // Headers are recorded as arrays of name and value. Braces around two plain strings make such an
  // array, not an object.
  EXPECT_THAT(requests[0]["headers"],
              testing::Contains(Json{"User-Agent", "QMS/3.8.2.0 quillmere2 linux KIV"}));
}

TEST_F(BackendApiTest, AnswersThatAreNone) {
  // The third body begins with a complete success object and must still not pass for one, because
  // text follows it.
  for (const char* body : {"<html>", "[1]", R"({"result":20200} x)", "", R"({"result":40409})"}) {
    SCOPED_TRACE(body);
    Answer({{"*", {{"status", 502}, {"body", body}}}});
    // A return of 0 says that the exchange took place, even at HTTP 502. Failure has to be read
    // from the status and from "result".
    EXPECT_EQ(CBackendApi().GetTeam(http_status_, answer_, ""), 0);
    EXPECT_EQ(http_status_, 502U);
    EXPECT_NE(JsonToInt(JsonMember(answer_, "result")), 20200);
  }
}

TEST_F(BackendApiTest, UploadsAFileWhateverItsName) {
  // The session code has the form of curl's notation for reading a file, "@" and a path, and has
  // to arrive as plain text.
  Answer({{"POST /api/varnok/v3/upload_log",
           {{"body", R"({"result":20200,"data":{"session_code":"@/etc/hostname",
                         "upload_url":"https://up.quillmere.test/put"}})"}}},
          {"POST /put", {{"status", 200}}},
          {"*", kOk}});
  CBackendApi api("T2:token");
  std::string session_code, url;
  // The upload calls return the HTTP status, 200, when they succeed, and 0 here. For GetTeam and
  // its like, 0 is the good outcome.
  EXPECT_EQ(api.RequestLogUpload("d", 3, "", session_code, url), 0);
  EXPECT_EQ(api.RequestLogUpload("d", 1, "a b", session_code, url), 200);
  // A legal Linux file name made of characters with a meaning to a shell or to curl's form syntax,
  // such as the backquote, comma, semicolon and quote.
  const std::string path = directory_ / "a $(id)`id`,b;\"c\\.log";
  std::ofstream(path) << "the log";
  // Discards the earlier requests, so that the upload is the one request counted below.
  Requests();
  EXPECT_EQ(api.UploadLogFiles(session_code, url, path), 200);
  const auto requests = Requests();
  ASSERT_EQ(requests.size(), 1U);
  const std::string body = requests[0]["body"];
  EXPECT_THAT(body, testing::HasSubstr("\r\n\r\n@/etc/hostname\r\n"));
  EXPECT_THAT(body, testing::HasSubstr("\r\n\r\nthe log\r\n"));
  // Stops before the quote, whose escape in a file name differs between releases of curl.
  EXPECT_THAT(body, testing::HasSubstr("name=\"logfiles[]\"; filename=\"a $(id)`id`,b;"));
  EXPECT_EQ(api.UploadLogReportResult("d", session_code, 0), 0);
  EXPECT_EQ(api.UploadLogReportResult("d", "s", 1), 200);
  EXPECT_THAT(RequestLines(),
              ElementsAre("PUT /api/varnok/v3/upload_log?dev_uuid=d&session_code=s&result=1"));
}

TEST_F(BackendApiTest, CredentialsInTheFormsOfTheBackEnd) {
  // With the gateway selected, GetSessionKey reads enc2.bin. As long as that file is absent, an
  // account has to take the Basic form.
  const std::string keys = GetExeDir() + "/enc2.bin";
  std::filesystem::remove(keys);
  const std::string fallback = Base64Encode("fallback@quillmere.test:fallbackpassword");
  EXPECT_EQ(MakeAuthorizationHeader("", "", "T2:abc"), "Authorization: Bearer abc");
  EXPECT_EQ(MakeAuthorizationHeader("", "", "T1:abc"),
            "Authorization: T1 " + Base64Encode("fallback@quillmere.test:abc"));
  EXPECT_EQ(MakeAuthorizationHeader("u", "", ""), "Authorization: Basic " + fallback);
  EXPECT_EQ(MakeAuthorizationHeader("u", "p", "T2:abc"),
            "Authorization: Basic " + Base64Encode("u:p"));

  // 32 characters with a comma in eleventh place: splitting at commas would cut the key, taking it
  // by length does not.
  const std::string key = "0123456789,bcdef0123456789abcdef";
  // Both entries are alike because GetSessionKey picks one by the clock and either must give the
  // same header. The id 1f is hexadecimal, hence 31 below.
  std::ofstream(keys) << "1f," << key << ",1f," << key << "\n";
  const std::string header = MakeAuthorizationHeader("u", "p", "");
  ASSERT_THAT(header, testing::StartsWith("Authorization: E2:31 "));
  LIB_CRYPTO::Bytes plain;
  // "Authorization: E2:31 " is 21 characters long, so the cipher text begins at 21.
  LIB_CRYPTO::DecryptSymmetric("AES-256-ECB", Base64DecodeBytes(header.substr(21)), plain,
                               LIB_CRYPTO::Bytes(key.begin(), key.end()));
  EXPECT_EQ(std::string(plain.begin(), plain.end()), Base64Encode("u:p"));

  std::string cipher_text;
  // Five characters follow the comma where 32 are needed, so no key is found and the id is 0.
  std::ofstream(keys) << "1f,short";
  EXPECT_EQ(EncryptWithSessionKey("text", cipher_text), 0);
  EXPECT_EQ(cipher_text, "");
  // The file lies beside the test program and would otherwise change the Authorization header of
  // later tests.
  std::filesystem::remove(keys);
}

TEST_F(BackendApiTest, ReportsGoToTheStatisticsHost) {
  // Without hosts the report for 2 is not sent; it would otherwise be counted among the two
  // expected below.
  SetTrackingHosts("", "");
  timeval now;
  gettimeofday(&now, nullptr);
  ReportApiError(2, now.tv_sec, now.tv_usec, 200, 0);
  SetTrackingHosts("api.quillmere.test", "cas.quillmere.test");
  ReportApiError(65, now.tv_sec, now.tv_usec, 500, 7);
  ReportEvent(1, 2, 3);
  std::vector<Json> requests;
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  // Reports may arrive after the calls have returned, so this collects them over several reads,
  // for up to 30 seconds.
  while (requests.size() < 2 && std::chrono::steady_clock::now() < deadline) {
    for (Json& request : Requests()) requests.push_back(std::move(request));
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  ASSERT_EQ(requests.size(), 2U);
  const std::string api = requests[0]["headers"].dump(), event = requests[1]["headers"].dump();
  EXPECT_THAT(api, testing::ContainsRegex("ver=3,p=2,a=2,v=3.8.2.0,id=dev-1,os=6,osver=.*,d=3,"
                                          "api=65,r=0,t=[0-9]+,error=500,code=7"));
  EXPECT_THAT(event, testing::HasSubstr("d=3,at=1,tb=2,err=3"));
  EXPECT_EQ(requests[0]["path"], "/api/varnok");
}

TEST_F(BackendApiTest, EnrolmentStoresTheSettingsOfTheTeam) {
  // Left from an earlier team. Settings that the new answer does not name must end up empty, as
  // CloudTeamName and CloudTeamShare do.
  registry_.WriteString("CloudTeamName", "the team before");
  registry_.WriteString("CloudTeamShare", "1");
  registry_.WriteString("CloudComputerName", "pc");
  // Settings may be numbers or text, 12 or "90". A prefix of true stores the plain name "S"; the
  // later answer's number 1 is what puts the setting in front of the old name.
  Answer({{"*", {{"body", R"({"result":20200,"messages":["","Welcome"],"data":{"team_code":"TC",
    "deployment_settings":{
      "tag_id":{"setting":12},"team_member_id":{"email":"o@x","setting":"m"},
      "audio":{"setting":2},"conn_perm":{"setting":1,"option":2},
      "dev_name":{"setting":"S","prefix":true},"custom_http_header":{"A":"1"},
      "sw_gen_uuid":{"setting":"1"},"idle_session_timeout":{"setting":"90"}}}})"}}}});
  std::vector<std::string> messages;
  ASSERT_EQ(VerifyDeployCode("abc123", false, messages, true), 0);
  EXPECT_THAT(messages, ElementsAre("Welcome"));
  const std::pair<const char*, const char*> expected[] = {{"CloudTeamTag", "12"},
                                                          {"CloudTeamOwner", "o@x"},
                                                          {"CloudTeamMember", "m"},
                                                          {"CloudTeamShare", ""},
                                                          {"CloudTeamName", ""},
                                                          {"NoAudioToClient", "1"},
                                                          {"MuteServerAudio", "0"},
                                                          {"ReqPassword", "24"},
                                                          {"ReqPermission", "3"},
                                                          {"CloudComputerName", "S"},
                                                          {"CustomHttpHeader", R"({"A":"1"})"},
                                                          {"CloudTeamCode", "TC"},
                                                          {"CloudDCode", "ABC123"},
                                                          {"IdleSessionTimeout", "90"},
                                                          {"InfraGenStatus", ""},
                                                          {"EnableFips", "0"}};
  for (const auto& [key, value] : expected) EXPECT_EQ(registry_.ReadString(key), value) << key;
  EXPECT_NE(registry_.ReadString("ServerUUID"), "dev-1");

  Answer({{"*", {{"body", R"({"result":20200,"data":{"deployment_settings":{
    "dev_name":{"setting":"Team","prefix":1}}}})"}}}});
  // Enrolling again must not stack the prefix: the name stays "Team - S" and does not become "Team
  // - Team - S".
  for (const char* time : {"first", "second"}) {
    ASSERT_EQ(VerifyDeployCode("abc123", false, messages, true), 0);
    EXPECT_EQ(registry_.ReadString("CloudComputerName"), "Team - S") << time;
  }
}

TEST_F(BackendApiTest, EnrolmentThatFails) {
  registry_.WriteString("CloudTeamName", "team");
  std::vector<std::string> messages;
  // 3 means that the code was refused before a request was made, here for being empty or holding a
  // hyphen.
  EXPECT_EQ(VerifyDeployCode("", false, messages, true), 3);
  EXPECT_EQ(VerifyDeployCode("AB-C", false, messages, true), 3);
  EXPECT_THAT(RequestLines(), IsEmpty());
  Answer({{"*", {{"status", 500}}}});
  // HTTP 500 gives 1. An answer that arrives with another result than 20200, or without data,
  // gives 2.
  EXPECT_EQ(VerifyDeployCode("ABC", false, messages, true), 1);
  Answer({{"*", {{"body", R"({"result":1,"messages":["No"]})"}}}});
  EXPECT_EQ(VerifyDeployCode("ABC", false, messages, true), 2);
  EXPECT_THAT(messages, ElementsAre("No"));
  Answer({{"*", {{"body", R"({"result":20200})"}}}});
  EXPECT_EQ(VerifyDeployCode("ABC", false, messages, true), 2);
  Answer({{"*", {{"body", R"({"result":20200,"data":{"deployment_settings":{
    "infra_gen_status":67306240}}})"}}}});  // 4, 3, enforced 3, none in use: 0x04030300
  EXPECT_EQ(VerifyDeployCode("ABC", false, messages, true), 1);

  registry_.WriteString("CloudTeamCode", "T1");
  // A name of 1000 characters makes the registry file outgrow the 500 bytes of room left below.
  const Json settings = {{"dev_name", {{"setting", std::string(1000, 'x')}}}};
  const Json data = {{"team_code", "T2"}, {"deployment_settings", settings}};
  Answer({{"*", {{"body", Json{{"result", 20200}, {"data", data}}.dump()}}}});
  // Writing past RLIMIT_FSIZE raises SIGXFSZ, which ends the process by default. With the signal
  // ignored, the write fails with EFBIG instead.
  signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // The hard limit stays as it was, since an unprivileged process could not raise it again to
  // restore the old state.
  const rlimit full = {std::filesystem::file_size(registry_.Path()) + 500, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_EQ(VerifyDeployCode("ABC", false, messages, true), 1);
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_THAT(messages, ElementsAre("Failed to store the deployment settings"));
  // Storing is all or nothing: after the failure neither the new team code nor the clearing of the
  // old name is visible.
  EXPECT_EQ(registry_.ReadString("CloudTeamCode"), "T1");
  EXPECT_EQ(registry_.ReadString("CloudTeamName"), "team");
}

TEST(RelayInfoTest, TheViewerGetsItsShareOnly) {
  RelayInfo info("remote", 3);
  info.fqdn_ = "f";
  info.relay_key_qms_ = "HOST";
  info.relay_key_qmc_ = "k";
  info.quic_server_host_ = "q";
  info.quic_server_port_ = 5;
  // Comparing the whole text also fixes the order of the members and shows that the host's key is
  // absent. No port was set, so 443 is the default.
  EXPECT_EQ(BuildRelayInfoJson(info, true).dump(),
            R"({"relay_info":{"fqdn":"f","ip_addr":"","type":"remote","relay_key_qmc":"k",)"
            R"("port":443},"quic_info":{"version":3,"server_host":"q","server_port":5}})");
  info.enforce_qmc_relay_url_ = "wss://u";
  // With false there is no quic_info although its fields are still filled, and the enforced URL
  // appears now that it is set.
  EXPECT_EQ(BuildRelayInfoJson(info, false).dump(),
            R"({"relay_info":{"fqdn":"f","ip_addr":"","type":"remote","relay_key_qmc":"k",)"
            R"("port":443,"enforce_qmc_relay_url":"wss://u"}})");
}

}  // namespace
