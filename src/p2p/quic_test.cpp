#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <sys/stat.h>

#include <filesystem>
#include <future>

#include "base/test_dir.h"
#include "p2p/quic_client.h"
#include "p2p/quic_server.h"

using namespace std::chrono_literals;

namespace {

/// Both ends of a connection on loopback. The server answers on request; what the ends
/// receive is collected in order.
class QuicTest : public testing::Test {
 protected:
  struct Log {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> messages;
    Quic::Handle stream;
    int disconnects = 0;

    template <typename Test>
    bool Wait(Test test, std::chrono::milliseconds limit = 10s) {
      std::unique_lock lock(mutex);
      return changed.wait_for(lock, limit, test);
    }
    bool WaitMessages(size_t count) {
      return Wait([&] { return messages.size() >= count; });
    }
    bool WaitDisconnected(std::chrono::milliseconds limit = 10s) {
      return Wait([&] { return disconnects > 0; }, limit);
    }
  };

  static Quic::Events Record(Log& log) {
    const auto change = [&log](auto set) {
      std::lock_guard lock(log.mutex);
      set();
      log.changed.notify_all();
    };
    return {
        .connected = [] {},
        .disconnected = [=, &log] { change([&] { ++log.disconnects; }); },
        .stream_started = [=, &log](Quic::Handle stream) { change([&] { log.stream = stream; }); },
        .data =
            [=, &log](ssl_st*, auto message) {
              change([&] {
                log.messages.emplace_back(reinterpret_cast<const char*>(message.data()),
                                          message.size());
              });
            }};
  }

  void Connect() {
    ASSERT_TRUE(server_.Start());
    ASSERT_TRUE(client_.Connect("host", server_.local_port(), true));
    ASSERT_TRUE(client_.SslConnect());
    stream_ = client_.OpenStream();
    ASSERT_TRUE(stream_);
  }
  static std::span<const std::byte> Bytes(std::string_view text) {
    return std::as_bytes(std::span(text));
  }

  TestDir directory_;
  Log client_log_;
  Log server_log_;
  Quic::Handle stream_;
  Quic::Server server_{Record(server_log_), 1500ms, directory_.path()};
  Quic::Client client_{Record(client_log_), 1500ms};
};

TEST_F(QuicTest, CarriesMessagesBothWaysWholeAndInOrder) {
  Connect();
  const std::string big(1 << 20, 'b');
  ASSERT_TRUE(client_.SendStream(stream_.get(), {Bytes("one"), Bytes("+two")}));
  ASSERT_TRUE(client_.SendStream(stream_.get(), {Bytes(big)}));
  ASSERT_TRUE(client_.SendStream(stream_.get(), {Bytes("x")}));
  ASSERT_TRUE(server_log_.WaitMessages(3));
  EXPECT_EQ(server_log_.messages[0], "one+two");
  EXPECT_TRUE(server_log_.messages[1] == big);
  EXPECT_EQ(server_log_.messages[2], "x");

  // On the peer's stream and on one of its own.
  const Quic::Handle own = server_.OpenStream();
  ASSERT_TRUE(server_.SendStream(server_log_.stream.get(), {Bytes("answer")}));
  ASSERT_TRUE(client_log_.WaitMessages(1));
  ASSERT_TRUE(server_.SendStream(own.get(), {Bytes(big)}));
  ASSERT_TRUE(client_log_.WaitMessages(2));
  EXPECT_TRUE(client_log_.messages[1] == big);
}

TEST_F(QuicTest, TheConnectionIsNotForOtherPrograms) {
  ASSERT_TRUE(server_.Start(9));
  ASSERT_TRUE(client_.Connect("host", server_.local_port(), true));
  EXPECT_FALSE(client_.SslConnect());
}

TEST_F(QuicTest, KeepsMessagesOfManySendersWhole) {
  Connect();
  constexpr int kSenders = 4, kEach = 200;
  std::vector<std::future<bool>> senders;
  for (int sender = 0; sender < kSenders; ++sender) {
    senders.push_back(std::async(std::launch::async, [&, sender] {
      for (int i = 0; i < kEach; ++i)
        if (!client_.SendStream(stream_.get(), {Bytes(std::string(1 + i * 37, 'a' + sender))}))
          return false;
      return true;
    }));
  }
  for (auto& sender : senders) EXPECT_TRUE(sender.get());
  ASSERT_TRUE(server_log_.WaitMessages(kSenders * kEach));
  int next[kSenders] = {};
  for (const std::string& message : server_log_.messages) {
    const int sender = message[0] - 'a';
    ASSERT_EQ(message, std::string(1 + 37 * next[sender]++, 'a' + sender));
  }
}

TEST_F(QuicTest, RefusesMessagesThatAreTooLongOrEmpty) {
  Connect();
  const std::string too_long(Quic::kMaxMessage + 1, 'x');
  EXPECT_FALSE(client_.SendStream(stream_.get(), {Bytes(too_long)}));
  EXPECT_FALSE(client_.SendStream(stream_.get(), {Bytes("")}));
  EXPECT_FALSE(client_.SendStream(nullptr, {Bytes("x")}));
  EXPECT_TRUE(client_.SendStream(stream_.get(), {Bytes("still there")}));
  ASSERT_TRUE(server_log_.WaitMessages(1));
}

/// What a hostile peer writes in place of a message.
class QuicHostileTest : public QuicTest, public testing::WithParamInterface<uint32_t> {};

TEST_P(QuicHostileTest, EndsTheConnectionAtABadLength) {
  Connect();
  const uint32_t length = GetParam();
  size_t written = 0;
  ASSERT_TRUE(SSL_write_ex(stream_.get(), &length, sizeof length, &written));
  EXPECT_TRUE(server_log_.WaitDisconnected());
  EXPECT_TRUE(client_log_.WaitDisconnected());
  EXPECT_TRUE(server_log_.messages.empty());
}
INSTANTIATE_TEST_SUITE_P(Lengths, QuicHostileTest,
                         testing::Values(0u, Quic::kMaxMessage + 1, 0xffffffffu));

TEST_F(QuicTest, EndOfAStreamEndsTheConnection) {
  Connect();
  ASSERT_TRUE(client_.SendStream(stream_.get(), {Bytes("last")}));
  ASSERT_TRUE(server_log_.WaitMessages(1));
  ASSERT_TRUE(SSL_stream_conclude(stream_.get(), 0));
  EXPECT_TRUE(server_log_.WaitDisconnected(1s));
}

TEST_F(QuicTest, NoticesThatThePeerLeft) {
  Connect();
  ASSERT_TRUE(client_.SendStream(stream_.get(), {Bytes("hello")}));
  ASSERT_TRUE(server_log_.WaitMessages(1));
  client_.RequestStop();
  EXPECT_TRUE(client_log_.WaitDisconnected(1s));
  EXPECT_TRUE(server_log_.WaitDisconnected(1s));
  EXPECT_EQ(server_log_.disconnects, 1);
  EXPECT_FALSE(client_.SendStream(stream_.get(), {Bytes("late")}));
  EXPECT_FALSE(client_.OpenStream());
}

class QuicBlockedSenderTest : public QuicTest, public testing::WithParamInterface<bool> {};

TEST_P(QuicBlockedSenderTest, EndsWithTheConnectionOrEndsIt) {
  const bool stopped = GetParam();
  // The peer's thread is held up in its handler, so that it takes no more.
  std::promise<void> release;
  std::shared_future<void> released = release.get_future().share();
  Log log;
  Quic::Events events = Record(log);
  events.data = [released](ssl_st*, auto) { released.wait(); };
  Quic::Server server(std::move(events), 60s, directory_.path());
  Quic::Client client(Record(client_log_), 60s, stopped ? TlvLink::kSendLimit : 1s);
  ASSERT_TRUE(server.Start());
  ASSERT_TRUE(client.Connect("host", server.local_port(), true));
  ASSERT_TRUE(client.SslConnect());
  const auto stream = client.OpenStream();
  auto sender = std::async(std::launch::async, [&] {
    const std::string block(1 << 20, 'x');
    while (client.SendStream(stream.get(), {Bytes(block)})) {
    }
  });
  EXPECT_EQ(sender.wait_for(500ms), std::future_status::timeout);
  if (stopped) client.RequestStop();
  EXPECT_EQ(sender.wait_for(3s), std::future_status::ready);
  EXPECT_TRUE(client_log_.WaitDisconnected());
  release.set_value();
}
INSTANTIATE_TEST_SUITE_P(Stopped, QuicBlockedSenderTest, testing::Bool());

TEST_F(QuicTest, DestructorsDontWait) {
  const auto start = std::chrono::steady_clock::now();
  {
    Log log;
    Quic::Server waiting(Record(log), 60s, directory_.path());
    ASSERT_TRUE(waiting.Start());
  }
  {
    Log log;
    Quic::Server server(Record(log), 60s, directory_.path());
    Quic::Client client(Record(log), 60s);
    ASSERT_TRUE(server.Start());
    ASSERT_TRUE(client.Connect("host", server.local_port(), true));
    ASSERT_TRUE(client.SslConnect());
  }
  // Making the certificate is most of it.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
}

TEST_F(QuicTest, ClientVerifiesTheServer) {
  ASSERT_TRUE(server_.Start());
  ASSERT_TRUE(client_.Connect("host", server_.local_port()));
  EXPECT_FALSE(client_.SslConnect());
}

TEST_F(QuicTest, RefusesAnImpossibleTarget) {
  EXPECT_FALSE(client_.Connect("", 4000));
  EXPECT_FALSE(client_.Connect("host", 0));
}

TEST_F(QuicTest, MakesOneMatchingCertificateForAll) {
  Log log;
  std::vector<std::unique_ptr<Quic::Server>> servers;
  for (int i = 0; i < 4; ++i)
    servers.push_back(std::make_unique<Quic::Server>(Record(log), 60s, directory_.path()));
  std::vector<std::future<bool>> starts;
  for (auto& server : servers)
    starts.push_back(std::async(std::launch::async, [&] { return server->Start(); }));
  for (auto& start : starts) EXPECT_TRUE(start.get());

  struct stat key = {};
  ASSERT_EQ(stat((directory_.path() + "/quic.key").c_str(), &key), 0);
  EXPECT_EQ(key.st_mode & 0777, 0600u);
  BioPtr file(BIO_new_file((directory_.path() + "/quic.cert").c_str(), "r"));
  X509Ptr certificate(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr));
  ASSERT_TRUE(certificate);
  char subject[128];
  X509_NAME_oneline(X509_get_subject_name(certificate.get()), subject, sizeof subject);
  EXPECT_STREQ(subject, "/C=US/CN=Quillmere Inc. Self CA");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory_.path()), {}), 2);
}

}  // namespace
