#pragma once

#include <cstddef>
#include <span>

#include "transfer/ftc_message.h"

/// File blocks may travel as zlib streams, "compressedType" 1.
constexpr int kZlibBlocks = 1;

/// False when the block would not get smaller.
bool CompressBlock(std::span<const std::byte> block, FileBlock* compressed);
/// False for damaged data, and when there is more of it than `size` bytes.
bool UncompressBlock(std::span<const std::byte> compressed, size_t size, FileBlock* block);
