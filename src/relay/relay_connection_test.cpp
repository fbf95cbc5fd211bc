#include "relay/relay_connection.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "base/registry.h"
#include "relay/relay_tls.h"
#include "relay/testing/test_relay.h"
#include "relay/testing/web_socket_peer.h"

namespace {

using namespace std::chrono_literals;

constexpr char kRequest[] =
    "GET /api/qms_connect.json?qms_key=KEY HTTP/1.1\r\nRCT: remote\r\nSST: Ready\r\n\r\n";

class RelayConnectionTest : public testing::Test {
 protected:
  std::shared_ptr<RelayConnection> Make(const RelayLimits& limits = {}) {
    RelayInfo info("remote", 0);
    info.fqdn_ = "localhost";
    info.port_ = relay.port();
    info.relay_key_qms_ = "KEY";
    return std::make_shared<RelayConnection>(info, limits);
  }

  /// Both ends of a link that is set up for frames.
  std::pair<std::shared_ptr<RelayConnection>, RelayPeer> MakeLink() {
    auto connection = Make();
    auto ready = std::async(std::launch::async,
                            [&] { return connection->Connect() && connection->Setup(); });
    RelayPeer peer = relay.Accept();
    peer.ReceiveHeader();
    peer.Send(HttpAnswer());
    peer.Send(Token("QMC:Ready"));
    peer.Receive(10);
    peer.Send(Token("QMC:Ackdy"));
    EXPECT_TRUE(ready.get());
    return {connection, std::move(peer)};
  }

  static std::string Read(RelayConnection& connection, TLV_TAG tag, size_t size) {
    std::string all;
    while (all.size() < size) {
      char buffer[4096];
      const ssize_t count = connection.recv_tlv(tag, buffer, std::min(size, sizeof buffer), 10);
      if (count <= 0) break;
      all.append(buffer, count);
    }
    return all;
  }

  TestConfiguration configuration;
  TestRelay relay;
};

TEST_F(RelayConnectionTest, SetsUpAndCarriesFrames) {
  auto connection = Make();
  std::string quic;
  connection->SignalQuicServer.connect(
      [&](const std::string& host, uint16_t port) { quic = host + ":" + std::to_string(port); });
  std::atomic<bool> told = false;
  connection->SignalSetupDone.connect([&] { return told = true; });
  auto ready =
      std::async(std::launch::async, [&] { return connection->Connect() && connection->Setup(); });

  RelayPeer peer = relay.Accept();
  EXPECT_EQ(peer.ReceiveHeader(), kRequest);
  const std::string answer = HttpAnswer(R"({"quic":{"ip":"10.1.2.3","port":"4433"}})");
  peer.Send(answer.substr(0, 20));
  peer.Send(answer.substr(20));
  for (const char* token : {"CST:Ready", "QMC:Ready"}) {
    peer.Send(Token(token));
    EXPECT_EQ(peer.Receive(10), Token("QMS:Ready"));
  }
  peer.Send(Token("HeartBeat"));
  peer.Send(Token("QMC:Ackdy"));
  ASSERT_TRUE(ready.get());
  EXPECT_TRUE(told);
  EXPECT_EQ(quic, "10.1.2.3:4433");

  const std::string picture(65535, 'p');
  EXPECT_EQ(connection->SendTlvData(TLV_VIDEO1, picture.data(), picture.size()), 65535);
  EXPECT_TRUE(peer.Receive(65539) == Frame(0x22, picture));
  EXPECT_EQ(connection->SendTlvData(TLV_VIDEO1, picture.data(), 65536), -1);

  const std::string file(70000, 'f');
  EXPECT_EQ(connection->SendInFrames(TLV_FILE, file.data(), file.size(), 30000), 70000);
  EXPECT_TRUE(peer.Receive(70012) == Frame(0x31, file.substr(0, 30000)) +
                                         Frame(0x31, file.substr(0, 30000)) +
                                         Frame(0x31, file.substr(0, 10000)));

  const std::string frames = Frame(0x20, "request") + Frame(0x21, "input");
  peer.Send(frames.substr(0, 2));
  peer.Send(frames.substr(2, 11));
  peer.Send(frames.substr(13));
  EXPECT_EQ(Read(*connection, TLV_ZEPAMSG, 7), "request");
  EXPECT_EQ(Read(*connection, TLV_CONTROL, 5), "input");
}

TEST_F(RelayConnectionTest, AcceptsOnlyATrustedCertificateForItsHost) {
  struct {
    const char* name;
    bool trusted;
  } const cases[] = {{"other.example", true}, {"localhost", false}};
  for (const auto& [name, trusted] : cases) {
    TestRelay impostor(name, trusted);
    RelayInfo info("remote", 0);
    info.fqdn_ = "localhost";
    info.port_ = impostor.port();
    auto accepted = std::async(std::launch::async, [&] { return bool(impostor.Accept()); });
    auto connection = std::make_shared<RelayConnection>(info);
    EXPECT_FALSE(connection->Connect()) << name;
    EXPECT_FALSE(accepted.get());
  }
}

TEST_F(RelayConnectionTest, SetupFailsWhenTheRelayFailsAtAnyStep) {
  using Steps = std::vector<std::string>;
  const struct {
    const char* name;
    Steps steps;
  } cases[] = {
      {"no answer", {}},
      {"half an answer", {"HTTP/1.1 200 OK\r\nCont"}},
      {"refused", {"HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n"}},
      {"not HTTP", {"garbage\r\n\r\n"}},
      {"no token", {HttpAnswer("not JSON")}},
      {"short token", {HttpAnswer(), "QMC:Ready"}},
      {"no acknowledgement", {HttpAnswer(), Token("QMC:Ready")}},
      {"no inner tunnel", {HttpAnswer(), Token("CST:Ready"), Token("QMC:Ackdy")}},
  };
  const RelayLimits limits = {.exchange = 300ms, .tunnel = 300ms};
  for (bool cut : {true, false}) {
    for (const auto& [name, steps] : cases) {
      auto connection = Make(limits);
      auto ready = std::async(std::launch::async,
                              [&] { return connection->Connect() && connection->Setup(); });
      RelayPeer peer = relay.Accept();
      peer.ReceiveHeader();
      for (const std::string& step : steps) peer.Send(step);
      if (cut) peer.Close();
      EXPECT_FALSE(ready.get()) << name << (cut ? ", cut" : ", silent");
      connection->Close();
      EXPECT_FALSE(connection->IsConnected());
    }
  }
}

TEST_F(RelayConnectionTest, SilentServerEndsTheHandshake) {
  auto connection = Make({.exchange = 200ms});
  EXPECT_FALSE(connection->Connect());
}

TEST_F(RelayConnectionTest, CloseEndsAConnectUnderWay) {
  auto connection = Make();
  auto connected = std::async(std::launch::async, [&] { return connection->Connect(); });
  UniqueFd silent = relay.AcceptTcp();
  connection->Close();
  EXPECT_EQ(connected.wait_for(2s), std::future_status::ready);
  EXPECT_FALSE(connected.get());
}

TEST_F(RelayConnectionTest, ReachesTheRelayThroughAProxy) {
  Registry& registry = Registry::Instance();
  registry.WriteInt("CloudProxyEnable", 2);
  registry.WriteString("CloudProxyManualServerHost", "localhost");
  registry.WriteInt("CloudProxyManualServerPort", relay.port());
  registry.WriteString("CloudProxyAuthUser", "user");
  RelayInfo info("remote", 0);
  info.fqdn_ = "localhost";
  info.port_ = 9;  // only the proxy could reach it
  const struct {
    const char* scheme;
    const char* answer;  // null: the host closes while the proxy is silent
    bool connected;
  } cases[] = {
      {"", "HTTP/1.1 200 Connection established\r\n\r\n", true},
      {"basic", "HTTP/1.1 407 Authenticate\r\nContent-Length: 0\r\n\r\n", false},
      {"basic", nullptr, false},
      {"digest", "", false},
  };
  for (const auto& [scheme, answer, expected] : cases) {
    registry.WriteString("CloudProxyAuthScheme", scheme);
    auto connection = std::make_shared<RelayConnection>(info);
    auto connected = std::async(std::launch::async, [&] { return connection->Connect(); });
    UniqueFd proxy = relay.AcceptTcp();
    std::string request;
    for (char byte; !request.ends_with("\r\n\r\n") && recv(proxy.get(), &byte, 1, 0) == 1;)
      request += byte;
    if (std::string_view(scheme) != "digest") {
      EXPECT_TRUE(request.starts_with("CONNECT localhost:9 HTTP/1.1\r\n")) << request;
      EXPECT_NE(request.find("Proxy-Authorization: Basic dXNlcjo=\r\n"), request.npos);
    }
    if (answer) {
      send(proxy.get(), answer, strlen(answer), MSG_NOSIGNAL);
    } else {
      connection->Close();
    }
    RelayPeer peer = expected ? relay.Accept(std::move(proxy)) : RelayPeer();
    EXPECT_EQ(connected.wait_for(5s), std::future_status::ready) << scheme;
    EXPECT_EQ(connected.get(), expected) << scheme;
  }
}

TEST_F(RelayConnectionTest, InnerTunnelLeavesTheOuterSession) {
  for (const bool good : {true, false}) {
    auto connection = Make();
    auto ready = std::async(std::launch::async,
                            [&] { return connection->Connect() && connection->Setup(); });
    RelayPeer peer = relay.Accept();
    peer.ReceiveHeader();
    peer.Send(HttpAnswer());
    peer.Send(Token("CST:Ready"));
    peer.Receive(10);
    peer.Send(Token("QMC:Ackdy"));
    ASSERT_TRUE(peer.BuildTunnel(Token(good ? "CSD:Ready" : "QMC:Ready")));
    ASSERT_EQ(ready.get(), good);
    if (!good) continue;
    EXPECT_EQ(connection->SendTlvData(TLV_AUDIO, "sound", 5), 5);
    EXPECT_EQ(peer.Receive(9), Frame(0x24, "sound"));
    peer.Send(Frame(0x21, "input"));
    EXPECT_EQ(Read(*connection, TLV_CONTROL, 5), "input");
  }
}

TEST_F(RelayConnectionTest, CertificateFileOpensWithItsPassPhrase) {
  const std::string path = configuration.directory() + "/host.pem";
  const std::string make =
      "openssl req -x509 -newkey rsa:2048 -days 2 -subj /CN=host -passout"
      " pass:secret -keyout " +
      path + " -out " + path +
      ".cert 2>/dev/null"
      " && cat " +
      path + ".cert >>" + path;
  ASSERT_EQ(system(make.c_str()), 0);
  for (const char* pass_phrase : {"secret", "wrong"}) {
    Registry::Instance().WriteString("ServerPemPassphrase", pass_phrase);
    SslCtxPtr context(SSL_CTX_new(TLS_server_method()));
    EXPECT_EQ(UseCertificateFile(context.get(), path), std::string_view(pass_phrase) == "secret");
  }
  SslCtxPtr context(SSL_CTX_new(TLS_server_method()));
  EXPECT_FALSE(UseCertificateFile(context.get(), path + ".missing"));
}

TEST_F(RelayConnectionTest, UnknownTagOrLossEndsTheLinkOnce) {
  for (const bool bad_tag : {true, false}) {
    auto [connection, peer] = MakeLink();
    auto lost = std::make_shared<std::promise<void>>();  // a second call would throw
    connection->SignalDisconnected.connect([lost] { lost->set_value(); });
    auto reader = std::async(std::launch::async, [&connection = connection] {
      char byte;
      return connection->recv_tlv(TLV_FILE, &byte, 1, -1);
    });
    if (bad_tag) {
      peer.Send(Frame(0x29, "?"));
      EXPECT_TRUE(peer.WaitForClose());
    } else {
      peer.Close();
    }
    EXPECT_LE(reader.get(), 0);
    EXPECT_EQ(lost->get_future().wait_for(5s), std::future_status::ready);
    connection->Close();
    EXPECT_EQ(connection->SendTlvData(TLV_VIDEO1, "x", 1), -1);
  }
}

TEST_F(RelayConnectionTest, FramesOfManyWritersStayWhole) {
  auto [connection, peer] = MakeLink();
  constexpr int kFrames = 200;
  std::vector<std::thread> writers;
  for (uint8_t tag : {TLV_VIDEO1, TLV_AUDIO, TLV_CMD_S2C}) {
    writers.emplace_back([&connection = connection, tag] {
      const std::string payload(1000 * (tag & 7), static_cast<char>(tag));
      for (int i = 0; i < kFrames; ++i)
        connection->SendTlvData(static_cast<TLV_TAG>(tag), payload.data(), payload.size());
    });
  }
  peer.Send(Frame(0x21, std::string(5000, 'i')));  // received meanwhile
  for (int i = 0; i < 3 * kFrames; ++i) {
    const std::string header = peer.Receive(4);
    ASSERT_EQ(header.size(), 4u);
    const uint8_t tag = header[0];
    ASSERT_TRUE(peer.Receive(1000 * (tag & 7)) == std::string(1000 * (tag & 7), header[0]));
  }
  for (auto& writer : writers) writer.join();
  EXPECT_EQ(Read(*connection, TLV_CONTROL, 5000).size(), 5000u);
}

TEST_F(RelayConnectionTest, NewKeysDoNotHoldWritersUp) {
  auto [connection, peer] = MakeLink();
  constexpr int kFrames = 3000;
  auto writer = std::async(std::launch::async, [&connection = connection] {
    const std::string payload(1000, 'v');
    int sent = 0;
    while (sent < kFrames && connection->SendTlvData(TLV_VIDEO1, payload.data(), 1000) > 0) ++sent;
    return sent;
  });
  SSL* const session = peer.session().get();
  for (int i = 0; i < kFrames; ++i) {
    if (!SSL_renegotiate_pending(session)) {
      SSL_renegotiate(session);
      SSL_do_handshake(session);
    }
    ASSERT_EQ(peer.Receive(1004).size(), 1004u) << i;
  }
  EXPECT_EQ(writer.get(), kFrames);
}

TEST_F(RelayConnectionTest, WriterGivesUpOnAPeerThatStoppedReading) {
  auto connection = Make({.exchange = 500ms});
  auto connected = std::async(std::launch::async, [&] { return connection->Connect(); });
  RelayPeer peer = relay.Accept();
  ASSERT_TRUE(connected.get());
  const std::string payload(65535, 'x');
  ssize_t sent = 0;
  for (int i = 0; i < 1000 && sent >= 0; ++i)
    sent = connection->SendTlvData(TLV_VIDEO1, payload.data(), payload.size());
  EXPECT_EQ(sent, -1);
  EXPECT_FALSE(connection->IsConnected());  // the peer may hold half a frame
}

TEST_F(RelayConnectionTest, CarriesFramesOverAWebSocket) {
  RelayInfo info("remote", 0);
  info.relay_key_qms_ = "KEY";
  info.enforce_qms_relay_url_ = "wss://localhost:" + std::to_string(relay.port());
  auto connection = std::make_shared<RelayConnection>(info);
  auto ready =
      std::async(std::launch::async, [&] { return connection->Connect() && connection->Setup(); });
  WebSocketPeer peer(relay.Accept());
  EXPECT_EQ(peer.request.target(), "/relay/websocket/");
  EXPECT_EQ(peer.request["Sec-WebSocket-Protocol"], "com.quillmere.remote");
  EXPECT_EQ(peer.Receive(),
            "GET /api/qms_connect.json?qms_key=KEY HTTP/1.1\r\nRCT: remote\r\n\r\n");
  peer.Send(HttpAnswer());
  peer.Send(Token("CST:Ready"));  // there is no inner tunnel on a WebSocket
  EXPECT_EQ(peer.Receive(), Token("QMS:Ready"));
  peer.Send(Token("QMC:Ackdy"));
  ASSERT_TRUE(ready.get());

  const std::string picture(65535, 'p');
  auto sent = std::async(std::launch::async, [&] {
    return connection->SendTlvData(TLV_VIDEO1, picture.data(), picture.size());
  });
  EXPECT_TRUE(peer.Receive() == Frame(0x22, picture));
  EXPECT_EQ(sent.get(), 65535);
  peer.Send(Frame(0x21, std::string(60000, 'i')));
  EXPECT_EQ(Read(*connection, TLV_CONTROL, 60000).size(), 60000u);

  auto lost = std::make_shared<std::promise<void>>();
  connection->SignalDisconnected.connect([lost] { lost->set_value(); });
  boost::beast::get_lowest_layer(peer.stream).close();
  EXPECT_EQ(lost->get_future().wait_for(5s), std::future_status::ready);
}

TEST_F(RelayConnectionTest, PingsAWebSocket) {
  RelayInfo info;
  info.enforce_qms_relay_url_ = "wss://localhost:" + std::to_string(relay.port()) + "/echo";
  for (const bool answers : {true, false}) {
    auto result = std::async(std::launch::async, [&] {
      return std::make_shared<RelayConnection>(info)->Ping(answers ? 5s : 500ms);
    });
    WebSocketPeer peer(relay.Accept());
    EXPECT_EQ(peer.request.target(), "/echo");
    if (answers) peer.Receive();  // answers the ping, ends with the close
    EXPECT_EQ(result.get(), answers);
  }
}

TEST_F(RelayConnectionTest, RefusesOtherWebSocketUrls) {
  for (const char* url : {"ws://localhost", "WSS://localhost", "wss:path", "wss://:443/", "%%"}) {
    RelayInfo info;
    info.enforce_qms_relay_url_ = url;
    EXPECT_FALSE(std::make_shared<RelayConnection>(info)->Connect()) << url;
  }
}

}  // namespace
