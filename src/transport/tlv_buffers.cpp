/*
 * Keeps received bytes in one growing block for each tag and hands them to waiting readers. Write
 * appends under the queue's mutex and wakes a reader; Read copies from the front and passes what
 * it freed to Taken, which wakes a receive thread held in WaitForRoom once the total sinks to the
 * limit. Write itself refuses nothing for lack of room, so the receive thread has to ask first.
 */
#include "transport/tlv_buffers.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <deque>

#include "base/base_thread.h"
#include "base/logger.h"

namespace {

using std::chrono::steady_clock;

// How often a wait looks at the thread's interrupt flag.
constexpr auto kInterruptPeriod = std::chrono::milliseconds(250);
constexpr auto kMaxStall = std::chrono::seconds(60);

// A queue's memory grows in these steps, which suit the records of its channel.
size_t GrowthStep(TLV_TAG tag) {
  switch (tag) {
    case TLV_ZEPAMSG:
      return 2048;
    case TLV_CONTROL:
      return 128;
    case TLV_VIDEO1:
    case TLV_VIDEO2:
      return 64;
    case TLV_CMD_C2S:
      return 256;
    case TLV_FILE:
      return 1 << 20;
    default:
      return 4096;
  }
}

}  // namespace

/// One contiguous block; the queued bytes lie between read and write.
struct TlvBuffers::Queue {
  explicit Queue(TLV_TAG tag) : step(GrowthStep(tag)), keeps_packets(tag == TLV_MIC) {}

  size_t size() const { return write - read; }
  /// How much a reader may take at once.
  size_t next() const { return packets.empty() ? size() : packets.front(); }

  /// This and Drop return by how many bytes the queue changes.
  size_t Append(const void* data, size_t count) {
    if (capacity - write < count) MakeRoom(count);
    std::memcpy(block.get() + write, data, count);
    write += count;
    if (!keeps_packets) return count;
    packets.push_back(count);
    return count + sizeof count;
  }

  void MakeRoom(size_t count) {
    const size_t queued = size();
    // Enough space in all, though not at the end: the bytes already read at the front are
    // overwritten. The ranges may overlap, hence memmove.
    if (capacity - queued >= count) {
      std::memmove(block.get(), block.get() + read, queued);
    } else {
      // At least doubling keeps copies rare, and the result is rounded up to whole steps. With
      // step 128, 200 bytes queued and 100 to come: max(300, 400) is 400, which becomes 512.
      const size_t needed = std::max(queued + count, 2 * queued);
      capacity = (needed + step - 1) / step * step;
      std::unique_ptr<std::byte[]> larger(new std::byte[capacity]);
      if (queued > 0) std::memcpy(larger.get(), block.get() + read, queued);
      block = std::move(larger);
    }
    read = 0;
    write = queued;
  }

  size_t Drop(size_t count) {
    read += count;
    if (read == write) read = write = 0;
    // A packet read in part stays at the front with its rest; its size entry is given back only
    // with its last byte. Read never takes more than next(), so the subtraction cannot go below
    // zero.
    if (packets.empty() || (packets.front() -= count) > 0) return count;
    packets.pop_front();
    return count + sizeof count;
  }

  const size_t step;
  const bool keeps_packets;
  std::mutex mutex;  // guards everything below
  std::condition_variable arrived;
  std::unique_ptr<std::byte[]> block;
  size_t capacity = 0;
  size_t read = 0;
  size_t write = 0;
  std::deque<size_t> packets;  // their sizes, where packets are kept apart
};

TlvBuffers::TlvBuffers() {
  // What every viewer sends; other tags get their queue, with a log line, when they are used.
  for (TLV_TAG tag : {TLV_ZEPAMSG, TLV_CONTROL, TLV_VIDEO1, TLV_CMD_C2S, TLV_DATA_C2S, TLV_FILE}) {
    queues_[tag] = std::make_unique<Queue>(tag);
  }
}

TlvBuffers::~TlvBuffers() = default;

TlvBuffers::Queue& TlvBuffers::Get(TLV_TAG tag) {
  std::lock_guard lock(table_mutex_);
  auto& queue = queues_[static_cast<uint8_t>(tag)];
  if (!queue) {
    LogError(LOG_OBJ, "[{}] Creating {} buffer", "TlvBuffers", TlvTagName(tag));
    queue = std::make_unique<Queue>(tag);
  }
  return *queue;
}

size_t TlvBuffers::Size(TLV_TAG tag) {
  Queue& queue = Get(tag);
  std::lock_guard lock(queue.mutex);
  return queue.size();
}

void TlvBuffers::Write(TLV_TAG tag, const void* data, size_t size) {
  if (!data || size == 0) return;
  Queue& queue = Get(tag);
  std::lock_guard lock(queue.mutex);
  // Counted while the queue is locked: a reader could otherwise subtract these bytes before they
  // were added, and the unsigned total would wrap.
  queued_ += queue.Append(data, size);
  queue.arrived.notify_one();
}

size_t TlvBuffers::Read(TLV_TAG tag, void* buffer, size_t size, bool allow_partial, bool peek,
                        int timeout) {
  if (!buffer || size == 0) return 0;
  Queue& queue = Get(tag);
  std::unique_lock lock(queue.mutex);
  if (queue.size() == 0 && timeout != 0) {
    const auto deadline = timeout == -1
                              ? steady_clock::time_point::max()
                              : steady_clock::now() + std::chrono::seconds(uint32_t(timeout));
    while (queue.size() == 0 && steady_clock::now() < deadline) {
      // Looked at only while the queue is empty, so bytes that are already queued can still be
      // read after Cancel.
      if (cancelled_ || ThreadInterrupted()) {
        LogError(LOG_OBJ, "[{}] Read canceled: {}", "TlvBuffers", TlvTagName(tag));
        break;
      }
      queue.arrived.wait_until(lock, std::min(deadline, steady_clock::now() + kInterruptPeriod));
    }
  }
  if (queue.size() < size && !allow_partial) return 0;
  size = std::min(size, queue.next());
  if (size == 0) return 0;
  std::memcpy(buffer, queue.block.get() + queue.read, size);
  if (!peek) {
    const size_t freed = queue.Drop(size);
    lock.unlock();
    Taken(freed);
  }
  return size;
}

void TlvBuffers::Taken(size_t size) {
  const size_t before = queued_.fetch_sub(size);
  // Only the step from above the limit to within it needs a wake-up. With a limit of 100, going
  // from 120 to 90 notifies; 90 to 60 and 150 to 120 do not.
  if (before <= most_queued_ || before - size > most_queued_) return;
  std::lock_guard lock(room_mutex_);
  room_.notify_all();
}

bool TlvBuffers::WaitForRoom() {
  if (HasRoom()) return true;
  std::unique_lock lock(room_mutex_);
  return room_.wait_for(lock, kMaxStall, [this] { return HasRoom() || cancelled_; });
}

void TlvBuffers::Admit(size_t room) {
  most_queued_ = room;
  std::lock_guard lock(room_mutex_);
  room_.notify_all();
}

void TlvBuffers::Cancel() {
  // Set before the locks are taken: a reader checks it under its queue's mutex, so it either sees
  // the flag or is already waiting when notified.
  cancelled_ = true;
  std::lock_guard lock(table_mutex_);
  for (auto& queue : queues_) {
    if (!queue) continue;
    std::lock_guard queue_lock(queue->mutex);
    queue->arrived.notify_all();
  }
  std::lock_guard room_lock(room_mutex_);
  room_.notify_all();
}
