#include "p2p/udp_p2p_conn.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <future>

#include "base/registry.h"
#include "base/test_dir.h"
#include "p2p/testing/quic_relay.h"
#include "p2p/testing/quic_viewer.h"
#include "transport/socket_stream_virtual.h"
#include "transport/testing/memory_link.h"

using namespace std::chrono_literals;

namespace {

constexpr char kOff[] = R"({"enable":false,"address":[]})";

std::string Frame(TLV_TAG tag, std::string_view payload) {
  std::string frame = {static_cast<char>(tag), 0, static_cast<char>(payload.size()),
                       static_cast<char>(payload.size() >> 8)};
  return frame.append(payload);
}

/// Host, relay and viewer on this machine.
class TunnelTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(Registry::Instance().SetPath(directory_.path() + "/global.conf"));
    const std::string make =
        "cd " + directory_.path() +
        " && openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=relay"
        " -addext subjectAltName=IP:127.0.0.1 -keyout quic.key -out quic.cert 2>/dev/null";
    ASSERT_EQ(system(make.c_str()), 0);
    setenv("SSL_CERT_FILE", (directory_.path() + "/quic.cert").c_str(), 1);
    relay_ = std::make_unique<QuicRelay>(directory_.path());
  }
  /// A tunnel may end on a thread of the pool, which would then outlive the pool, and OpenSSL.
  void TearDown() override {
    tunnel_.reset();
    asio_->ForceStop(5);
    asio_->Join();
  }

  std::unique_ptr<QuicViewer> MakeViewer(std::chrono::milliseconds idle_timeout = 60s) {
    return std::make_unique<QuicViewer>(
        [this](auto frame) {
          std::lock_guard lock(mutex_);
          received_.append(reinterpret_cast<const char*>(frame.data()), frame.size());
          changed_.notify_all();
        },
        0, idle_timeout);
  }

  bool StartHost(std::chrono::milliseconds idle_timeout = 60s) {
    reports_ = std::make_shared<Reports>();
    tunnel_ = std::make_shared<UdpP2PConn>(
        asio_,
        Tunnel::Events{[reports = reports_] { reports->ready.set_value(); },
                       [reports = reports_] { reports->lost.set_value(); }},
        idle_timeout);
    return tunnel_->Start("RH", "127.0.0.1", relay_->port()) &&
           relay_->Receive() == R"({"cmd":1,"reg":{"key":"RH"}})";
  }

  /// Returns the host's answer.
  std::string Bind(bool turn, bool stun, uint16_t port, const std::string& direct = kOff) {
    relay_->Send(R"({"cmd":3,"bind":{"peer_key":"p","turn":{"enable":)" +
                 std::string(turn ? "true" : "false") + R"(},"stun":{"enable":)" +
                 (stun ? "true" : "false") + R"(,"address":{"family":2,"ip":"127.0.0.1","port":)" +
                 std::to_string(port) + R"(}},"direct":)" + direct + "}}");
    return relay_->Receive();
  }

  /// A viewer at its public address, with the tunnel ready for data.
  std::unique_ptr<QuicViewer> OpenTunnel() {
    auto viewer = MakeViewer();
    EXPECT_TRUE(StartHost());
    Bind(false, true, viewer->port());
    EXPECT_TRUE(viewer->Connect() && Send(*viewer, Frame(TLV_ZEPAMSG, "hello")) && Ready());
    return viewer;
  }

  bool Ready() { return reports_->ready.get_future().wait_for(10s) == std::future_status::ready; }
  bool Lost(std::chrono::milliseconds limit = 10s) {
    return reports_->lost.get_future().wait_for(limit) == std::future_status::ready;
  }
  bool Send(QuicViewer& viewer, std::string_view frames) {
    return viewer.Send(std::as_bytes(std::span(frames)));
  }
  bool ViewerReceives(const std::string& frames) {
    std::unique_lock lock(mutex_);
    const bool done =
        changed_.wait_for(lock, 10s, [&] { return received_.size() >= frames.size(); });
    return done && received_ == frames;
  }
  /// Frames go both ways.
  void ExpectWorks(QuicViewer& viewer) {
    ASSERT_TRUE(Ready());
    const auto link = tunnel_->OpenDataLink();
    ASSERT_TRUE(link);
    char text[16] = "";
    EXPECT_EQ(link->recv_tlv(TLV_ZEPAMSG, text, sizeof text, 10), 5);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(link->SendTlvData(TLV_VIDEO1, "picture", 7), 7);
    EXPECT_TRUE(ViewerReceives(Frame(TLV_VIDEO1, "picture")));
    EXPECT_TRUE(Send(viewer, Frame(TLV_CONTROL, "key")));
    EXPECT_EQ(link->recv_tlv(TLV_CONTROL, text, sizeof text, 10), 3);
  }

  TestDir directory_;
  std::shared_ptr<BoostAsio> asio_ = std::make_shared<BoostAsio>("GLOBAL_ASIO", 4);
  struct Reports {
    std::promise<void> ready;
    std::promise<void> lost;
  };
  std::shared_ptr<Reports> reports_;  // of the newest tunnel
  std::mutex mutex_;                  // guards received_
  std::condition_variable changed_;
  std::string received_;
  std::unique_ptr<QuicRelay> relay_;
  std::shared_ptr<UdpP2PConn> tunnel_;
};

TEST_F(TunnelTest, ReachesTheViewerAtItsPublicAddress) {
  auto viewer = MakeViewer();
  ASSERT_TRUE(StartHost());
  EXPECT_FALSE(tunnel_->OpenDataLink());
  EXPECT_EQ(Bind(true, true, viewer->port()),
            R"({"cmd":4,"result":1,"bind":{"turn":{"enable":false},"stun":{"enable":true},)"
            R"("direct":{"enable":false}}})");
  EXPECT_EQ(Bind(true, true, viewer->port()), R"({"cmd":4,"result":-1})");
  ASSERT_TRUE(viewer->Connect());
  ASSERT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, "hello")));
  ExpectWorks(*viewer);
  EXPECT_EQ(tunnel_->connection_type(), ConnectionType::QuicRelayed);

  tunnel_->Close();
  EXPECT_TRUE(viewer->WaitDisconnected(1s));
  EXPECT_FALSE(Lost(100ms));  // an end that was asked for
}

TEST_F(TunnelTest, ReachesTheViewerThroughTheRelay) {
  ASSERT_TRUE(Registry::Instance().WriteBool("QUIC_TURN", true));
  auto viewer = MakeViewer();
  ASSERT_TRUE(StartHost());
  EXPECT_NE(Bind(true, false, 9).find(R"("turn":{"enable":true})"), std::string::npos);
  const sockaddr_in relay = Address("127.0.0.1", relay_->port());
  ASSERT_TRUE(viewer->Connect(&relay));
  ASSERT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, "hello")));
  ExpectWorks(*viewer);

  viewer->Disconnect();
  EXPECT_TRUE(Lost(1s));
  EXPECT_EQ(relay_->Receive(), R"({"cmd":5})");
}

/// Runs `body` in a network namespace of its own, joined to the caller's by a pair of
/// interfaces, 10.77.0.1 here and 10.77.0.2 there. Both vanish with the process.
std::future<void> InOtherNetwork(std::function<void()> body) {
  std::promise<pid_t> thread;
  auto ready = std::make_shared<std::promise<void>>();
  auto id = thread.get_future();
  auto done = std::async(std::launch::async, [&thread, ready, body = std::move(body)] {
    if (unshare(CLONE_NEWNET) != 0) return thread.set_value(0);
    thread.set_value(static_cast<pid_t>(syscall(SYS_gettid)));
    ready->get_future().wait();
    if (system("ip link set lo up && ip addr add 10.77.0.2/24 dev v1 && ip link set v1 up") == 0)
      body();
  });
  const std::string join = "ip link add v0 type veth peer name v1 && ip link set v1 netns " +
                           std::to_string(id.get()) +
                           " && ip addr add 10.77.0.1/24 dev v0 && ip link set v0 up";
  EXPECT_EQ(system(join.c_str()), 0);
  ready->set_value();
  return done;
}

TEST_F(TunnelTest, ReachesTheViewerDirectly) {
  relay_.reset();
  asio_.reset();  // threads started before would stay in the old network
  if (unshare(CLONE_NEWNET) != 0 || system("ip link set lo up") != 0)
    GTEST_SKIP() << "needs the right to make network namespaces, and the program ip";
  asio_ = std::make_shared<BoostAsio>("GLOBAL_ASIO", 4);
  relay_ = std::make_unique<QuicRelay>(directory_.path());

  std::promise<uint16_t> port;
  std::promise<void> finish;
  std::unique_ptr<QuicViewer> viewer;
  auto other = InOtherNetwork([&] {
    viewer = MakeViewer();
    port.set_value(viewer->port());
    EXPECT_TRUE(viewer->Connect());
    EXPECT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, "hello")));
    finish.get_future().wait();
  });
  ASSERT_TRUE(StartHost());
  const uint16_t viewer_port = port.get_future().get();
  const std::string answer =
      Bind(false, false, 9,
           R"({"enable":true,"address":[{"family":2,"ip":"127.0.0.1","port":9},
              {"family":2,"ip":"10.77.0.2","port":)" +
               std::to_string(viewer_port) + "}]}");
  EXPECT_NE(answer.find(R"("address":[{"ip":"10.77.0.1","port":)"), std::string::npos) << answer;
  ExpectWorks(*viewer);
  EXPECT_EQ(tunnel_->connection_type(), ConnectionType::QuicDirect);
  finish.set_value();
  other.wait();
}

TEST_F(TunnelTest, ReportsAViewerThatVanished) {
  auto viewer = MakeViewer(1500ms);
  ASSERT_TRUE(StartHost());
  Bind(false, true, viewer->port());
  ASSERT_TRUE(viewer->Connect());
  ASSERT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, "hello")));
  ExpectWorks(*viewer);
  const auto link = tunnel_->OpenDataLink();
  auto reader = std::async(std::launch::async, [&] {
    char byte;
    return link->recv_tlv(TLV_CMD_C2S, &byte, 1, -1);
  });
  viewer->SetReachable(false);
  EXPECT_TRUE(Lost());
  EXPECT_EQ(reader.get(), 0);
  EXPECT_FALSE(link->IsConnected());
  EXPECT_EQ(link->SendTlvData(TLV_VIDEO1, "x", 1), -1);
}

TEST_F(TunnelTest, ReportsOnlyThatNoPathIsLeft) {
  ASSERT_TRUE(Registry::Instance().WriteBool("QUIC_TURN", true));
  ASSERT_TRUE(StartHost());
  Bind(true, true, 9);  // nobody answers there, but the relay's path stays
  const auto relayed = reports_;
  const auto relayed_tunnel = tunnel_;
  ASSERT_TRUE(StartHost());
  Bind(false, true, 9);
  EXPECT_TRUE(Lost(12s));
  EXPECT_EQ(relayed->lost.get_future().wait_for(100ms), std::future_status::timeout);
}

/// A session's streams: the ones cut from the channel's handle before the move stay on the
/// relay, later ones are on the tunnel; nothing is lost, doubled or out of order on either.
TEST_F(TunnelTest, TakesAChannelOverFromTheRelay) {
  auto viewer = MakeViewer();
  ASSERT_TRUE(StartHost());
  Bind(false, true, viewer->port());
  ASSERT_TRUE(viewer->Connect());

  auto [host_end, viewer_end] = MemoryLink::Make();
  auto channel = std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, host_end, true);
  socket_stream_virtual early(TLV_CMD_S2C, channel, false);
  constexpr uint32_t kRecords = 20000;
  auto sender = std::async(std::launch::async, [&] {
    for (uint32_t i = 0; i < kRecords; ++i)
      if (channel->send_tlv(TLV_VIDEO1, &i, sizeof i) != sizeof i) return false;
    return true;
  });
  // The viewer's first message makes it ready.
  std::string upload;
  for (uint32_t i = 0; i < kRecords; ++i) upload.append(reinterpret_cast<char*>(&i), sizeof i);
  ASSERT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, upload.substr(0, 60000))));
  ASSERT_TRUE(Ready());
  channel->SwitchToTunnel(tunnel_->OpenDataLink(), tunnel_->connection_type());
  socket_stream_virtual late(TLV_AUDIO, channel, false);
  ASSERT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, upload.substr(60000))));
  ASSERT_TRUE(sender.get());

  std::string got(upload.size(), 0);
  for (size_t done = 0; done < got.size();) {
    const ssize_t count = channel->recv(got.data() + done, got.size() - done, 10);
    ASSERT_GT(count, 0);
    done += count;
  }
  EXPECT_TRUE(got == upload);

  // What left over the relay and then over the tunnel is the whole row.
  std::string row(viewer_end->tlv_size(TLV_VIDEO1), 0);
  viewer_end->recv_tlv(TLV_VIDEO1, row.data(), row.size(), 0);
  const size_t frames = (upload.size() - row.size()) / sizeof(uint32_t);
  std::string expected;
  for (uint32_t i = kRecords - frames; i < kRecords; ++i)
    expected += Frame(TLV_VIDEO1, {reinterpret_cast<char*>(&i), sizeof i});
  EXPECT_EQ(row, upload.substr(0, row.size()));
  EXPECT_TRUE(ViewerReceives(expected));

  EXPECT_EQ(early.send("r", 1), 1);
  EXPECT_EQ(viewer_end->tlv_size(TLV_CMD_S2C), 1);
  EXPECT_EQ(late.send("t", 1), 1);
  EXPECT_TRUE(ViewerReceives(expected + Frame(TLV_AUDIO, "t")));
}

/// Each direction stays within what a stream may send at first: OpenSSL does not repeat the leave
/// to send more when that is lost, and then both sides may wait for ever.
TEST_F(TunnelTest, LosesNothingOnALossyPath) {
  const auto viewer = OpenTunnel();
  const auto link = tunnel_->OpenDataLink();
  ASSERT_TRUE(link);
  viewer->LoseEvery(20);
  constexpr int kBlocks = 50;

  std::string expected;
  auto sender = std::async(std::launch::async, [&] {
    for (int i = 0; i < kBlocks; ++i) {
      const std::string picture(10000, static_cast<char>(i));
      expected += Frame(TLV_VIDEO1, picture);
      if (link->SendTlvData(TLV_VIDEO1, picture.data(), picture.size()) <= 0) return false;
    }
    return true;
  });
  for (int i = 0; i < kBlocks; ++i)
    ASSERT_TRUE(Send(*viewer, Frame(TLV_FILE, std::string(10000, static_cast<char>(i)))));
  for (int i = 0; i < kBlocks; ++i) {
    std::string block(10000, 0);
    for (size_t done = 0; done < block.size();) {
      const ssize_t count = link->recv_tlv(TLV_FILE, &block[done], block.size() - done, 10);
      ASSERT_GT(count, 0);
      done += count;
    }
    ASSERT_TRUE(block == std::string(10000, static_cast<char>(i)));
  }
  ASSERT_TRUE(sender.get());
  EXPECT_TRUE(ViewerReceives(expected));
}

/// An upload that nobody reads is held back, while everything else goes on.
TEST_F(TunnelTest, HoldsBackAViewerWhoseDataIsNotRead) {
  const auto viewer = OpenTunnel();
  const auto link = tunnel_->OpenDataLink();
  ASSERT_TRUE(link);

  constexpr size_t kBlock = 60000;
  constexpr size_t kBlocks = 1300;  // 78 MB
  const std::string block(kBlock, 'u');
  auto upload = std::async(std::launch::async, [&] {
    for (size_t i = 0; i < kBlocks; ++i)
      if (!Send(*viewer, Frame(TLV_FILE, block))) return false;
    return true;
  });
  // It holds little before the viewer is admitted; the start of a message counts too.
  while (link->tlv_size(TLV_FILE) < 900'000) std::this_thread::sleep_for(5ms);
  std::this_thread::sleep_for(200ms);
  EXPECT_LT(link->tlv_size(TLV_FILE), 2 << 20);
  link->Admit();
  while (link->tlv_size(TLV_FILE) < 63 << 20) std::this_thread::sleep_for(5ms);
  std::string expected;
  for (int i = 0; i < 100; ++i) {
    ASSERT_EQ(link->SendTlvData(TLV_VIDEO1, block.data(), kBlock), ssize_t{kBlock});
    expected += Frame(TLV_VIDEO1, block);
  }
  EXPECT_TRUE(ViewerReceives(expected));
  EXPECT_LT(link->tlv_size(TLV_FILE), 66 << 20);
  EXPECT_EQ(upload.wait_for(0s), std::future_status::timeout);

  std::vector<char> buffer(1 << 20);
  for (size_t done = 0; done < kBlock * kBlocks;) {
    const ssize_t count = link->recv_tlv(TLV_FILE, buffer.data(), buffer.size(), 10);
    ASSERT_GT(count, 0);
    done += count;
  }
  EXPECT_TRUE(upload.get());
}

TEST_F(TunnelTest, RefusesFramesThatDontFit) {
  const auto viewer = OpenTunnel();
  const auto link = tunnel_->OpenDataLink();
  ASSERT_TRUE(link);
  const std::string data(kTlvMaxPayload + 1, 'x');
  EXPECT_EQ(link->SendTlvData(TLV_VIDEO1, data.data(), data.size()), -1);
  EXPECT_EQ(link->SendTlvData(TLV_VIDEO1, data.data(), 0), -1);
  EXPECT_EQ(link->SendTlvData(TLV_VIDEO1, data.data(), kTlvMaxPayload), ssize_t{kTlvMaxPayload});
}

TEST_F(TunnelTest, StartFailsWithoutAServer) {
  EXPECT_FALSE(std::make_shared<UdpP2PConn>(asio_, Tunnel::Events{})->Start("", "127.0.0.1", 9));
  EXPECT_FALSE(std::make_shared<UdpP2PConn>(asio_, Tunnel::Events{})->Start("RH", "", 9));
  EXPECT_FALSE(std::make_shared<UdpP2PConn>(asio_, Tunnel::Events{})->Start("RH", "127.0.0.1", 0));
  const auto start = std::chrono::steady_clock::now();
  EXPECT_FALSE(std::make_shared<UdpP2PConn>(asio_, Tunnel::Events{})->Start("RH", "127.0.0.1", 9));
  EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(TunnelTest, RefusesAServerWithAnotherName) {
  tunnel_ = std::make_shared<UdpP2PConn>(asio_, Tunnel::Events{});
  EXPECT_FALSE(tunnel_->Start("RH", "localhost", relay_->port()));
}

/// The relay's QUIC server is still connected, as when the viewer chose the relay.
TEST_F(TunnelTest, IsDestroyedAtOnceAtAnyStage) {
  for (const bool with_viewer : {false, true}) {
    auto viewer = MakeViewer();
    ASSERT_TRUE(StartHost());
    if (with_viewer) {
      Bind(false, true, viewer->port());
      ASSERT_TRUE(viewer->Connect());
      ASSERT_TRUE(Send(*viewer, Frame(TLV_ZEPAMSG, "hello")));
      ASSERT_TRUE(Ready());
    }
    const auto start = std::chrono::steady_clock::now();
    tunnel_.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 500ms);
  }
}

}  // namespace
