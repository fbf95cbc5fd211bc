#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

#include "transport/tlv.h"

/// Cuts a received byte stream into frames, however the transport split or joined them. Only a
/// frame that is still incomplete at the end of a chunk is copied.
///
/// Used by the transport's one receive thread.
class FrameCutter {
 public:
  enum class Result { More, Stopped, BadTag };

  /// `known_tags_only`: a byte that is no TLV_TAG ends the stream.
  explicit FrameCutter(bool known_tags_only) : known_tags_only_(known_tags_only) {}

  /// Calls deliver(TLV_TAG, const std::byte* payload, size_t size) for each complete frame, in
  /// order, until it returns true. After Stopped or BadTag the stream must not be cut further.
  template <typename Deliver>
  Result Cut(std::span<const std::byte> bytes, Deliver&& deliver) {
    while (!bytes.empty()) {
      const bool in_place = partial_.empty() && bytes.size() >= kTlvHeaderSize &&
                            bytes.size() >= FrameSize(bytes.data());
      std::span<const std::byte> frame;
      if (in_place) {
        frame = bytes.first(FrameSize(bytes.data()));
        bytes = bytes.subspan(frame.size());
      } else {
        bytes = Collect(bytes);
        frame = partial_;
      }
      if (known_tags_only_ && *TlvTagName(static_cast<uint8_t>(frame[0])) == 0) {
        bad_tag_ = static_cast<uint8_t>(frame[0]);
        return Result::BadTag;
      }
      if (frame.size() < kTlvHeaderSize || frame.size() < FrameSize(frame.data())) continue;
      const bool stop = deliver(static_cast<TLV_TAG>(frame[0]), frame.data() + kTlvHeaderSize,
                                frame.size() - kTlvHeaderSize);
      if (!in_place) partial_.clear();
      if (stop) return Result::Stopped;
    }
    return Result::More;
  }

  /// The one that ended the stream.
  unsigned bad_tag() const { return bad_tag_; }

 private:
  static size_t FrameSize(const std::byte* header) {
    return kTlvHeaderSize + (static_cast<size_t>(header[2]) | static_cast<size_t>(header[3]) << 8);
  }

  /// Moves bytes to the incomplete frame: its header first, then its payload. Returns the rest.
  std::span<const std::byte> Collect(std::span<const std::byte> bytes) {
    const size_t wanted =
        partial_.size() < kTlvHeaderSize ? kTlvHeaderSize : FrameSize(partial_.data());
    const size_t count = std::min(bytes.size(), wanted - partial_.size());
    partial_.reserve(wanted);
    partial_.insert(partial_.end(), bytes.begin(), bytes.begin() + count);
    return bytes.subspan(count);
  }

  const bool known_tags_only_;
  std::vector<std::byte> partial_;
  uint8_t bad_tag_ = 0;
};
