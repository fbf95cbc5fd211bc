#include "relay/cloud_channel.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "base/boost_asio.h"
#include "relay/testing/test_relay.h"
#include "transport/testing/memory_link.h"

namespace {

using namespace std::chrono_literals;

/// Session control that repeats what the viewer says. "y" begins a remote session, "w" is answered
/// once `decided` is set.
class EchoAdmission : public SessionAdmission {
 public:
  void AuthCommand(const Stream&, const ZEPA_MSG&) override {}
  bool Serve(const Stream& stream, const ZEPA_MSG& message) override {
    if (message.data[0] == 'w') decision.wait();
    stream->send(message.data.data(), message.size());
    return message.data[0] == 'y';
  }

  std::promise<void> decided;
  const std::shared_future<void> decision = decided.get_future();
};

class FakeTunnel : public Tunnel {
 public:
  explicit FakeTunnel(std::shared_ptr<TlvLink> data) : data_(std::move(data)) {}
  std::shared_ptr<TlvLink> OpenDataLink() override { return data_; }
  ConnectionType connection_type() const override { return ConnectionType::QuicDirect; }
  void Close() override { data_->Close(); }

 private:
  const std::shared_ptr<TlvLink> data_;
};

std::string Request(const std::string& data) {
  return std::string("\0\x0d\0", 3) + static_cast<char>(data.size()) + data;
}

class CloudChannelTest : public testing::Test {
 protected:
  CloudChannelTest() {
    GLOBAL_ASIO = std::make_shared<BoostAsio>("ASIO", 2);
    SessionAdmission::Register(admission);
    CloudChannel::SetTunnelStarter(
        [this](const std::string&, const std::string&, uint16_t, Tunnel::Events tunnel_events) {
          events = std::move(tunnel_events);
          return std::make_shared<FakeTunnel>(tunnel.first);
        });
  }
  ~CloudChannelTest() override {
    admission->StopSignal();
    GLOBAL_ASIO.reset();
    SessionAdmission::Register(nullptr);
    CloudChannel::SetTunnelStarter(nullptr);
  }

  /// Creates a channel and plays its relay until the viewer may speak.
  RelayPeer Open(const std::string& category, int quic_version = 0) {
    RelayInfo info(category, quic_version);
    info.fqdn_ = "localhost";
    info.port_ = relay.port();
    info.is_remote_ = category == "remote";
    auto link = std::make_shared<int>();
    asking_link = link;
    created = std::async(std::launch::async, [this, info, link = std::move(link)]() mutable {
      return CloudChannel::Create(info, [link = std::move(link)] { return true; }, first_message);
    });
    RelayPeer peer = relay.Accept();
    peer.ReceiveHeader();
    peer.Send(HttpAnswer());
    peer.Send(Token("QMC:Ready"));
    peer.Receive(10);
    peer.Send(Token("QMC:Ackdy"));
    return peer;
  }
  std::string ReceiveFromTunnel() {
    char byte = 0;
    return tunnel.second->recv_tlv(TLV_ZEPAMSG, &byte, 1, 10) == 1 ? std::string(1, byte) : "";
  }

  TestConfiguration configuration;
  TestRelay relay;
  MemoryLink::Pair tunnel = MemoryLink::Make();
  Tunnel::Events events;
  std::shared_ptr<EchoAdmission> admission = std::make_shared<EchoAdmission>();
  std::future<bool> created;
  std::weak_ptr<int> asking_link;
  std::chrono::seconds first_message{30};
};

TEST_F(CloudChannelTest, HandsOverOneRequestAfterTheOther) {
  RelayPeer peer = Open("chat");
  for (const std::string request : {"a", "b"}) {
    peer.Send(Frame(0x20, Request(request)));
    EXPECT_EQ(peer.Receive(5), Frame(0x20, request));
  }
  EXPECT_TRUE(created.get());
  admission->StopSignal();
  EXPECT_TRUE(peer.WaitForClose());
}

TEST_F(CloudChannelTest, ViewerOnTheRelayClosesTheTunnel) {
  RelayPeer peer = Open("remote", 3);
  peer.Send(Frame(0x20, Request("y")));
  EXPECT_EQ(peer.Receive(5), Frame(0x20, "y"));
  EXPECT_FALSE(tunnel.first->IsConnected());
  EXPECT_TRUE(created.get());
  events.data_lost();   // the end of the tunnel is none of the session's business
  events.data_ready();  // and it is too late to move
  peer.Send(Frame(0x21, "input"));
  peer.Close();
}

TEST_F(CloudChannelTest, ViewerOnTheTunnelKeepsTheRelayForRemoteSessionsOnly) {
  for (const bool remote : {true, false}) {
    tunnel = MemoryLink::Make();
    RelayPeer peer = Open(remote ? "remote" : "file", 3);
    events.data_ready();
    const std::string request = Request(remote ? "y" : "f");
    tunnel.second->SendTlvData(TLV_ZEPAMSG, request.data(), request.size());
    EXPECT_EQ(ReceiveFromTunnel(), remote ? "y" : "f");
    EXPECT_TRUE(created.get());
    if (remote) {
      peer.Close();  // ends both
      char byte;
      EXPECT_LE(tunnel.second->recv_tlv(TLV_CONTROL, &byte, 1, 10), 0);
      EXPECT_FALSE(tunnel.second->IsConnected());
    } else {
      EXPECT_TRUE(peer.WaitForClose());
      EXPECT_TRUE(tunnel.second->IsConnected());
    }
  }
}

TEST_F(CloudChannelTest, SilentViewerLosesItsChannel) {
  first_message = 1s;
  for (const bool refused : {false, true}) {
    RelayPeer peer = Open("chat");
    EXPECT_TRUE(created.get());
    if (refused) peer.Send(Frame(0x20, Request("r")));
    EXPECT_TRUE(peer.WaitForClose());
  }
}

TEST_F(CloudChannelTest, ACrowdOfViewersMakesRoomForTheNext) {
  constexpr int kMostWaiting = 64;
  for (const bool crowd_is_served : {false, true}) {
    SCOPED_TRACE(crowd_is_served);
    admission = std::make_shared<EchoAdmission>();
    SessionAdmission::Register(admission);
    std::vector<RelayPeer> peers;
    std::vector<std::future<bool>> all;
    const auto open = [&](bool served) {
      peers.push_back(Open("chat"));
      all.push_back(std::move(created));
      if (served) peers.back().Send(Frame(0x20, Request("w")));  // its user is being asked
    };
    open(!crowd_is_served);
    while (peers.size() < kMostWaiting) open(crowd_is_served);
    std::this_thread::sleep_for(200ms);
    open(false);
    EXPECT_TRUE(peers[1].WaitForClose());
    for (const int kept : {crowd_is_served ? 0 : 2, kMostWaiting}) {
      peers[kept].Send(Frame(0x20, Request("k")));
      EXPECT_EQ(peers[kept].Receive(5), Frame(0x20, "k")) << kept;
    }
    admission->decided.set_value();
    const int asked = crowd_is_served ? 2 : 0;
    EXPECT_EQ(peers[asked].Receive(5), Frame(0x20, "w"));
    admission->StopSignal();
  }
}

TEST_F(CloudChannelTest, GoesOnWithoutTheTunnelThatCannotStart) {
  CloudChannel::SetTunnelStarter([](auto&&...) -> std::shared_ptr<Tunnel> {
    throw std::system_error(EAGAIN, std::generic_category());
  });
  RelayPeer peer = Open("chat", 3);
  peer.Send(Frame(0x20, Request("c")));
  EXPECT_EQ(peer.Receive(5), Frame(0x20, "c"));
  EXPECT_TRUE(created.get());
}

TEST_F(CloudChannelTest, LetsGoOfTheLinkThatAskedForIt) {
  RelayPeer peer = Open("chat");
  EXPECT_TRUE(created.get());
  EXPECT_TRUE(asking_link.expired());
}

TEST_F(CloudChannelTest, LetsGoOfItsTunnelWhenTheServiceEnds) {
  CloudChannel::SetTunnelStarter([this](auto&&...) {
    // A tunnel holds the pool on which it reports.
    return std::shared_ptr<Tunnel>(new FakeTunnel(tunnel.first),
                                   [pool = GLOBAL_ASIO](Tunnel* ended) { delete ended; });
  });
  RelayPeer peer = Open("chat", 3);
  peer.Send(Frame(0x20, Request("c")));
  EXPECT_TRUE(created.get());
  peer.Close();
  std::this_thread::sleep_for(200ms);  // the channel's thread notices
  const std::weak_ptr<BoostAsio> pool = GLOBAL_ASIO;
  GLOBAL_ASIO->ForceStop(0);
  GLOBAL_ASIO.reset();
  admission->StopSignal();
  for (int tries = 0; tries < 100 && !pool.expired(); ++tries) std::this_thread::sleep_for(20ms);
  EXPECT_TRUE(pool.expired());
}

TEST_F(CloudChannelTest, RunningSessionDoesNotOutliveTheService) {
  std::weak_ptr<Tunnel> part_of_channel;
  CloudChannel::SetTunnelStarter([&](auto&&...) {
    auto made = std::make_shared<FakeTunnel>(tunnel.first);
    part_of_channel = made;
    return made;
  });
  RelayPeer peer = Open("remote", 3);
  peer.Send(Frame(0x20, Request("y")));
  EXPECT_EQ(peer.Receive(5), Frame(0x20, "y"));
  EXPECT_TRUE(created.get());
  std::this_thread::sleep_for(200ms);  // the session runs
  admission->StopSignal();
  // A second later the process may be gone, under a thread that still runs.
  std::this_thread::sleep_for(500ms);
  EXPECT_TRUE(part_of_channel.expired());
}

TEST_F(CloudChannelTest, NoViewerIsInvitedWhileTheServiceEnds) {
  SessionAdmission::Register(nullptr);
  RelayInfo info("chat", 0);
  info.fqdn_ = "localhost";
  info.port_ = relay.port();
  std::atomic<bool> invited = false;
  auto created = std::async(std::launch::async, [&] {
    return CloudChannel::Create(info, [&invited] { return invited = true; });
  });
  EXPECT_EQ(created.wait_for(500ms), std::future_status::ready) << "this holds the end up";
  EXPECT_FALSE(created.get());
  EXPECT_FALSE(invited);
}

TEST_F(CloudChannelTest, RefusalOfTheCreatorEndsTheChannel) {
  RelayInfo info("chat", 0);
  info.fqdn_ = "localhost";
  info.port_ = relay.port();
  auto result = std::async(std::launch::async,
                           [&] { return CloudChannel::Create(info, [] { return false; }); });
  RelayPeer peer = relay.Accept();
  peer.ReceiveHeader();
  peer.Send(HttpAnswer());
  EXPECT_TRUE(peer.WaitForClose());
  EXPECT_FALSE(result.get());
}

}  // namespace
