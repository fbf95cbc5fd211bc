#include "p2p/quic_cmd.h"

#include <gtest/gtest.h>

namespace {

std::string Bind(const std::string& turn, const std::string& stun, const std::string& direct) {
  return R"({"cmd":3,"bind":{"peer_key":"p","turn":)" + turn + R"(,"stun":)" + stun +
         R"(,"direct":)" + direct + "}}";
}

const std::string kOff = R"({"enable":false})";
const std::string kStun = R"({"enable":true,"address":{"family":2,"ip":"192.0.2.7","port":4000}})";
const std::string kNoDirect = R"({"enable":false,"address":[]})";

TEST(QuicCmd, ReadsABind) {
  const auto message =
      QuicCmd::Parse("\xEF\xBB\xBF" +
                     Bind(R"({"enable":1})", kStun,
                          R"({"enable":"true","address":[{"family":2,"ip":"10.0.0.1","port":"5000"},
              {"family":10,"ip":"2001:db8::1","port":5001},{"family":2,"ip":"nowhere","port":1},
              {"family":2,"ip":"10.0.0.2","port":5002}]})") +
                     std::string("\0trailing", 9));
  ASSERT_TRUE(message);
  EXPECT_EQ(message->command, QuicCmd::BIND);
  EXPECT_EQ(message->peer_key, "p");
  EXPECT_TRUE(message->peer.turn && message->peer.stun && message->peer.direct);
  EXPECT_EQ(message->peer.stun_address.address().to_string(), "192.0.2.7");
  EXPECT_EQ(message->peer.stun_address.port(), 4000);
  // The list ends at its first bad entry.
  ASSERT_EQ(message->peer.direct_addresses.size(), 2u);
  EXPECT_EQ(message->peer.direct_addresses[0].port(), 5000);
  EXPECT_TRUE(message->peer.direct_addresses[1].address().is_v6());
}

TEST(QuicCmd, TakesNoMoreThan16Addresses) {
  std::string list = R"({"family":2,"ip":"10.0.0.1","port":5000})";
  for (int i = 0; i < 16; ++i) list += R"(,{"family":2,"ip":"10.0.0.2","port":5000})";
  const auto message =
      QuicCmd::Parse(Bind(kOff, kStun, R"({"enable":true,"address":[)" + list + "]}"));
  ASSERT_TRUE(message);
  EXPECT_EQ(message->peer.direct_addresses.size(), 16u);
}

TEST(QuicCmd, ReadsTheResultOfTheRegistration) {
  EXPECT_EQ(QuicCmd::Parse(R"({"cmd":2,"result":1})")->result, 1);
  EXPECT_EQ(QuicCmd::Parse(R"({"cmd":2,"result":7})")->result, 7);
  EXPECT_EQ(QuicCmd::Parse(R"({"cmd":2})")->result, 0);
}

TEST(QuicCmd, RefusesWhatIsNoCommand) {
  const std::string no_port = R"({"enable":false,"address":{"family":2,"ip":"192.0.2.7"}})";
  const std::string bad_ip = R"({"enable":true,"address":{"family":2,"ip":"::1","port":1}})";
  for (const std::string& text :
       {std::string(), std::string("["), std::string("[]"), std::string("{} {}"),
        std::string(R"({"cmd":5})"), std::string(R"({"result":1})"), std::string(R"({"cmd":3})"),
        std::string(R"({"cmd":3,"bind":{"turn":{}}})"), std::string(100000, '['),
        Bind("1", kStun, kNoDirect), Bind(kOff, kOff, kNoDirect), Bind(kOff, no_port, kNoDirect),
        Bind(kOff, bad_ip, kNoDirect), Bind(kOff, kStun, kOff),
        Bind(kOff, kStun, R"({"enable":true,"address":{}})"),
        Bind(kOff, kStun, R"({"enable":true,"address":[5]})")})
    EXPECT_FALSE(QuicCmd::Parse(text)) << text.substr(0, 200);
}

TEST(QuicCmd, WritesCompactTextInOrder) {
  EXPECT_EQ(QuicCmd::BuildReg("RH"), R"({"cmd":1,"reg":{"key":"RH"}})");
  EXPECT_EQ(QuicCmd::BuildUnbind(), R"({"cmd":5})");
  EXPECT_EQ(QuicCmd::BuildBindResult(nullptr), R"({"cmd":4,"result":-1})");

  PeerAddresses own;
  own.turn = true;
  EXPECT_EQ(QuicCmd::BuildBindResult(&own),
            R"({"cmd":4,"result":1,"bind":{"turn":{"enable":true},"stun":{"enable":false},)"
            R"("direct":{"enable":false}}})");
  own.direct = true;
  own.direct_addresses.emplace_back(boost::asio::ip::make_address("10.1.2.3"), 4000);
  EXPECT_EQ(QuicCmd::BuildBindResult(&own),
            R"({"cmd":4,"result":1,"bind":{"turn":{"enable":true},"stun":{"enable":false},)"
            R"("direct":{"enable":true,"address":[{"ip":"10.1.2.3","port":4000,"family":2}]}}})");
}

}  // namespace
