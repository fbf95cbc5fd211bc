/*
 * Checks SocketConnection against real Unix and TCP sockets: how it cuts a stream into frames,
 * which connections it refuses, what it reports at the end and how it sends. Owner writes the
 * callbacks into one text, which a test compares once OnSocketError has marked the end. Each Owner
 * is declared before its connection and so outlives it.
 */
#include "pipe/socket_connection.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>

#include "pipe/abstract_socket.h"

namespace {

/// Writes down what it is told: "type:length:body" and "error code".
class Owner : public SocketEvent {
 public:
  void OnSocketData(SocketConnection*, uint8_t type, const void* data, uint32_t length) override {
    // Null data is written as "none" but keeps its length, so "1:7:none" still shows the number.
    std::string body = data ? std::string(static_cast<const char*>(data), length) : "none";
    std::lock_guard lock(mutex_);
    events_ += std::to_string(type) + ":" + std::to_string(length) + ":" + body + " ";
  }
  void OnSocketError(SocketConnection*, int code) override {
    std::lock_guard lock(mutex_);
    events_ += "error " + std::to_string(code);
    ended_ = true;
    changed_.notify_all();
  }
  std::string EventsToTheEnd() {
    std::unique_lock lock(mutex_);
    // There is no time limit: without a call of OnSocketError the test hangs here.
    changed_.wait(lock, [this] { return ended_; });
    return events_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::string events_;
  bool ended_ = false;
};

struct Listener {
  explicit Listener(const std::string& name) : socket(NewUnixSocket()) {
    AbstractAddress address(name);
    EXPECT_EQ(bind(socket.get(), address.get(), address.size), 0);
    EXPECT_EQ(listen(socket.get(), 1), 0);
  }
  UniqueFd Accept() { return UniqueFd(accept(socket.get(), nullptr, nullptr)); }
  UniqueFd socket;
};

// Pads with x to exactly `length`, which must not be less than the prefix with the process id, as
// the subtraction is unsigned.
std::string UniqueName(size_t length) {
  std::string name = "qm-test-" + std::to_string(getpid());
  return name + std::string(length - name.size(), 'x');
}

TEST(SocketConnection, CutsTheStreamIntoFrames) {
  using namespace std::string_literals;
  // A frame is a type byte, a little-endian 32-bit length and the body. In the first case type 1
  // has no body and its 7 is passed on as the length; type 2 brings three bytes. An end inside the
  // header gives -1, one inside the body -3.
  const struct {
    std::string stream, events;
  } cases[] = {
      {"\1\7\0\0\0\2\3\0\0\0abc"s, "1:7:none 2:3:abc error -1"},
      {"\2\0\0\0\0more"s, "error -2"},
      {"\2\3\0\0\0ab"s, "error -3"},
      {"\2\xFF\xFF\xFF\xFFx"s, "error -3"},
      {"\2\3"s, "error -1"},
  };
  for (const auto& test : cases) {
    Listener listener(UniqueName(kLongestAbstractName));
    Owner owner;
    SocketConnection connection;
    ASSERT_TRUE(
        connection.ConnectAbstract(&owner, UniqueName(kLongestAbstractName), 0, 5, geteuid()));
    {
      // Closing this end with the block ends the stream; a case such as the cut-off header gets no
      // error before that.
      UniqueFd program = listener.Accept();
      ASSERT_EQ(write(program.get(), test.stream.data(), test.stream.size()),
                static_cast<ssize_t>(test.stream.size()));
    }
    EXPECT_EQ(owner.EventsToTheEnd(), test.events);
  }
}

TEST(SocketConnection, RefusesBadNamesAndMayTryAgain) {
  Owner owner;
  SocketConnection connection;
  EXPECT_FALSE(connection.ConnectAbstract(nullptr, "x", 0, 5, geteuid()));
  EXPECT_FALSE(connection.ConnectAbstract(&owner, "", 0, 5, geteuid()));
  EXPECT_FALSE(
      connection.ConnectAbstract(&owner, UniqueName(kLongestAbstractName + 1), 0, 5, geteuid()));
  EXPECT_FALSE(
      connection.ConnectAbstract(&owner, UniqueName(50), 0, 5, geteuid()));  // nobody listens
  Listener listener(UniqueName(50));
  EXPECT_FALSE(connection.ConnectAbstract(&owner, UniqueName(50), 0, 5, geteuid() + 1));
  EXPECT_TRUE(connection.ConnectAbstract(&owner, UniqueName(50), 0, 5, geteuid()));
  EXPECT_FALSE(connection.ConnectAbstract(&owner, UniqueName(50), 0, 5, geteuid()));
  connection.Close();
  // The exact text also shows that the refused attempts above reported nothing to the owner.
  EXPECT_EQ(owner.EventsToTheEnd(), "error -1");
  EXPECT_FALSE(connection.Send("x", 1, 0));
}

TEST(SocketConnection, SpeaksOverTcpAndOverASocketThatItIsGiven) {
  const UniqueFd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // The port stays 0, so bind picks a free one, which getsockname then reads.
  sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
  const uint16_t port = ntohs(address.sin_port);
  Owner client, server;
  SocketConnection connected, attached;
  EXPECT_FALSE(connected.Connect(&client, "localhost", port, 0, 5)) << "nobody listens";
  ASSERT_EQ(listen(listener.get(), 1), 0);
  ASSERT_TRUE(connected.Connect(&client, "localhost", port, 0, 5));
  ASSERT_TRUE(attached.Attach(&server, accept(listener.get(), nullptr, nullptr), true, 0, 5));
  // The caller supplies the whole frame: type 2, length 1 and one letter make 6 bytes.
  EXPECT_TRUE(connected.Send("\2\1\0\0\0a", 6, 0));
  EXPECT_TRUE(attached.Send("\2\1\0\0\0b", 6, 0));
  attached.Close();
  EXPECT_EQ(client.EventsToTheEnd(), "2:1:b error -1");
}

TEST(SocketConnection, SendsMoreThanTheSocketHolds) {
  Listener listener(UniqueName(50));
  Owner owner;
  SocketConnection connection;
  ASSERT_TRUE(connection.ConnectAbstract(&owner, UniqueName(50), 0, 5, geteuid()));
  UniqueFd program = listener.Accept();
  std::string data(5 << 20, 'x');
  // 5 MiB is more than the socket takes unread, so Send needs its own thread while this one reads.
  std::thread sender([&] { EXPECT_TRUE(connection.Send(data.data(), data.size(), 0)); });
  std::string received(data.size(), '\0');
  EXPECT_EQ(recv(program.get(), received.data(), received.size(), MSG_WAITALL),
            static_cast<ssize_t>(data.size()));
  sender.join();
  EXPECT_EQ(received, data);
}

}  // namespace
