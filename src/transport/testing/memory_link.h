#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "transport/tlv_buffers.h"
#include "transport/tlv_link.h"

/// One end of a transport in memory, for tests: what one end sends, the other receives. Closing
/// an end, or dropping it, closes both.
class MemoryLink : public TlvLink {
 public:
  using Pair = std::pair<std::shared_ptr<MemoryLink>, std::shared_ptr<MemoryLink>>;
  /// The host's end and the viewer's.
  static Pair Make();
  ~MemoryLink() override;

  bool IsConnected() const override { return !wire_->closed; }
  void Close() override;
  ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) override;
  ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) override;
  ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size) override;
  ssize_t tlv_size(TLV_TAG tag) override;

 private:
  struct Wire {
    std::atomic<bool> closed = false;
    TlvBuffers queues[2];
  };

  MemoryLink(std::shared_ptr<Wire> wire, int end)
      : wire_(std::move(wire)), in_(wire_->queues[end]), out_(wire_->queues[1 - end]) {}

  const std::shared_ptr<Wire> wire_;
  TlvBuffers& in_;
  TlvBuffers& out_;
};
