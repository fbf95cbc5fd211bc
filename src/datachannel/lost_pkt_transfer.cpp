#include "datachannel/lost_pkt_transfer.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kJoinLimit = 1000;  // ms
constexpr size_t kLongestRound = 4096;
// Packets behind the last one may be lost, or not sent yet: only the next few are asked for.
constexpr uint32_t kLookAhead = 64;

}  // namespace

std::vector<uint32_t> ListPackets(const PacketSet& packets, size_t limit) {
  std::vector<uint32_t> list;
  for (const auto& range : packets)
    for (uint64_t i = boost::icl::first(range); i <= boost::icl::last(range); ++i) {
      if (list.size() == limit) return list;
      list.push_back(static_cast<uint32_t>(i));
    }
  return list;
}

CLostPktTransfer::CLostPktTransfer(std::shared_ptr<socket_stream_virtual> stream,
                                   std::chrono::milliseconds pause)
    : stream_(std::move(stream)), pause_(pause) {
  Init(0);
}

CLostPktTransfer::~CLostPktTransfer() { Finish(); }

void CLostPktTransfer::Begin(const DataChannelPacket& info, uint32_t count) {
  const bool odd_request = info.type() == PACKET_ITEM || info.type() == PACKET_FILE_ITEM_ODD;
  request_.set_channel(info.channel());
  request_.set_type(odd_request ? PACKET_LOST_1 : PACKET_LOST_0);
  request_.set_sub_code(SUBCODE_LOST);
  request_.set_timestamp(info.timestamp());
  request_.set_data_size(0);
  {
    std::lock_guard lock(mutex_);
    count_ = count;
    last_round_ = Clock::now();
  }
  if (count > 1) Start();
}

void CLostPktTransfer::OnPacket(uint32_t index, bool kept) {
  std::lock_guard lock(mutex_);
  if (index > highest_) {
    if (index > highest_ + 1) missing_ += PacketSet::interval_type::closed(highest_ + 1, index - 1);
    highest_ = index;
    if (!kept) missing_ += index;
  } else if (kept) {
    missing_ -= index;
  }
  CheckTimer(true);
}

bool CLostPktTransfer::complete() {
  std::lock_guard lock(mutex_);
  return highest_ == count_ && missing_.empty();
}

PacketSet CLostPktTransfer::missing() {
  std::lock_guard lock(mutex_);
  return missing_;
}

void CLostPktTransfer::Finish() {
  Stop();
  {
    std::lock_guard lock(mutex_);  // the thread waits, or has yet to look at the stop flag
    changed_.notify_all();
  }
  Join(kJoinLimit);
}

bool CLostPktTransfer::CheckTimer(bool restart) {
  const auto now = Clock::now();
  const bool due = !restart && now - last_round_ >= pause_;
  if (restart || due) last_round_ = now;
  return due;
}

std::vector<uint32_t> CLostPktTransfer::NextRound() const {
  std::vector<uint32_t> round = ListPackets(missing_, kLongestRound);
  const uint32_t behind = std::min(kLookAhead, count_ - highest_);
  for (uint32_t i = 1; i <= behind; ++i) round.push_back(highest_ + i);
  return round;
}

void CLostPktTransfer::Run() {
  SetThreadName("LostPktXfer");
  std::unique_lock lock(mutex_);
  while (!stop_requested()) {
    if (!CheckTimer(false)) {
      changed_.wait_until(lock, last_round_ + pause_);
      continue;
    }
    const std::vector<uint32_t> round = NextRound();
    lock.unlock();
    for (const uint32_t index : round) {
      if (stop_requested()) return;
      request_.set_packet_index(index);
      request_.UpdateChecksum();
      if (!stream_ || stream_->send(request_.bytes().data(), DataChannelPacket::kSize) < 0) return;
    }
    lock.lock();
  }
}
