#pragma once

#include <boost/icl/interval_set.hpp>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "base/base_thread.h"
#include "datachannel/data_channel_packet.h"
#include "transport/socket_stream_virtual.h"

/// Packet indices, kept as ranges: a peer can leave out billions at once.
using PacketSet = boost::icl::interval_set<uint32_t>;
/// Its members in ascending order, at most `limit`.
std::vector<uint32_t> ListPackets(const PacketSet& packets, size_t limit);

/// What an incoming item still lacks, and the thread that asks its sender for it whenever
/// nothing has come for a while.
class CLostPktTransfer : public CBaseThread {
 public:
  CLostPktTransfer(std::shared_ptr<socket_stream_virtual> stream, std::chrono::milliseconds pause);
  ~CLostPktTransfer() override;

  /// The item was announced with `info` and has `count` packets.
  void Begin(const DataChannelPacket& info, uint32_t count);
  /// A packet came; when it could not be kept it is still missing.
  void OnPacket(uint32_t index, bool kept);
  bool complete();
  /// Ends the thread.
  void Finish();

  PacketSet missing();

 private:
  using Clock = std::chrono::steady_clock;

  void Run() override;
  /// True when a round of requests is due. `restart`: the sender is alive, wait anew.
  bool CheckTimer(bool restart);
  std::vector<uint32_t> NextRound() const;

  const std::shared_ptr<socket_stream_virtual> stream_;
  const std::chrono::milliseconds pause_;
  DataChannelPacket request_;  // the thread's own once it runs

  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  PacketSet missing_;     // gaps below highest_
  uint32_t highest_ = 1;  // index of the last packet taken
  uint32_t count_ = 1;
  Clock::time_point last_round_;
};
