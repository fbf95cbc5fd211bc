#include "session/channel_requests.h"

#include <gtest/gtest.h>

#include "base/registry.h"
#include "base/test_dir.h"
#include "base/text.h"
#include "session/auth_checksum.h"
#include "session/testing/links.h"
#include "session/testing/viewer.h"

namespace {

class ChannelRequestsTest : public testing::Test {
 protected:
  ChannelRequestsTest() { Registry::Instance().SetPath(directory_.path() + "/global.conf"); }

  /// What the viewer receives, or "" when there is no answer.
  std::string Ask(const std::string& json, std::string proof = {TestViewer::kProof, 20}) {
    const auto start_component = [this](const std::string& request) {
      component_ = request;
      return 0;
    };
    ServeChannelRequest(links_, start_component, viewer_.stream,
                        TestViewer::Record(25, proof + json + '\0'));
    return viewer_.Receive(TLV_ZEPAMSG, 0);
  }
  static std::string Answer(int result, const std::string& text) {
    std::string record;
    PutBe(record, 26, 2);
    PutBe(record, text.size() + 1, 2);
    PutBe(record, result, 1);
    return record + text;
  }

  TestDir directory_;
  TestLinks links_;
  std::string component_;
  TestViewer viewer_;
};

TEST_F(ChannelRequestsTest, TellsTheViewerWhereItsChannelIs) {
  EXPECT_EQ(Ask(R"({"type":"REMOTE","uuid":"v1&a=b","quicVersion":2})"),
            Answer(0, R"({"relay_info":{"fqdn":"localhost","ip_addr":"","type":"remote",)"
                      R"("relay_key_qmc":"RV","port":443}})"));
  EXPECT_EQ(links_.backend.viewer_uuid, "v1%26a%3Db");
  EXPECT_NE(Ask(R"({"type":"chat","quicVersion":3})").find("quic_info"), std::string::npos);
}

TEST_F(ChannelRequestsTest, AnswersWhatItCannotServe) {
  const struct {
    const char* json;
    int relay_result;
    int result;
  } cases[] = {{"", 20200, 1},
               {"[1]", 20200, 1},
               {"{}", 20200, 1},
               {R"({"type":"shell"})", 20200, 1},
               {R"({"type":7})", 20200, 1},
               {R"({"type":"remote"})", 0, 1},
               {R"({"type":"fileop"})", 20200, 14},
               {R"({"type":"diagop"})", 20200, 14}};
  for (const auto& c : cases) {
    links_.backend.relay_result = c.relay_result;
    EXPECT_EQ(Ask(c.json), Answer(c.result, "{}")) << c.json;
    EXPECT_FALSE(links_.setup);
  }
}

TEST_F(ChannelRequestsTest, AnswersOnceWhenTheChannelIsLate) {
  links_.channel_starts = false;
  EXPECT_EQ(Ask(R"({"type":"file"})"), Answer(14, "{}"));
  EXPECT_FALSE(links_.setup());
  EXPECT_EQ(viewer_.Receive(TLV_ZEPAMSG, 0), "");
}

TEST_F(ChannelRequestsTest, IgnoresTheUnproven) {
  const std::string right(TestViewer::kProof, 20);
  std::string wrong = right;
  wrong.back() ^= 1;
  const std::string request = R"({"type":"remote"})";
  EXPECT_EQ(Ask(request, wrong), "");
  EXPECT_EQ(Ask(request, std::string(20, '\0')), "");
  EXPECT_EQ(Ask(request, {TestViewer::kCodeProof, 20}), "");
  links_.backend.env_.share_code_ = "";
  EXPECT_EQ(Ask(request, right), "");
  EXPECT_EQ(Ask(request, std::string(20, '\0')), "");
  EXPECT_EQ(links_.backend.viewer_uuid, "");

  Registry::Instance().WriteString("rmm_session_pwd", EncodePassword("SECRET1"), "RMM");
  EXPECT_EQ(Ask(request, right), "");  // no code
  Registry::Instance().WriteString("rmm_code", "C", "RMM");
  EXPECT_NE(Ask(request, right), "");
}

TEST_F(ChannelRequestsTest, LetsTheAgentStartAComponent) {
  const std::string proof = Base64Encode({TestViewer::kProof, 20});
  links_.relay.keys = {"KEY2", "KEY1"};  // the key has just changed, and the viewer has the old one
  EXPECT_NE(Ask(R"({"type":"cmpt","quicVersion":3})").find("relay_info"), std::string::npos);
  EXPECT_EQ(component_,
            R"({"relay_addr":"localhost","relay_port":443,"ssl":true,"relay_key_qms":"RH",)"
            R"("sharing_auth_hash":")" +
                proof + "\"}");
}

TEST(AuthChecksum, DependsOnEverySecret) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(TestViewer::kCodeProof);
  EXPECT_TRUE(VerifyAuthChecksum({bytes, 20}, "KEY1", "SECRET1", "1234"));
  EXPECT_FALSE(VerifyAuthChecksum({bytes, 20}, "KEY1", "SECRET1"));
  EXPECT_FALSE(VerifyAuthChecksum({bytes, 19}, "KEY1", "SECRET1", "1234"));
  EXPECT_FALSE(VerifyAuthChecksum({}, "", ""));
}

TEST(ZepaMsg, ArrivesWholeOrNotAtAll) {
  TestViewer viewer;
  ZEPA_MSG message;
  viewer.Send(std::string("\0\x07\0", 3));
  viewer.Send(std::string("\x03zy", 3));
  viewer.Send("xw");
  EXPECT_EQ(RecvZepaMsg(viewer.stream, &message), 3);
  EXPECT_EQ(message.type(), 7u);
  EXPECT_EQ(std::string(message.data.begin(), message.data.begin() + 4), std::string("zyx\0", 4));

  const auto record = [](size_t size) {
    std::string bytes;
    PutBe(bytes, 7, 2);
    PutBe(bytes, size, 2);
    return bytes + std::string(size, 'x');
  };
  viewer = TestViewer();
  viewer.Send(record(1616));
  EXPECT_EQ(RecvZepaMsg(viewer.stream, &message), 1616);
  viewer.Send(record(1617));
  EXPECT_EQ(RecvZepaMsg(viewer.stream, &message), -1);
  viewer = TestViewer();
  EXPECT_EQ(RecvZepaMsg(viewer.stream, &message, 0), 0);
  viewer.link->Close();
  EXPECT_EQ(RecvZepaMsg(viewer.stream, &message), -1);
}

}  // namespace
