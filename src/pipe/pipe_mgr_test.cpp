#include "pipe/pipe_mgr.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>
#include <thread>

#include "base/byte_reader.h"
#include "pipe/pipe_table.h"

namespace {

using namespace std::chrono_literals;

struct SocketPair {
  SocketPair() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    service.reset(ends[0]);
    program.reset(ends[1]);
  }
  UniqueFd service, program;
};

std::shared_ptr<PipeMgr> StartPipe(UniqueFd socket, PipeMgr::Handler handler) {
  auto pipe = std::make_shared<PipeMgr>(PIPE_GUI, std::move(socket), ucred{}, std::move(handler));
  pipe->Init(0);
  EXPECT_EQ(pipe->Start(), 0);
  return pipe;
}

void Ignore(PIPE_TYPE, int, int, const char*, size_t) {}

TEST(PipeMgr, KeepsMessagesOfSeveralSendersWhole) {
  constexpr int kSenders = 4, kMessages = 50;
  constexpr size_t kSize = 70000;  // more than the socket takes at once
  SocketPair sockets;
  auto pipe = StartPipe(std::move(sockets.service), Ignore);
  std::vector<std::jthread> senders;
  for (int sender = 0; sender < kSenders; ++sender)
    senders.emplace_back([&, sender] {
      std::string data(kSize, static_cast<char>('a' + sender));
      for (int i = 0; i < kMessages; ++i)
        EXPECT_EQ(pipe->Send(sender, i, data), PipeMgr::Sent::kAll);
    });

  for (int i = 0; i < kSenders * kMessages; ++i) {
    std::string bytes(kPipeHeaderSize + kSize, '\0');
    ASSERT_EQ(recv(sockets.program.get(), bytes.data(), bytes.size(), MSG_WAITALL),
              static_cast<ssize_t>(bytes.size()));
    ByteReader header(bytes.data(), bytes.size());
    ASSERT_EQ(header.U32Le(), kPipeMagic);
    char letter = static_cast<char>('a' + header.U32Le());
    ASSERT_EQ(bytes.find_first_not_of(letter, kPipeHeaderSize), std::string::npos);
  }
}

TEST(PipeMgr, GivesUpOnAProgramThatDoesNotRead) {
  SocketPair sockets;
  auto pipe = StartPipe(std::move(sockets.service), Ignore);
  std::string data(kLargestPipeData, 'x');
  auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(pipe->Send(1, 0, data), PipeMgr::Sent::kNoData);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
  EXPECT_EQ(pipe->Send(1, 0, ""), PipeMgr::Sent::kNoHeader);
}

TEST(PipeMgr, HandlerMayStopItsOwnPipe) {
  SocketPair sockets;
  std::promise<void> handled;
  g_PipeMgrs.Set(PIPE_GUI, StartPipe(std::move(sockets.service), [&](auto...) {
                   g_PipeMgrs.Stop(PIPE_GUI);
                   handled.set_value();
                 }));
  std::string message;
  for (uint32_t field : {kPipeMagic, 6u, 0u, 0u}) PutLe(message, field, 4);
  ASSERT_EQ(send(sockets.program.get(), message.data(), message.size(), 0), 16);
  handled.get_future().wait();
  EXPECT_FALSE(g_PipeMgrs.IsRunning(PIPE_GUI));
  EXPECT_FALSE(g_PipeMgrs.Send(PIPE_GUI, 1));

  char byte;  // the program sees the end only when the pipe goes
  EXPECT_LT(recv(sockets.program.get(), &byte, 1, MSG_DONTWAIT), 0);
  g_PipeMgrs.Drop(PIPE_GUI);
  EXPECT_EQ(recv(sockets.program.get(), &byte, 1, 0), 0);
}

}  // namespace
