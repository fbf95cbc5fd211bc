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
  /// Tells the viewer the name of the print item that is pushed next.
  std::function<void(const std::string& name)> announce_print;
};

/// What an item file holds.
enum ItemFileKind : uint32_t {
  ITEM_PLACES = 0,  // of the file browser, like the next two
  ITEM_FOLDER = 2,
  ITEM_SESSION_INFO = 0xF6,
  ITEM_DRAG_DROP = 0xF7,
  ITEM_MONITORS = 0xF8,
  ITEM_CHAT = 0xFA,
  ITEM_PRINT = 0xFB,
  ITEM_DRAG_DROP_2 = 0xFC,
  ITEM_CLIPBOARD = 0xFD,
  ITEM_ICONS = 0xFE,
  ITEM_CURSOR = 0xFF,
  ITEM_DRAG_DROP_3 = 0x100,
  ITEM_DRAG_DROP_4 = 0x101,
  ITEM_DRAG_DROP_5 = 0x102,  // only to the viewer
  ITEM_UNKNOWN = 0xFFFF,     // the file cannot be read
};

constexpr size_t kItemHeaderSize = 64;

/// The first bytes of every item file:
///
///   "1.0.0.0" and NUL | kind (u32 LE) | 0 (4 bytes) | length (u32 LE) | 0 (44 bytes)
///
/// What `length` counts depends on the kind: the payload for most, the file size for some.
std::string ItemHeader(ItemFileKind kind, uint32_t length);

/// Writes an item into a new file of the runtime directory: the header with the payload's size,
/// 8 zero bytes (left out when file transfer 2 was negotiated), the payload.
///
/// Returns its path; empty, and nothing is left behind, when it could not be written.
std::string WriteItemFile(const char* name, ItemFileKind kind, bool omit_zero_block,
                          std::string_view payload);
/// The same for a whole item, header and all.
std::string WriteItemFile(const char* name, std::string_view bytes);

/// A line of a chat travels as an item of its own, in both directions: the header, which counts
/// the whole file, the text and a NUL. The path is empty when it could not be written.
std::string WriteChatItem(const std::string& text);
std::string ReadChatItem(const std::string& path);
