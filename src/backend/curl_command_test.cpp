#include "backend/curl_command.h"

#include <future>

#include "backend/mask_secrets.h"
#include "backend/testing/cloud_fixture.h"
#include "base/text.h"

namespace {

using testing::HasSubstr;
using testing::Not;

struct Outcome {
  int result = 0;
  std::string error;
  uint32_t http_status = 0;
  std::string response;
};

Outcome Perform(CurlCommand& curl) {
  Outcome outcome;
  outcome.result = curl.Run(outcome.error, outcome.http_status, outcome.response);
  return outcome;
}

class CurlCommandTest : public CloudTest {};

TEST_F(CurlCommandTest, CommandLineTellsTheRequest) {
  CurlCommand curl;
  curl.SetUrl("https://a/");
  EXPECT_EQ(curl.GetCommand(),
            "curl -w ' http_code:%{http_code}' -sS --connect-timeout 15 --request GET -1 "
            "\"https://a/\" 2>&1");

  curl.SetMethod(CurlCommand::POST);
  curl.SetMethod(7);
  curl.SetContentType(CurlCommand::JSON);
  curl.SetContentType(3);
  curl.SetData("$`\\\"");
  curl.SetHeaders({"Authorization: Bearer SECRET", "X: 1"});
  curl.SetOptions({"--max-time 3"});
  curl.SetVerify(false);
  curl.proxy = {"http", "proxy", 3128, "ntlm", "me", "SECRET"};
  const std::string command = curl.GetCommand();
  EXPECT_EQ(command,
            "curl --proxy \"http://proxy:3128\" --proxy-ntlm "
            "--proxy-user \"me:SECRET\" -w ' http_code:%{http_code}' -sS --connect-timeout 15 "
            "--request POST -1 -H \"Content-Type: application/json\" --data \"\\$\\`\\\\\\\"\" "
            "-H \"Authorization: Bearer SECRET\" -H \"X: 1\" --max-time 3 \"https://a/\" 2>&1");
  EXPECT_EQ(curl.GetCommand(), command);
  const std::string masked = curl.GetMaskedCommand();
  EXPECT_THAT(masked, Not(HasSubstr("SECRET")));
  EXPECT_THAT(masked, HasSubstr("--proxy-user ****** "));
  EXPECT_THAT(masked, HasSubstr("\"Authorization: ******\""));
}

TEST_F(CurlCommandTest, AnyTextArrivesUnchanged) {
  Answer({{"*", {{"status", 201}, {"body", "thanks"}}}});
  const std::string body = "@/etc/hostname \"$(id)\" `id` \\ \r\n\t%" + std::string(300'000, 'x');
  CurlCommand curl;
  curl.SetUrl("https://a.quillmere.test/x?a=[1-2]{b,c}\"$(id)\"`id`\\");
  curl.SetMethod(CurlCommand::PUT);
  curl.SetData(body);
  curl.SetHeaders({"X-Odd: \"$(id)\" `id` \\", "@/etc/hostname"});
  curl.SetOptions({"--user-agent 'it'\\''s me' --max-time 20"});
  const Outcome outcome = Perform(curl);
  EXPECT_EQ(outcome.result, 0) << outcome.error;
  EXPECT_EQ(outcome.http_status, 201U);
  EXPECT_EQ(outcome.response, "thanks ");
  const auto requests = Requests();
  ASSERT_EQ(requests.size(), 1U);
  EXPECT_EQ(requests[0]["method"], "PUT");
  EXPECT_EQ(requests[0]["query"], "a=[1-2]{b,c}\"$(id)\"`id`\\");
  EXPECT_TRUE(requests[0]["body"] == body);
  EXPECT_THAT(requests[0]["headers"], testing::Contains(Json{"X-Odd", "\"$(id)\" `id` \\"}));
  EXPECT_THAT(requests[0]["headers"], testing::Contains(Json{"User-Agent", "it's me"}));
}

TEST_F(CurlCommandTest, ResultsOfFailures) {
  Answer({{"GET /silent", {{"silent", true}}},
          {"GET /error", {{"status", 500}, {"body", "oops"}}},
          {"GET /word", {{"body", "curl: (7) is the error of curl"}}},
          {"GET /endless", {{"endless", true}}}});
  struct Case {
    const char* url;
    int result;
    uint32_t http_status;
    const char* limit = "1";
  };
  for (const Case& c :
       {Case{"https://a.quillmere.test/silent", 28, 0},
        Case{"https://a.quillmere.test/error", 0, 500},
        Case{"https://a.quillmere.test/word", 0, 200},
        Case{"https://a.quillmere.test/endless", -1, 0, "20"}, Case{"https://wrong.name/", 60, 0},
        Case{"http://", 3, 0}, Case{"file:///etc/hostname", 1, 0}}) {
    SCOPED_TRACE(c.url);
    CurlCommand curl;
    curl.SetUrl(c.url);
    curl.SetVerify(false);  // changes nothing
    curl.SetOptions({std::string("--max-time ") + c.limit});
    const Outcome outcome = Perform(curl);
    EXPECT_EQ(outcome.result, c.result) << outcome.error;
    EXPECT_EQ(outcome.http_status, c.http_status);
    EXPECT_EQ(outcome.error.empty(), c.result == 0);
  }
  SetProcessEnv("CURL_CA_BUNDLE", "/etc/ssl/certs/ca-certificates.crt");
  CurlCommand curl;
  curl.SetUrl("https://a.quillmere.test/");
  EXPECT_EQ(Perform(curl).result, 60);
  const std::string path = GetProcessEnv("PATH").value_or("");
  SetProcessEnv("PATH", "/nowhere");
  EXPECT_EQ(Perform(curl).result, -1);
  SetProcessEnv("PATH", path);
}

std::string ProcessList() {
  std::string list;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    std::ifstream file(entry.path() / "cmdline");
    std::ostringstream text;
    text << file.rdbuf();  // a process may end meanwhile: an iterator would throw
    list += text.str() + "\n";
  }
  return list;
}

TEST_F(CurlCommandTest, NoSecretIsInTheProcessList) {
  Answer({{"*", {{"silent", true}}}});
  CurlCommand curl;
  curl.SetUrl("https://a.quillmere.test/?token=top-secret");
  curl.SetMethod(CurlCommand::POST);
  curl.SetData("top-secret");
  curl.SetHeaders({"Authorization: Bearer top-secret"});
  curl.SetOptions({"--max-time 3 --cookie top-secret=1"});
  auto running = std::async(std::launch::async, [&curl] { return Perform(curl); });
  while (Requests().empty() &&
         running.wait_for(std::chrono::milliseconds(20)) == std::future_status::timeout) {
  }
  const std::string list = ProcessList();
  EXPECT_THAT(list, HasSubstr(std::string("curl\0--config\0-\0", 16)));
  EXPECT_THAT(list, Not(HasSubstr("top-secret")));
  EXPECT_EQ(running.get().result, 28);
}

TEST_F(CurlCommandTest, ABodyGoesIntoAnOpenFile) {
  Answer({{"GET /f", {{"body", "curl: (7) no error"}}}});
  const UniqueFd file = MemoryFile("");
  CurlCommand curl;
  curl.SetUrl("https://a.quillmere.test/f");
  curl.SetOutput(file.get());
  const Outcome outcome = Perform(curl);
  EXPECT_EQ(outcome.result, 0) << outcome.error;
  EXPECT_EQ(outcome.http_status, 200U);
  char body[64] = {};
  EXPECT_EQ(pread(file.get(), body, sizeof body, 0), 18);
  EXPECT_STREQ(body, "curl: (7) no error");
}

TEST_F(CurlCommandTest, OnlyAUsableProxyIsUsed) {
  struct Case {
    int mode;
    const char* scheme;
    int port;
    const char* option;
  };
  for (const Case& c :
       {Case{1, "http", 70000, "--proxy \"http://p:4464\""}, Case{1, "http", -5, ""},
        Case{1, "HTTP", 80, ""}, Case{3, "http", 80, ""}, Case{2, "http", 80, ""}}) {
    registry_.WriteInt("CloudProxyEnable", c.mode);
    registry_.WriteString("CloudProxyAutoServerScheme", c.scheme);
    registry_.WriteString("CloudProxyAutoServerHost", "p");
    registry_.WriteInt("CloudProxyAutoServerPort", c.port);
    const std::string command = CurlCommand().GetCommand();
    if (*c.option)
      EXPECT_THAT(command, HasSubstr(c.option));
    else
      EXPECT_THAT(command, Not(HasSubstr("--proxy")));
  }
}

TEST_F(CurlCommandTest, TheInternetIsThereWhenThePageAnswers200) {
  registry_.WriteString("ConnectivityCheckUrl", "https://page.quillmere.test/", "INSTALL");
  Answer({{"GET /", {{"status", 301}}}});
  EXPECT_FALSE(CheckInternetConnectivity());
  Answer({{"GET /", {{"status", 200}}}});
  EXPECT_TRUE(CheckInternetConnectivity());
}

TEST(MaskSecretsTest, HidesTheValuesOfSecretFields) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"data":{"auth_tokens":{"access_token":"S"},"name":"n"}})",
       R"({"data":{"auth_tokens":"******","name":"n"}})"},
      {R"([{"relay_key_qms":"S","url":"wss://r/?qms_key=S&a=1"}])",
       R"([{"relay_key_qms":"******","url":"wss://r/?qms_key=******&a=1"}])"},
      {R"({"command_url":"https://me:S@h/f?sig=S","parameters":"-p S","a":"http://h/?#S"})",
       R"({"a":"http://h/?******","command_url":"https://h/f?******","parameters":"******"})"},
      {R"({"commands":{"redeploy":{"code":"S"}}})", R"({"commands":{"redeploy":"******"}})"},
      {"email=e&Password=S&os=6", "email=e&Password=******&os=6"},
      {"reason=1&comment=session%20code%3A%20S", "reason=1&comment=******"},
      {"https://h/deploy/S?reset=0", "https://h/deploy/******?reset=0"},
      {"progress=1&session_id=0&option=6&item=S&uptime=1",
       "progress=1&session_id=0&option=6&item=******&uptime=1"},
      {"https://h/team/S", "https://h/team/******"},
      {R"(cut off: {"rmm_code": "S\"S", "a": 1)", R"(cut off: {"rmm_code": ******, "a": 1)"},
      {"nothing to hide", "nothing to hide"}};
  for (const auto& [text, masked] : cases) EXPECT_EQ(MaskSecrets(text), masked);
  // JSON inside a text.
  EXPECT_THAT(MaskSecrets(R"(body "{\"team_code\":\"SECRET\"}")"), Not(HasSubstr("SECRET")));
  // A long answer must neither take long nor overflow the stack.
  EXPECT_THAT(MaskSecrets("token=" + std::string(5'000'000, 's')), Not(HasSubstr("sss")));
  MaskSecrets("\"password\":\"" + std::string(5'000'000, '\\'));
}

}  // namespace
