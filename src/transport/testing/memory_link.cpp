/*
 * Joins two ends through one shared Wire with two queues, each end reading the queue that the
 * other writes. Closing sets a flag for both ends and cancels both queues, so a reader waiting at
 * either end wakes.
 */
#include "transport/testing/memory_link.h"

MemoryLink::Pair MemoryLink::Make() {
  auto wire = std::make_shared<Wire>();
  // The constructor is private, so std::make_shared could not call it.
  return {std::shared_ptr<MemoryLink>(new MemoryLink(wire, 0)),
          std::shared_ptr<MemoryLink>(new MemoryLink(wire, 1))};
}

MemoryLink::~MemoryLink() { MemoryLink::Close(); }

void MemoryLink::Close() {
  wire_->closed = true;
  in_.Cancel();
  out_.Cancel();
}

ssize_t MemoryLink::SendTlvData(TLV_TAG tag, const void* data, size_t size) {
  if (!IsConnected() || !data || size == 0 || size > kTlvMaxPayload) return -1;
  out_.Write(tag, data, size);
  return static_cast<ssize_t>(size);
}

ssize_t MemoryLink::recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) {
  // After closing, bytes still queued are out of reach.
  if (!IsConnected() || !buffer || size == 0) return -1;
  return static_cast<ssize_t>(in_.Read(tag, buffer, size, true, false, timeout));
}

ssize_t MemoryLink::peek_tlv(TLV_TAG tag, void* buffer, size_t size) {
  if (!IsConnected() || !buffer || size == 0) return -1;
  return static_cast<ssize_t>(in_.Read(tag, buffer, size, true, true, 0));
}

ssize_t MemoryLink::tlv_size(TLV_TAG tag) {
  return IsConnected() ? static_cast<ssize_t>(in_.Size(tag)) : -1;
}
