#include "base/text.h"
#include "crypto/lib_crypto.h"
#include "presence/testing/mach_fixture.h"

// What the device proves itself with, and what it learns by that.

namespace {

TEST_F(BackendMachTest, TokensAreRenewedBeforeTheyExpire) {
  Json tokens = {{"access_token", "B"},
                 {"access_token_ttl", 3600},
                 {"refresh_token", "R2"},
                 {"refresh_token_ttl", 5000}};
  backend_.Answer("POST /refresh_token", {{"result", 20200}, {"data", tokens}});
  tokens["access_token"] = "A";
  tokens["refresh_token"] = "R1";
  tokens["access_token_ttl"] = 1000;
  backend_.Answer("PUT /user",
                  {{"result", 20200}, {"data", {{"user", {{"auth_tokens", tokens}}}}}});
  Start();
  ASSERT_TRUE(backend_.WaitFor("POST /refresh_token", 2));
  auto refreshes = backend_.Requests("POST /refresh_token");
  EXPECT_EQ(refreshes[0].query["refresh_token"], "R1");
  EXPECT_EQ(refreshes[1].query["refresh_token"], "R2");
  EXPECT_EQ(mach_->env_.access_token_.Get(), "T2:B");
  backend_.Answer("POST /refresh_token", {{"result", 50000}});
  EXPECT_TRUE(backend_.WaitFor("POST /refresh_token", backend_.Count("POST /refresh_token") + 3))
      << "a failure is not the end";
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 2)) << "a whole new login is the last resort";
}

TEST_F(BackendMachTest, TagIsSentUntilItArrived) {
  Registry::Instance().WriteString("CloudTeamTag", "tag1");
  backend_.Answer("POST /servers", 500, "");
  Start();
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 2));
  backend_.AnswerAsUsual("POST /servers");
  ASSERT_TRUE(Present(1));
  for (const auto& request : backend_.Requests("POST /servers"))
    EXPECT_EQ(Json::parse(request.body)["server"]["business_team"]["deployed_tag_id"], "tag1");
  EXPECT_EQ(Setting("CloudTeamTag"), "");
}

TEST_F(BackendMachTest, RelayLookUp) {
  Start();
  ASSERT_TRUE(Present(1));
  RelayInfo info("remote", 3);
  Json relay = {{"category", "remote"},
                {"ip_addr", "192.0.2.1"},
                {"port", "9443"},
                {"relay_key_qms", "K"},
                {"zone_relay_mappings", {{"eu", "r1"}}}};
  backend_.Answer("POST /relay", {{"result", 20200}, {"data", {{"relay_info", relay}}}});
  ASSERT_EQ(mach_->GetRelayInfo(info, "v1"), 20200);
  EXPECT_EQ(info.fqdn_, "192.0.2.1");
  EXPECT_EQ(info.port_, 9443);
  EXPECT_EQ(info.quic_server_host_, "quic.example");
  EXPECT_TRUE(info.is_remote_);
  EXPECT_EQ(info.zone_relay_mappings_.at("eu"), "r1");
  ASSERT_TRUE(backend_.WaitFor("POST /relay"));  // the report of it may be the slower one
  EXPECT_EQ(backend_.Requests("POST /relay").back().query["qmc_dev_uuid"], "v1");

  RelayInfo chat("chat", 0);
  EXPECT_EQ(mach_->GetRelayInfo(chat, "v1"), 0) << "an answer for another category";
  EXPECT_EQ(chat.fqdn_, "");
  backend_.Answer("POST /relay", {{"result", 41406}});
  EXPECT_EQ(mach_->GetRelayInfo(info, "v1"), 0);
  EXPECT_TRUE(backend_.WaitFor("PUT /user", 2)) << "the login expired";
}

TEST_F(BackendMachTest, KeyForSecretsIsTheOneThatTheBackEndTook) {
  Keyring& keyring = Keyring::Instance();
  ASSERT_TRUE(keyring.GenerateKeyPair("be", "", nullptr, 2048));
  const KeyEntry back_end = keyring.GetKey("be");
  backend_.Answer("POST /servers", 500, "");
  Start();
  ASSERT_TRUE(backend_.WaitFor("POST /servers", 2));
  EXPECT_TRUE(keyring.ReadAesKey("sensitive_data").empty());
  backend_.AnswerAsUsual("POST /servers");
  ASSERT_TRUE(Present(1));
  const Json server = Json::parse(backend_.Requests("POST /servers").back().body)["server"];
  std::vector<uint8_t> key;
  LIB_CRYPTO::Decrypt(back_end.key.get(), Base64DecodeBytes(server["aes_key"]), key);
  EXPECT_EQ(key.size(), 32u);
  EXPECT_EQ(key, keyring.ReadAesKey("sensitive_data"));
}

}  // namespace
