#include "relay/relay_command.h"

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/base_thread.h"
#include "base/boost_asio.h"
#include "base/registry.h"
#include "relay/session_admission.h"
#include "relay/testing/test_relay.h"
#include "relay/testing/web_socket_peer.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

/// Values that other threads set and the test waits for.
class Watched {
 public:
  template <typename Change>
  void Set(Change change) {
    std::lock_guard lock(mutex_);
    change();
    changed_.notify_all();
  }
  template <typename Value>
  Value Read(const Value& value) {
    std::lock_guard lock(mutex_);
    return value;
  }
  template <typename Condition>
  bool Wait(Condition condition, std::chrono::milliseconds limit = 10s) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, limit, condition);
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
};

class FakeBackend : public RelayBackend, public Watched {
 public:
  int GetRelayInfo(RelayInfo& info) override {
    info.fqdn_ = "localhost";
    info.port_ = port;
    info.relay_key_qms_ = key;
    info.zone_relay_mappings_ = zone_urls;
    int result = 20200;
    Set([&] { result = ++requests <= refusals ? 0 : 20200; });
    const auto deadline = steady_clock::now() + 10s;
    while (silent && !ThreadInterrupted() && steady_clock::now() < deadline)
      std::this_thread::sleep_for(10ms);
    return result;
  }
  bool InternetReachable() override { return false; }
  void SetRelayConnected(bool value) override {
    Set([&] { connected = value; });
    if (value && failures > 0) {
      --failures;
      throw std::system_error(EAGAIN, std::generic_category());
    }
  }
  int State() override { return state; }
  void DeliverPolicyUpdate(uint64_t bitmap) override {
    Set([&] { policies.push_back(bitmap); });
  }
  void HandleAction(const Json& commands) override {
    while (busy) std::this_thread::sleep_for(10ms);
    Set([&] { actions.push_back(commands.dump()); });
  }

  uint16_t port = 0;
  std::string key = "KEY1";  // changes before a request
  std::map<std::string, std::string> zone_urls;
  int refusals = 0;
  std::atomic<bool> silent = false;
  std::atomic<bool> busy = false;  // with an action
  int failures = 0;                // of the first links, as when there are no threads left
  std::atomic<int> state = BackendStates::WAIT_LOGOUT;
  int requests = 0;
  bool connected = false;
  std::vector<uint64_t> policies;
  std::vector<std::string> actions;
};

class FakeAdmission : public SessionAdmission, public Watched {
 public:
  void AuthCommand(const Stream& stream, const ZEPA_MSG& message) override {
    stream->send("answer", 6);
    Set([&] {
      requests.emplace_back(message.data.begin(), message.data.begin() + message.size());
    });
  }
  bool Serve(const Stream&, const ZEPA_MSG&) override { return false; }

  std::vector<std::string> requests;
};

/// A valid request for a channel, with 20 bytes of proof and a JSON text.
std::string ChannelRequest() {
  const std::string data = std::string(20, 'p') + std::string(R"({"type":"remote"})") + '\0';
  return Frame(0x20, std::string("\x00\x19\x00", 3) + static_cast<char>(data.size()) + data);
}

std::string Notification(const std::string& json, uint8_t type = 1, size_t claimed = 0) {
  const size_t length = claimed ? claimed : json.size();
  const char header[] = {static_cast<char>(type),
                         0,
                         static_cast<char>(length & 0xff),
                         static_cast<char>(length >> 8),
                         0,
                         0,
                         0,
                         0,
                         0,
                         '\n'};
  return std::string(header, sizeof header) + json;
}

class RelayCommandTest : public testing::Test {
 protected:
  RelayCommandTest() {
    backend->port = relay.port();
    SessionAdmission::Register(admission);
    times.first_connect = 1ms;
    times.after_loss = {20ms, 40ms};
    times.after_failure = {20ms, 40ms};
    times.info_offline[0] = times.info_offline[1] = times.info_offline[2] = {10ms, 20ms};
  }
  ~RelayCommandTest() override { SessionAdmission::Register(nullptr); }

  /// The host's next link, known to the relay.
  RelayPeer NextLink(const std::string& body = "") {
    RelayPeer peer = relay.Accept();
    header = peer ? peer.ReceiveHeader() : "";
    peer.Send(HttpAnswer(body));
    return peer;
  }
  /// Plays a viewer until frames can travel.
  bool StartSession(RelayPeer& peer) {
    return peer.Send(Token("QMC:Ready")) && peer.Receive(10) == Token("QMS:Ready") &&
           peer.Send(Token("QMC:Ackdy"));
  }

  TestConfiguration configuration;
  TestRelay relay;
  std::shared_ptr<FakeBackend> backend = std::make_shared<FakeBackend>();
  std::shared_ptr<FakeAdmission> admission = std::make_shared<FakeAdmission>();
  RelayTimes times;
  std::string header;
};

TEST_F(RelayCommandTest, HandsARequestOverAndOpensANewLink) {
  Registry::Instance().WriteString("CloudRegion", "US");
  times.after_loss = {1h, 1h};  // a hand-off is no loss
  RelayCommand command(backend, times);
  command.Reconnect();
  for (size_t served = 1; served <= 2; ++served) {
    RelayPeer peer = NextLink(R"({"quic":{"ip":"10.0.0.1","port":4433}})");
    EXPECT_EQ(
        header,
        "GET /api/qms_connect.json?qms_key=KEY1 HTTP/1.1\r\nRCT: command\r\nSST: Ready\r\n"
        "QUIC: Ready\r\nLST: zonal\r\nNTY: Ready\r\nSTD: Ready\r\nSON: yes\r\nBKD: US\r\n\r\n");
    ASSERT_TRUE(StartSession(peer));
    // Two requests in one piece: a link serves one.
    peer.Send(ChannelRequest() + ChannelRequest());
    EXPECT_EQ(peer.Receive(10), Frame(0x20, "answer"));
    EXPECT_TRUE(peer.WaitForClose());
    EXPECT_EQ(admission->Read(admission->requests).size(), served);
  }
  EXPECT_EQ(command.GetRelayInfo().quic_server_port_, 4433);
  EXPECT_TRUE(backend->Read(backend->connected));
  EXPECT_EQ(backend->Read(backend->requests), 1);
}

TEST_F(RelayCommandTest, ComesBackAfterEveryFailure) {
  times.heartbeat = 300ms;
  times.session_start = 100ms;
  times.link.tunnel = 200ms;
  backend->refusals = 2;
  const struct {
    const char* name;
    std::function<void(RelayPeer&)> fail;
  } cases[] = {
      {"cut", [](RelayPeer& peer) { peer.Close(); }},
      {"heartbeats unanswered", [](RelayPeer&) {}},
      {"short data", [](RelayPeer& peer) { peer.Send("QMC:Ready"); }},
      {"bad notification", [](RelayPeer& peer) { peer.Send(Notification("{}", 2)); }},
      {"notification cut short", [](RelayPeer& peer) { peer.Send(Notification("{}", 1, 100)); }},
      {"no request", [this](RelayPeer& peer) { StartSession(peer); }},
      {"viewer gone", [this](RelayPeer& peer) { StartSession(peer), peer.Close(); }},
      {"no tunnel",
       [](RelayPeer& peer) { peer.Send(Token("CST:Ready")), peer.Send(Token("QMC:Ackdy")); }},
      {"wrong tag",
       [this](RelayPeer& peer) { StartSession(peer), peer.Send(Frame(0x21, "input")); }},
      {"wrong size",
       [this](RelayPeer& peer) {
         StartSession(peer), peer.Send(Frame(0x20, std::string(5, '\0')));
       }},
      {"not a frame",
       [this](RelayPeer& peer) { StartSession(peer), peer.Send(std::string(50, 'x')); }},
  };
  RelayCommand command(backend, times);
  command.Reconnect();
  for (const auto& [name, fail] : cases) {
    RelayPeer peer = NextLink();
    ASSERT_TRUE(peer) << "before: " << name;
    fail(peer);
    EXPECT_TRUE(peer.WaitForClose()) << name;
  }
  // The relay fails during the set-up, until the host asks for another one.
  const int requests = backend->Read(backend->requests);
  for (int attempt = 0; attempt < 3; ++attempt) relay.Accept();
  EXPECT_TRUE(NextLink());
  EXPECT_EQ(backend->Read(backend->requests), requests + 1);
  EXPECT_TRUE(admission->Read(admission->requests).empty());
}

TEST_F(RelayCommandTest, LinkStaysWhileHeartbeatsAreAnswered) {
  times.heartbeat = 20ms;
  RelayCommand command(backend, times);
  command.Reconnect();
  RelayPeer peer = NextLink();
  for (int i = 0; i < 10; ++i) {
    ASSERT_EQ(peer.Receive(10), Token("HeartBeat"));
    peer.Send(Token("HeartBeat"));
    peer.Send(Token("QMS:Ready"));  // ignored, like anything unknown
  }
}

TEST_F(RelayCommandTest, StopsAndStartsAgain) {
  RelayCommand command(backend, times);
  command.Reconnect();
  RelayPeer peer = NextLink();
  ASSERT_TRUE(backend->Wait([this] { return backend->connected; }));
  command.Stop(false);
  EXPECT_TRUE(peer.WaitForClose());
  EXPECT_TRUE(backend->Wait([this] { return !backend->connected; }));
  command.Stop(true);
  peer = NextLink();
  EXPECT_TRUE(peer);
  command.Reconnect();
  EXPECT_TRUE(peer.WaitForClose());
  EXPECT_TRUE(NextLink());
  EXPECT_EQ(backend->Read(backend->requests), 3);
}

TEST_F(RelayCommandTest, ComesBackWhenALinkCannotBeMade) {
  backend->failures = 1;
  RelayCommand command(backend, times);
  command.Reconnect();
  relay.Accept();
  EXPECT_TRUE(NextLink());
}

TEST_F(RelayCommandTest, RefusedKeyRefreshLeavesTheLinkToViewers) {
  times.key_refresh = {100ms, 100ms};
  times.info_offline[0] = {1h, 1h};
  RelayCommand command(backend, times);
  command.Reconnect();
  RelayPeer peer = NextLink();
  backend->Set([this] { backend->refusals = 1000; });
  ASSERT_TRUE(backend->Wait([this] { return backend->requests == 2; }));
  for (int viewer = 0; viewer < 2; ++viewer) {
    ASSERT_TRUE(StartSession(peer));
    peer.Send(ChannelRequest());
    EXPECT_EQ(peer.Receive(10), Frame(0x20, "answer"));
    peer = NextLink();
    ASSERT_TRUE(peer);
  }
}

TEST_F(RelayCommandTest, OldKeyCountsForAWhile) {
  times.old_key = 500ms;
  RelayCommand command(backend, times);
  command.Reconnect();
  ASSERT_TRUE(NextLink());
  backend->key = "KEY2";
  command.Reconnect();
  ASSERT_TRUE(NextLink());
  EXPECT_EQ(command.RelayKeys(), (std::vector<std::string>{"KEY2", "KEY1"}));
  const auto deadline = steady_clock::now() + 10s;
  while (command.RelayKeys().size() > 1 && steady_clock::now() < deadline)
    std::this_thread::sleep_for(5ms);
  EXPECT_EQ(command.RelayKeys(), std::vector<std::string>{"KEY2"});
}

TEST_F(RelayCommandTest, LinkLostDuringARefreshIsReplacedAtOnce) {
  times.key_refresh = {100ms, 100ms};
  times.after_loss = {1h, 1h};
  RelayCommand command(backend, times);
  command.Reconnect();
  RelayPeer peer = NextLink();
  backend->silent = true;
  ASSERT_TRUE(backend->Wait([this] { return backend->requests == 2; }));
  peer.Close();
  std::this_thread::sleep_for(100ms);  // the host notices on a thread that shows nothing outside
  backend->silent = false;
  EXPECT_TRUE(NextLink());
}

TEST_F(RelayCommandTest, EndsWhileTheBackendIsSilent) {
  backend->silent = true;
  auto command = std::make_unique<RelayCommand>(backend, times);
  command->Reconnect();
  ASSERT_TRUE(backend->Wait([this] { return backend->requests == 1; }));
  const auto start = steady_clock::now();
  command.reset();
  EXPECT_LT(steady_clock::now() - start, 2s);
}

TEST_F(RelayCommandTest, PassesNotificationsOn) {
  Registry::Instance().WriteUint64("CloudTeamID", 7);
  Registry::Instance().WriteString("ServerUUID", "me");
  RelayCommand command(backend, times);
  command.Reconnect();
  RelayPeer peer = NextLink();
  peer.Send(Notification("no JSON"));
  peer.Send(
      Notification(R"({"qzb_team_id":7,"backend_cmd":{"dev_uuid":"you","commands":{"a":1}}})"));
  peer.Send(
      Notification(R"({"qzb_team_id":7,"backend_cmd":{"dev_uuid":"me","commands":{"b":2}}})"));
  peer.Send(Notification(R"({"backend_cmd":{"commands":{"policy_cmd":{"command_bitmap":9}}}})"));
  peer.Send(Notification(R"({"cmd":"update_policy"})"));
  ASSERT_TRUE(backend->Wait(
      [this] { return backend->policies.size() == 2 && backend->actions.size() == 2; }));
  EXPECT_EQ(backend->policies, (std::vector<uint64_t>{9, 0}));
  EXPECT_EQ(backend->actions[0], R"({"b":2})");

  // An update during a login, or while another is applied, is no fault.
  backend->state = BackendStates::LOGIN;
  peer.Send(Notification(R"({"cmd":"update_policy","backend_cmd":{"commands":{"c":3}}})"));
  EXPECT_TRUE(backend->Wait([this] { return backend->policies.size() == 3; }));

  // Nor is one before the login, which reads the policy itself.
  backend->state = BackendStates::WAIT_LOGIN;
  peer.Send(Notification(R"({"cmd":"update_policy"})"));
  peer.Send(Notification(R"({"backend_cmd":{"commands":{"d":4}}})"));
  EXPECT_TRUE(backend->Wait([this] { return backend->actions.size() == 4; }));
  EXPECT_EQ(backend->policies.size(), 3u);
}

TEST_F(RelayCommandTest, TakesNoMoreNotificationsThanItCanKeep) {
  const std::string action = Notification(R"({"backend_cmd":{"commands":{"a":1}}})");
  constexpr size_t kKept = 100;
  RelayCommand command(backend, times);
  command.Reconnect();
  RelayPeer peer = NextLink();
  backend->busy = true;
  for (size_t sent = 0; sent < kKept; ++sent) peer.Send(action);
  ASSERT_TRUE(StartSession(peer));  // they keep no viewer away
  peer.Send(ChannelRequest());
  EXPECT_EQ(peer.Receive(10), Frame(0x20, "answer"));
  peer = NextLink();
  for (size_t sent = 0; sent < kKept; ++sent) peer.Send(action);
  EXPECT_TRUE(peer.WaitForClose());

  backend->busy = false;
  EXPECT_TRUE(backend->Wait([this] { return backend->actions.size() >= kKept; }));
  peer = NextLink();
  peer.Send(Notification(R"({"backend_cmd":{"commands":{"b":2}}})"));
  EXPECT_TRUE(backend->Wait([this] { return backend->actions.back() == R"({"b":2})"; }));
}

/// Answers one HTTPS request on a relay of its own; the request without its body.
std::string ServeRequest(TestRelay& server, const std::string& status) {
  RelayPeer peer = server.Accept();
  std::string request = peer.ReceiveHeader();
  const bool post = request.starts_with("POST");
  const std::string body = post ? peer.Receive(8) : "";
  peer.Send("HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) +
            "\r\n\r\n" + body);
  return request.substr(0, request.find('\r'));
}

TEST_F(RelayCommandTest, KeepsTheZoneWithTheFastestEcho) {
  const auto zone = [](const char* name, const char* ip, const TestRelay& server) {
    return std::string(R"({"zone":")") + name + R"(","ip":")" + ip + R"(","port":)" +
           std::to_string(server.port()) + "}";
  };
  times.zone_start = {0ms, 0ms};
  times.zone_round = 1ms;
  times.zone_echo = 1s;
  for (const bool web_socket : {false, true}) {
    GLOBAL_ASIO = std::make_shared<BoostAsio>("ASIO", 2);
    Registry& registry = Registry::Instance();
    registry.RemoveKey("CloudRelayZone");
    TestRelay near, silent;
    if (web_socket) {
      registry.WriteUint64("CloudServerID", 245);
      backend->zone_urls["near"] = "wss://localhost:" + std::to_string(near.port());
    }
    RelayCommand command(backend, times);
    command.Reconnect();
    RelayPeer peer = NextLink(R"({"list":{"zonal":[)" + zone("far", "localhost", silent) + "," +
                              zone("near", web_socket ? "near" : "localhost", near) +
                              R"(,{"zone":"incomplete"}]}})");
    for (int round = 0; round < 3; ++round) {
      if (web_socket) {
        WebSocketPeer(near.Accept()).Receive();  // answers the ping
      } else {
        EXPECT_EQ(ServeRequest(near, "500 Busy"), "POST /echo HTTP/1.1");
      }
    }
    const auto deadline = steady_clock::now() + 10s;
    while (registry.ReadString("CloudRelayZone").empty() && steady_clock::now() < deadline)
      std::this_thread::sleep_for(10ms);
    EXPECT_EQ(registry.ReadString("CloudRelayZone"), "near");
    GLOBAL_ASIO.reset();
  }
}

TEST_F(RelayCommandTest, ShutdownTellsTheRelayOnce) {
  RelayCommand command(backend, times);
  EXPECT_TRUE(command.ShutdownRelay());  // there is no relay yet
  for (const bool confirmed : {false, true}) {
    command.Reconnect();
    RelayPeer peer = NextLink();
    auto result = std::async(std::launch::async, [&] { return command.ShutdownRelay(); });
    EXPECT_EQ(ServeRequest(relay, confirmed ? "200 OK" : "404 Not Found"),
              "GET /api/qms_disconnect.json?qms_key=KEY1 HTTP/1.1");
    EXPECT_EQ(result.get(), confirmed);
    EXPECT_TRUE(peer.WaitForClose());
  }
  EXPECT_TRUE(command.ShutdownRelay());
}

TEST_F(RelayCommandTest, SurvivesViewersThatComeAndGo) {
  const auto open_files = [] {
    using std::filesystem::directory_iterator;
    return std::distance(directory_iterator("/proc/self/fd"), directory_iterator());
  };
  const auto files_before = open_files();
  const long threads_before = CountThreads();
  {
    times.after_loss = {1ms, 2ms};
    times.heartbeat = 5ms;
    RelayCommand command(backend, times);
    command.Reconnect();
    for (int round = 0; round < 60; ++round) {
      RelayPeer peer = NextLink();
      ASSERT_TRUE(peer);
      if (round % 10 == 9) command.Reconnect();
      if (round % 4 == 0) continue;  // dropped at once
      peer.Send(Token(round % 4 == 3 ? "CST:Ready" : "QMC:Ready"));
      if (round % 4 == 1) continue;  // dropped before the acknowledgement
      peer.Send(Token("QMC:Ackdy"));
      if (round % 4 == 2) peer.Send(ChannelRequest());
    }
  }
  EXPECT_TRUE(WaitForThreads(threads_before));
  EXPECT_EQ(open_files(), files_before);
}

}  // namespace
