#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>

#include "transport/tlv.h"
#include "transport/tlv_link.h"

/// The received bytes of one transport, one queue for each tag.
///
/// The transport's receive thread appends; any number of readers wait, each on its own tag.
/// Cancel wakes them all for good. All waits also end when the thread is interrupted.
class TlvBuffers {
 public:
  TlvBuffers();
  ~TlvBuffers();

  void Write(TLV_TAG tag, const void* data, size_t size);
  /// Copies up to `size` queued bytes and takes them, unless `peek`. While the queue is empty it
  /// waits `timeout` seconds (0: not at all, -1: without limit). Without `allow_partial` it
  /// gives `size` bytes or none. 0: nothing was read. Never more than one packet of TLV_MIC.
  size_t Read(TLV_TAG tag, void* buffer, size_t size, bool allow_partial, bool peek, int timeout);
  size_t Size(TLV_TAG tag);
  void Cancel();

  /// For the receive thread, before it reads on: false while the readers are far behind, so that
  /// a peer cannot fill the memory. `held`: what the thread itself has of the peer's bytes.
  bool HasRoom(size_t held = 0) const { return queued_ + held <= most_queued_; }
  /// Waits for that. False when the readers did not catch up within 60 s.
  bool WaitForRoom();
  /// See TlvLink::Admit.
  void Admit(size_t room = TlvLink::kUsualRoom);

 private:
  static constexpr size_t kMostOfStrangers = 1 << 20;

  struct Queue;
  Queue& Get(TLV_TAG tag);
  void Taken(size_t size);

  std::atomic<bool> cancelled_ = false;
  std::mutex table_mutex_;  // guards queues_; a queue once made stays
  std::array<std::unique_ptr<Queue>, 256> queues_;

  std::atomic<size_t> most_queued_ = kMostOfStrangers;
  std::atomic<size_t> queued_ = 0;  // bytes in all queues, and what keeps packets apart
  std::mutex room_mutex_;           // makes the wait for queued_ to sink race-free
  std::condition_variable room_;
};
