#include "backend/proxy_tunnel.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include "backend/backend_api.h"
#include "backend/ntlm.h"
#include "backend/region_info.h"
#include "backend/testing/cloud_fixture.h"
#include "base/byte_reader.h"
#include "base/text.h"
#include "base/unique_fd.h"

namespace {

constexpr char kChallenge[] =
    "HTTP/1.1 407 Proxy Authentication Required\r\n"
    "Proxy-Authenticate: NTLM TlRMTVNTUAACAAAAAAAAAAAAAAABAgAAASNFZ4mrze8AAAAAAAAAAA==\r\n\r\n";

std::string Message(const char* value) {
  EXPECT_THAT(value, testing::StartsWith("NTLM "));
  return Base64Decode(value + 5);
}

class ProxyTest : public CloudTest {
 protected:
  UniqueFd Connect() {
    UniqueFd fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(proxy_port_));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(fd.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    return fd;
  }
  static std::string ReadAll(int fd) {
    std::string text(64, '\0');
    text.resize(std::max<ssize_t>(recv(fd, text.data(), text.size(), MSG_WAITALL), 0));
    return text;
  }
  ProxyInfo Account(const char* password) {
    return {"http", "127.0.0.1", static_cast<uint16_t>(proxy_port_), "", "User", password};
  }
};

// The example in the protocol's description, section "NTLM v1 Authentication".
TEST_F(ProxyTest, NtlmAnswersAsTheProtocolsExample) {
  NtlmContext context;
  context.user = "User";
  context.password = "Password";
  context.domain = "DOMAIN";
  context.workstation = "COMPUTER";
  uint8_t hash[21];
  ASSERT_TRUE(CalcNTLMHash(context, hash, sizeof hash));
  EXPECT_EQ(ToHex(hash, 16), "a4f49c406510bdcab6824ee7c30fd852");
  ASSERT_TRUE(NtlmFindChallenge(context, kChallenge, strlen(kChallenge)));

  char value[4096];
  ASSERT_TRUE(NtlmCreateAuthenticate(context, value, sizeof value));
  const std::string message = Message(value);
  ASSERT_EQ(message.size(), 64U + 12 + 8 + 16 + 48);
  EXPECT_EQ(ToHex(message.data() + 100, 24), "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");
  EXPECT_EQ(ToHex(message.data() + 124, 24), "67c43011f30298a2ad35ece64f16331c44bdbed927841f94");
  ByteReader reader(message.data(), message.size());
  reader.Skip(12);
  for (auto [length, offset] :
       {std::pair{24, 100}, {24, 124}, {12, 64}, {8, 76}, {16, 84}, {0, 148}}) {
    EXPECT_EQ(reader.U16Le(), length);
    EXPECT_EQ(reader.U16Le(), length);
    EXPECT_EQ(reader.U32Le(), static_cast<uint32_t>(offset));
  }
  EXPECT_EQ(reader.U32Le(), 0x00008201U | 0x3000U);
  EXPECT_FALSE(NtlmCreateAuthenticate(context, value, strlen(value)));

  ASSERT_TRUE(NtlmCreateNegotiate(context, value, sizeof value));
  EXPECT_EQ(ToHex(Message(value).data(), 46),
            "4e544c4d5353500001000000"
            "07b28002"
            "0600060020000000"
            "0800080026000000"
            "444f4d41494e"
            "434f4d505554"
            "4552");
}

TEST_F(ProxyTest, NtlmTakesNamesAndRefusesOtherAnswers) {
  NtlmContext context;
  EXPECT_FALSE(context.SetUser("alice", ""));
  EXPECT_TRUE(context.SetUser("corp\\al\\ice", "p"));
  EXPECT_EQ(context.domain, "CORP");
  EXPECT_EQ(context.user, "al\\ice");
  for (const char* answer : {"HTTP/1.1 200 OK\r\nProxy-Authenticate: NTLM TlRMTVNTUAACAAAA\r\n",
                             "HTTP/1.1 407 No\r\nProxy-Authenticate: ntlm TlRMTVNTUAACAAAA\r\n",
                             "HTTP/1.1 407 No\r\nProxy-Authenticate: NTLM TlRMTVNTUAACAAAA\r\n",
                             "HTTP/1.1 407 No\r\nProxy-Authenticate: NTLM \r\n"})
    EXPECT_FALSE(NtlmFindChallenge(context, answer, strlen(answer))) << answer;
}

TEST_F(ProxyTest, OpensATunnelAndLeavesItsBytes) {
  struct Case {
    const char* scheme;
    bool chunked;
  };
  for (const Case& c :
       {Case{"", false}, Case{"basic", false}, Case{"ntlm", false}, Case{"ntlm", true}}) {
    SCOPED_TRACE(c.scheme);
    Answer({{"proxy", c.scheme}, {"chunked", c.chunked}});
    UniqueFd fd = Connect();
    auto setup = std::string(c.scheme) == "ntlm" ? SetupProxyNTLM : SetupProxyBasic;
    EXPECT_EQ(setup(fd.get(), Account("Password"), "banner.test", 7), 200);
    EXPECT_EQ(ReadAll(fd.get()), "tunnel");
  }
  Answer({{"proxy", "basic"}});
  EXPECT_EQ(SetupProxyBasic(Connect().get(), Account("wrong"), "banner.test", 7), 407);
  EXPECT_EQ(SetupProxyNTLM(Connect().get(), Account("Password"), "banner.test", 7), 407);
  EXPECT_FALSE(registry_.HasKey("CloudProxyAuthScheme"));
  EXPECT_EQ(SetupProxyBasic(Connect().get(), Account("wrong"), "a\r\nX: y", 7), 0);
  EXPECT_EQ(SetupProxyBasic(-1, Account("wrong"), "a", 7), 0);
}

TEST_F(ProxyTest, RemembersThatTheProxyWantsNtlm) {
  Answer({{"proxy", "ntlm"}});
  EXPECT_EQ(SetupProxyBasic(Connect().get(), Account("Password"), "banner.test", 7), 407);
  EXPECT_EQ(registry_.ReadString("CloudProxyAuthScheme"), "ntlm");
}

TEST_F(ProxyTest, RequestsTurnToNtlmWhenNoSchemeIsConfigured) {
  const Json ok = {{"body", R"({"result":20200})"}};
  Answer({{"proxy", "ntlm"}, {"*", ok}});
  UseGateway();
  uint32_t http_status = 0;
  Json answer;

  UseProxy("basic");
  EXPECT_EQ(CBackendApi().GetTeam(http_status, answer, ""), 56);
  EXPECT_TRUE(answer.is_discarded());
  EXPECT_EQ(registry_.ReadString("CloudProxyAuthScheme"), "basic");

  UseProxy("");
  EXPECT_EQ(CBackendApi().GetTeam(http_status, answer, ""), 0);
  EXPECT_EQ(JsonMember(answer, "result"), 20200);
  EXPECT_EQ(registry_.ReadString("CloudProxyAuthScheme"), "ntlm");
}

TEST_F(ProxyTest, ANewDeviceFindsItsRegionThroughTheProxy) {
  const char* const table = R"({"result":20200,"data":{"region_code":"US",
    "fqdn":{"api":"us.quillmere.test"}}})";
  const char* const echo = R"({"result":20200,"data":{"token":"@last"}})";
  Answer({{"proxy", "ntlm"}, {"GET /api/v1/regions", {{"body", table}}}, {"*", {{"body", echo}}}});
  UseProxy("");
  std::string address;
  EXPECT_TRUE(CBackendApi().GetPublicIp(address, 10));
  EXPECT_EQ(registry_.ReadString("CloudProxyAuthScheme"), "ntlm");

  // The proxy under test counts, not the one in use, which is out of order.
  registry_.RemoveKey("InfraGenStatus");
  std::filesystem::remove(GetRegionTablePath());
  registry_.WriteInt("CloudProxyManualServerPort", 1);
  EXPECT_TRUE(CBackendApi().TestProxy("http", "127.0.0.1", static_cast<uint16_t>(proxy_port_),
                                      "User", "Password"));
}

TEST_F(ProxyTest, TheProxyTestStoresTheSchemeThatWorked) {
  UseGateway();
  const Json echo = {
      {"body", R"({"result":20200,"data":{"token":"@last","public_ip":"1.2.3.4"}})"}};
  auto test = [this](const char* password) {
    return CBackendApi().TestProxy("http", "127.0.0.1", static_cast<uint16_t>(proxy_port_), "User",
                                   password);
  };
  for (const char* scheme : {"ntlm", "basic"}) {
    Answer({{"proxy", scheme}, {"*", echo}});
    EXPECT_TRUE(test("Password"));
    EXPECT_EQ(registry_.ReadString("CloudProxyAuthScheme"), scheme);
  }
  EXPECT_FALSE(CBackendApi().TestProxy("https", "127.0.0.1", 1, "", ""));
  EXPECT_EQ(registry_.ReadString("CloudProxyAuthScheme"), "basic");
  EXPECT_FALSE(test("wrong"));
  EXPECT_FALSE(registry_.HasKey("CloudProxyAuthScheme"));
}

TEST_F(ProxyTest, AnAccountMayHaveNoPasswordOfItsOwn) {
  UseGateway();
  const Json echo = {{"body", R"({"result":20200,"data":{"token":"@last"}})"}};
  const std::pair<const char*, const char*> cases[] = {{"", "User"}, {"basic", "User:Password"}};
  for (const auto& [scheme, user] : cases) {
    Answer({{"proxy", scheme}, {"*", echo}});
    EXPECT_TRUE(
        CBackendApi().TestProxy("http", "127.0.0.1", static_cast<uint16_t>(proxy_port_), user, ""))
        << user;
  }
}

}  // namespace
