/*
 * Checks how streams built from another stream share its transport: they keep the one that was
 * current when they were built, and closing is left to the owner. Bytes go in through a stream,
 * and the far end of a MemoryLink pair shows which transport took them. A stream without any
 * transport is tried last.
 */
#include "transport/socket_stream_virtual.h"

#include <gtest/gtest.h>

#include <future>
#include <string>

#include "transport/testing/memory_link.h"

namespace {

// Asks with timeout 0, so the bytes must be queued before the call. An empty queue and a closed
// link both give "".
std::string Received(TlvLink& link, TLV_TAG tag) {
  char buffer[64];
  const ssize_t count = link.recv_tlv(tag, buffer, sizeof buffer, 0);
  return count > 0 ? std::string(buffer, count) : "";
}

TEST(SocketStreamVirtual, CopiesMadeAfterTheSwitchUseTheTunnel) {
  auto [relay, relay_viewer] = MemoryLink::Make();
  auto [tunnel, tunnel_viewer] = MemoryLink::Make();
  auto first = std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, relay, true);
  socket_stream_virtual before(TLV_VIDEO1, first, false);
  EXPECT_EQ(first->connection_type(), ConnectionType::Relay);

  first->SwitchToTunnel(tunnel, ConnectionType::QuicDirect);
  socket_stream_virtual after(TLV_VIDEO1, first, false);
  EXPECT_EQ(before.send("old", 3), 3);
  EXPECT_EQ(after.send("new", 3), 3);
  EXPECT_EQ(Received(*relay_viewer, TLV_VIDEO1), "old");
  EXPECT_EQ(Received(*tunnel_viewer, TLV_VIDEO1), "new");
  EXPECT_EQ(after.connection_type(), ConnectionType::QuicDirect);
  EXPECT_EQ(after.relay_connection(), relay);
}

TEST(SocketStreamVirtual, OnlyTheOwnerClosesAndThatWakesReaders) {
  auto [relay, viewer] = MemoryLink::Make();
  auto owner = std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, relay, true);
  socket_stream_virtual copy(TLV_CONTROL, owner, false);
  copy.close();
  EXPECT_TRUE(owner->connected());

  auto reader = std::async(std::launch::async, [&] {
    char buffer[8];
    return copy.recv(buffer, sizeof buffer, -1);
  });
  // The reader may be waiting by now or not have begun: a link closed during the wait gives 0, one
  // closed before it gives -1, so both pass.
  owner->close();
  EXPECT_LE(reader.get(), 0);
  char byte;
  EXPECT_EQ(copy.recv(&byte, 1, -1), -1);
  EXPECT_EQ(copy.send("x", 1), -1);
}

TEST(SocketStreamVirtual, WithoutATransportEverythingFails) {
  socket_stream_virtual stream(TLV_CONTROL, std::shared_ptr<socket_stream_virtual>(), true);
  char byte;
  EXPECT_FALSE(stream.connected());
  EXPECT_EQ(stream.send("x", 1), -1);
  EXPECT_EQ(stream.recv(&byte, 1, -1), -1);
  EXPECT_EQ(stream.tlv_size(TLV_CONTROL), -1);
  stream.close();
}

}  // namespace
