#include "transfer/block_compression.h"

#include <zlib.h>

#include "base/logger.h"

namespace {
Bytef* Bytes(std::byte* data) { return reinterpret_cast<Bytef*>(data); }
const Bytef* Bytes(const std::byte* data) { return reinterpret_cast<const Bytef*>(data); }
}  // namespace

bool CompressBlock(std::span<const std::byte> block, FileBlock* compressed) {
  uLongf size = compressBound(block.size());
  compressed->resize(size, boost::container::default_init);
  const int error = compress(Bytes(compressed->data()), &size, Bytes(block.data()), block.size());
  compressed->resize(size, boost::container::default_init);
  return error == Z_OK && size <= block.size();
}

bool UncompressBlock(std::span<const std::byte> compressed, size_t size, FileBlock* block) {
  uLongf result = size;
  block->resize(size, boost::container::default_init);
  const int error =
      uncompress(Bytes(block->data()), &result, Bytes(compressed.data()), compressed.size());
  if (error != Z_OK) {
    LogError(LOG_QMF, "[FTC] Uncompress failed with {}", error);
    return false;
  }
  block->resize(result, boost::container::default_init);
  return true;
}
