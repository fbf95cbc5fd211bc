/*
 * Tests the queues from both sides: bytes joined for each tag, packets kept apart, waits that end
 * by data, time or Cancel, and the limit on what may be queued. Where a test must show that a wait
 * goes on, it runs the wait in std::async and looks at the future for 50 ms.
 */
#include "transport/tlv_buffers.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <future>
#include <string>
#include <thread>
#include <vector>

namespace {

std::string Read(TlvBuffers& buffers, TLV_TAG tag, size_t size, int timeout = 0,
                 bool peek = false) {
  std::string out(size, '\0');
  out.resize(buffers.Read(tag, out.data(), size, true, peek, timeout));
  return out;
}

TEST(TlvBuffers, JoinsPayloadsIntoOneStreamForEachTag) {
  TlvBuffers buffers;
  buffers.Write(TLV_CONTROL, "hello ", 6);
  buffers.Write(TLV_MIC, "other", 5);
  buffers.Write(TLV_CONTROL, "world", 5);

  EXPECT_EQ(Read(buffers, TLV_CONTROL, 64, 0, true), "hello world");
  EXPECT_EQ(Read(buffers, TLV_CONTROL, 8), "hello wo");
  // The wait of -1 does not apply, since the queue is not empty: the read gives 0 at once and
  // leaves the three bytes.
  char exact[4];
  EXPECT_EQ(buffers.Read(TLV_CONTROL, exact, 4, false, false, -1), 0u);  // only three are there
  EXPECT_EQ(Read(buffers, TLV_CONTROL, 64), "rld");
  EXPECT_EQ(buffers.Size(TLV_CONTROL), 0u);
  EXPECT_EQ(Read(buffers, TLV_MIC, 64), "other");
}

TEST(TlvBuffers, KeepsPacketsOfSoundApart) {
  TlvBuffers buffers;
  for (const char* packet : {"first", "second", "third"})
    buffers.Write(TLV_MIC, packet, strlen(packet));
  EXPECT_EQ(Read(buffers, TLV_MIC, 64), "first");
  EXPECT_EQ(Read(buffers, TLV_MIC, 3), "sec");
  EXPECT_EQ(Read(buffers, TLV_MIC, 64), "ond");
  EXPECT_EQ(Read(buffers, TLV_MIC, 64), "third");
}

TEST(TlvBuffers, KeepsEveryByteWhileItsBlockGrowsAndMoves) {
  TlvBuffers buffers;
  std::string sent, received;
  for (int i = 0; i < 3000; ++i) {
    // Records outrun reads, so the backlog grows. Both ways of making room occur: the eleventh
    // record, 11 bytes, finds 9 left at the end of the 64-byte block, but 33 bytes before were
    // read, so the queued 22 move to the front.
    std::string record(1 + i % 97, static_cast<char>('a' + i % 26));
    buffers.Write(TLV_VIDEO1, record.data(), record.size());
    sent += record;
    if (i % 3) received += Read(buffers, TLV_VIDEO1, 1 + i % 61);
  }
  received += Read(buffers, TLV_VIDEO1, sent.size());
  EXPECT_EQ(received, sent);
}

TEST(TlvBuffers, ReaderWaitsForItsTagOnly) {
  TlvBuffers buffers;
  auto reader = std::async(std::launch::async, [&] { return Read(buffers, TLV_FILE, 10, -1); });
  buffers.Write(TLV_CONTROL, "x", 1);
  EXPECT_EQ(reader.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  buffers.Write(TLV_FILE, "data", 4);
  EXPECT_EQ(reader.get(), "data");
}

TEST(TlvBuffers, TimeLimitEndsAnEmptyWait) {
  TlvBuffers buffers;
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Read(buffers, TLV_FILE, 10, 1), "");
  // A little less than the second asked for, which leaves some slack.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(990));
}

TEST(TlvBuffers, CancelWakesAllReadersForGoodAndKeepsQueuedBytes) {
  TlvBuffers buffers;
  std::vector<std::future<std::string>> readers;
  // Two readers share TLV_FILE, so waking one of them would not do. Those that start after Cancel
  // see its flag and give up too.
  for (TLV_TAG tag : {TLV_FILE, TLV_FILE, TLV_CONTROL, TLV_MIC})
    readers.push_back(
        std::async(std::launch::async, [&buffers, tag] { return Read(buffers, tag, 10, -1); }));
  buffers.Cancel();
  for (auto& reader : readers) EXPECT_EQ(reader.get(), "");

  EXPECT_EQ(Read(buffers, TLV_FILE, 10, -1), "");
  buffers.Write(TLV_FILE, "late", 4);
  EXPECT_EQ(Read(buffers, TLV_FILE, 10, -1), "late");
}

TEST(TlvBuffers, StrangersHaveLittleRoom) {
  TlvBuffers buffers;
  size_t packets = 0;
  // With an 8-byte size_t each packet counts 9 bytes against the limit of 1048576, so the loop
  // ends after 116509 packets.
  for (; buffers.HasRoom(); ++packets) buffers.Write(TLV_MIC, "x", 1);
  EXPECT_LT(packets, 150000u);  // each takes more than its byte
  EXPECT_GT(packets, 50000u);
  auto receiver = std::async(std::launch::async, [&] { return buffers.WaitForRoom(); });
  EXPECT_EQ(receiver.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  buffers.Admit();
  EXPECT_TRUE(receiver.get());
  while (!Read(buffers, TLV_MIC, 64).empty()) --packets;
  EXPECT_EQ(packets, 0u);
  EXPECT_FALSE(buffers.HasRoom((64 << 20) + 1));
  EXPECT_TRUE(buffers.HasRoom(64 << 20));  // all was given back
}

TEST(TlvBuffers, ReceiverPausesUntilReadersCatchUp) {
  TlvBuffers buffers;
  buffers.Admit();
  const std::string chunk(65535, 'x');
  // 65535 goes 1024 times into 67108864 with a rest, so 1025 chunks are written and the last one
  // crosses the limit. Taking two brings the total back below it.
  for (size_t queued = 0; queued < (64u << 20); queued += chunk.size()) {
    ASSERT_TRUE(buffers.WaitForRoom());
    buffers.Write(TLV_FILE, chunk.data(), chunk.size());
  }
  auto receiver = std::async(std::launch::async, [&] { return buffers.WaitForRoom(); });
  EXPECT_EQ(receiver.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  Read(buffers, TLV_FILE, 2 * chunk.size());
  EXPECT_TRUE(receiver.get());
}

}  // namespace
