#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <utility>

#include "base/byte_reader.h"
#include "pipe/pipe_table.h"

/// A local program that is connected to its pipe.
class TestProgram {
 public:
  struct Message {
    int type = -1;
    int cmd_id = 0;
    std::string text;

    bool operator==(const Message&) const = default;
    friend void PrintTo(const Message& message, std::ostream* out) {
      *out << message.type << " " << message.cmd_id << " " << testing::PrintToString(message.text);
    }
  };

  explicit TestProgram(
      PIPE_TYPE type, PipeMgr::Handler on_message = [](auto...) {}, const ucred& peer = {})
      : type_(type) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    socket_.reset(ends[1]);
    const timeval limit = {.tv_sec = 10};
    setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    auto pipe = std::make_shared<PipeMgr>(type, UniqueFd(ends[0]), peer, std::move(on_message));
    pipe->Init(0);
    g_PipeMgrs.Set(type, pipe);
    pipe->Start();
  }
  ~TestProgram() { g_PipeMgrs.Drop(type_); }

  /// The next message of the service; one of type -1 when none comes within 10 s.
  Message Receive() {
    char header[kPipeHeaderSize] = {};
    // With a limit, any signal of the process cuts the wait off.
    const ssize_t size =
        TEMP_FAILURE_RETRY(recv(socket_.get(), header, sizeof header, MSG_WAITALL));
    if (size != ssize_t(sizeof header)) return {};
    ByteReader reader(header, sizeof header);
    reader.Skip(4);
    Message message;
    message.type = static_cast<int>(reader.U32Le());
    message.cmd_id = static_cast<int>(reader.U32Le());
    message.text.resize(reader.U32Le());
    if (!message.text.empty())  // or it would wait for the next message
      recv(socket_.get(), message.text.data(), message.text.size(), MSG_WAITALL);
    return message;
  }
  /// The same, past all of other types.
  Message Receive(int type) {
    Message message = Receive();
    while (message.type != type && message.type != -1) message = Receive();
    return message;
  }

 private:
  const PIPE_TYPE type_;
  UniqueFd socket_;
};
