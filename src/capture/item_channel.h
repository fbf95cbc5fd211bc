#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

/// A session's data channel, as those see it who only send small item files.
struct ItemChannel {
  uint32_t features = 0;  // the session's FeatureOptions
  /// Queues an item file, which then belongs to the channel. `progress` (may be null) reads
  /// 100 once all of it was sent.
  std::function<void(const std::string& path, std::shared_ptr<std::atomic<uint8_t>> progress)> push;
};

enum ItemFileKind : uint32_t { ITEM_MONITORS = 0xF8, ITEM_CURSOR = 0xFF };

/// Writes an item into a new file of the runtime directory:
///
///   "1.0.0.0" and NUL | kind (u32 LE) | 0 (4 bytes) | payload size (u32 LE) | 0 (44 bytes)
///   | 0 (8 bytes, left out when file transfer 2 was negotiated) | payload
///
/// Returns its path; empty, and nothing is left behind, when it could not be written.
std::string WriteItemFile(const char* name, ItemFileKind kind, bool omit_zero_block,
                          std::string_view payload);
