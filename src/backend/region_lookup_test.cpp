#include "backend/region_lookup.h"

#include "backend/backend_api.h"
#include "backend/backend_host.h"
#include "backend/enrolment.h"
#include "backend/reports.h"
#include "backend/testing/cloud_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr char kEcho[] = "GET /api/v1/echo/dev-1";
constexpr char kTable[] = "GET /api/v1/regions";
const Json kEchoAnswer = {{"body", R"({"result":20200,"data":{"token":"@last"}})"}};
const Json kTableAnswer = {{"body", R"({"result":20200,"data":{
  "region_code":"US","region_name":"States","api_premium":"p",
  "fqdn":{"api":"us.quillmere.test","api_relay":"usr.quillmere.test","web":"w",
          "tracking_api":"ta","tracking_cas":"tc"},
  "regions":[{"region_code":"JP"},{"region_code":"JP","api":"jp.quillmere.test"},
             {"region_code":"JP","api":"second"}]}})"}};

class RegionLookupTest : public CloudTest {};

TEST_F(RegionLookupTest, HostsOfEveryServerId) {
  registry_.WriteString("ApiHost240", "h240", "INSTALL");
  registry_.WriteString("LookupHost240", "l240", "INSTALL");
  registry_.WriteString("LookupHostTest", "lt", "INSTALL");
  registry_.WriteInt("CloudPort", 8443);
  registry_.WriteString("CloudUserServer", "gw");
  struct Case {
    int id, generation;
    const char* host;
    int port;
    const char* lookup;
  };
  for (const Case& c : {Case{0, 2, "qz-v3-univ-qms-linux-3820.quillmere.test", 8443,
                             "qz-lookup-v1-univ-qms-linux-3820.quillmere.test"},
                        Case{246, 12, "qz-v3-univ-qms-linux-3820.quillmere.test", 8443,
                             "qz-lookup-v1-univ-qms-linux-3820-g12.quillmere.test"},
                        Case{0, 1, "qz-v3-univ-qms-linux-3820.quillmere.test", 8443, ""},
                        Case{240, 3, "h240", 8443, "l240"}, Case{243, 9, "", 8443, "lt"},
                        Case{245, 3, "gw", 443, ""}}) {
    SCOPED_TRACE(c.id);
    registry_.WriteInt("CloudServerID", c.id);
    uint32_t id = 0;
    std::string host;
    uint16_t port = 0;
    GetBackendHost(id, host, port);
    EXPECT_EQ(id, static_cast<uint32_t>(c.id));
    EXPECT_EQ(host, c.host);
    EXPECT_EQ(port, c.port);
    EXPECT_EQ(GetLookupHost(id, static_cast<uint8_t>(c.generation)), c.lookup);
  }
}

TEST_F(RegionLookupTest, FirstRequestFindsGenerationAndRegion) {
  Answer({{kEcho, kEchoAnswer}, {kTable, kTableAnswer}, {"*", {{"body", R"({"result":20200})"}}}});
  uint32_t http_status = 0;
  Json answer;
  CBackendApi api("T2:t");
  EXPECT_EQ(api.GetTeam(http_status, answer, ""), 0);
  auto requests = Requests();
  ASSERT_EQ(requests.size(), 3U);
  EXPECT_THAT(
      requests[0]["headers"],
      testing::Contains(Json{"Host", "qz-lookup-v1-univ-qms-linux-3820-g3.quillmere.test"}));
  EXPECT_EQ(requests[1]["body"],
            "dev_uuid=dev-1&version=QMS%2F3.8.2.0%20quillmere2%20linux&build_mode=official");
  EXPECT_THAT(requests[2]["headers"], testing::Contains(Json{"Host", "us.quillmere.test:443"}));
  EXPECT_EQ(registry_.ReadInt("InfraGenStatus"), 0x03020003);
  EXPECT_EQ(registry_.ReadString("CloudRegion"), "US");
  EXPECT_EQ(GetTrackingCasHost(), "tc");

  EXPECT_EQ(api.GetRelayInfo(http_status, answer, "d", "", "command", "", ""), 0);
  requests = Requests();
  ASSERT_EQ(requests.size(), 1U);  // the table is kept
  EXPECT_THAT(requests[0]["headers"], testing::Contains(Json{"Host", "usr.quillmere.test:443"}));
  registry_.WriteString("CloudRegion", "JP");  // has no such host of its own
  EXPECT_EQ(api.GetRelayInfo(http_status, answer, "d", "", "command", "", ""), 0);
  EXPECT_THAT(Requests().at(0)["headers"],
              testing::Contains(Json{"Host", "jp.quillmere.test:443"}));
}

TEST_F(RegionLookupTest, GenerationsInUse) {
  struct Case {
    const char* name;
    int server_id;
    uint32_t before;  // 0: none stored
    bool echo;
    uint32_t after;
    const char* api;
    size_t requests;
  };
  for (const Case& c :
       {Case{"none answers", 0, 0, false, 0x03020000, "infra.gen.probe.failed", 2},
        Case{"enforced above", 0, 0x03020302, true, 0x03020302, "lower.than.infra.gen.enforced3",
             0},
        Case{"quality assurance", 241, 0x03020002, true, 0x03020003, "us.quillmere.test", 1},
        Case{"table known", 0, 0x03020003, true, 0x03020003, "us.quillmere.test", 0}}) {
    SCOPED_TRACE(c.name);
    registry_.WriteString("LookupHostTest", "lt.quillmere.test", "INSTALL");
    Json answers = {{kTable, kTableAnswer}};
    if (c.echo) answers[kEcho] = kEchoAnswer;
    Answer(answers);
    registry_.RemoveKey("InfraGenStatus");
    if (c.before) registry_.WriteInt("InfraGenStatus", static_cast<int>(c.before));
    RegionFqdn record;
    EXPECT_TRUE(LookupRegion(static_cast<uint32_t>(c.server_id), record));
    EXPECT_EQ(record.api, c.api);
    EXPECT_EQ(static_cast<uint32_t>(registry_.ReadInt("InfraGenStatus")), c.after);
    EXPECT_EQ(RequestLines().size(), c.requests);
  }
}

TEST_F(RegionLookupTest, OnlyAnAcceptedDeploymentCodeMovesTheDevice) {
  struct Case {
    const char* code;
    int result;
    const char* host;  // that gets the code
    const char* region;
  };
  for (const Case& c :
       {Case{"ABCDEFGHIJKLJP", 1, "jp.quillmere.test:443", "EU"},
        Case{"abcdefghijkljp", 20200, "jp.quillmere.test:443", "JP"},
        Case{"ABCDEFGHIJKL", 20200, "us.quillmere.test:443", "US"},
        Case{"ABCDEFGHIJKLXX", 20200, "qz-v3-univ-qms-linux-3820.quillmere.test:443", "US"}}) {
    SCOPED_TRACE(c.code);
    const Json answer = {{"result", c.result}, {"data", {{"deployment_settings", {{"a", 1}}}}}};
    Answer({{kEcho, kEchoAnswer}, {kTable, kTableAnswer}, {"*", {{"body", answer.dump()}}}});
    registry_.WriteString("CloudRegion", "EU");
    registry_.WriteInt("InfraGenStatus", 0x03020002);
    std::ofstream(GetRegionTablePath()) << "{}";
    std::vector<std::string> messages;
    const bool accepted = VerifyDeployCode(c.code, false, messages, true) == 0;
    EXPECT_EQ(accepted, c.result == 20200);
    EXPECT_THAT(Requests().back()["headers"], testing::Contains(Json{"Host", c.host}));
    EXPECT_EQ(registry_.ReadString("CloudRegion"), c.region);
    EXPECT_EQ(registry_.ReadInt("InfraGenStatus"), accepted ? 0 : 0x03020002);
    EXPECT_EQ(std::filesystem::exists(GetRegionTablePath()), !accepted);
  }
}

TEST_F(RegionLookupTest, AnswersOfTheLookupServiceThatAreNoTable) {
  registry_.WriteInt("InfraGenStatus", 0x03020003);
  for (const char* body :
       {"", "no JSON", "[]", "3", R"({"result":1,"messages":["m"]})", R"({"result":20200})",
        R"({"result":20200,"data":[1]})", R"({"result":20200,"data":{}})"}) {
    SCOPED_TRACE(body);
    Answer({{"*", {{"body", body}}}});
    RegionFqdn record;
    EXPECT_FALSE(LookupRegion(0, record));
    EXPECT_FALSE(InfraGenEcho("a.quillmere.test", 443));
  }
}

TEST(RegionInfoTest, ReadsEveryFormOfTheTable) {
  const std::string head = R"({"app_version":"3.8.2.0","region_code":"EU","region_name":"E",)"
                           R"("fqdn":{"api":"eu","web":"w"},)";
  RegionFqdn record;
  EXPECT_TRUE(ParseRegionTable(head + R"("regions":[]})", record, "EU"));
  EXPECT_EQ(record.api, "eu");
  EXPECT_FALSE(
      ParseRegionTable(head + R"("regions":[{"region_code":"jp","api":"x"}]})", record, "JP"));
  EXPECT_TRUE(ParseRegionTable(
      head + R"("regions":[],"fqdns":[{"region_code":"JP","fqdn":{"api":"jp","web":"x"}}]})",
      record, "JP"));
  EXPECT_EQ(record.region_code + record.region_name + record.api + record.web, "JPEjpw");
  EXPECT_FALSE(ParseRegionTable(R"({"region_code":"EU","api":"eu"})", record, "EU"));

  const CRegionInfo info(
      std::string(R"({"region_code":"US","recommended_region":"","port":5,"public_ip":"i",
    "capability":{"kiv_freemium":true},"associated_regions":["A",1,"B"]})"));
  std::vector<std::string> regions;
  int port = 0;
  EXPECT_EQ(info.GetRecommendedRegion(), "US");
  EXPECT_EQ(info.GetPublicIp(port), "i");
  EXPECT_EQ(port, 5);
  EXPECT_TRUE(info.HasCapability(2));
  EXPECT_FALSE(info.HasCapability(1));
  EXPECT_EQ(info.GetAssociatedRegions(regions), 2);
}

TEST(InfraGenTest, StatusNumbers) {
  for (uint32_t valid : {0x03020000U, 0x03020003U, 0x03020302U})
    EXPECT_TRUE(IsValidInfraGenStatus(valid));
  for (uint32_t invalid : {0U, 0x03020001U, 0x03020400U})
    EXPECT_FALSE(IsValidInfraGenStatus(invalid));
  EXPECT_FALSE(InfraGenStatusChanged(0x03020000, 0x03020003));
  EXPECT_TRUE(InfraGenStatusChanged(0x03020000, 0x03020300));
}

}  // namespace
