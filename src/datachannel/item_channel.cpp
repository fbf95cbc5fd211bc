#include "datachannel/item_channel.h"

#include <unistd.h>

#include <fstream>

#include "base/byte_reader.h"
#include "base/paths.h"
#include "base/unique_fd.h"

std::string ItemHeader(ItemFileKind kind, uint32_t length) {
  std::string bytes("1.0.0.0", 8);
  PutLe(bytes, kind, 4);
  PutLe(bytes, 0, 4);
  PutLe(bytes, length, 4);
  bytes.resize(kItemHeaderSize);
  return bytes;
}

namespace {

constexpr size_t kLongestChatItem = 1 << 20;

}  // namespace

std::string WriteItemFile(const char* name, std::string_view bytes) {
  int raw_fd = -1;
  std::string path = CreateRuntimeTmpFile(name, "", &raw_fd);
  const UniqueFd fd(raw_fd);
  if (!fd) return "";
  if (write(fd.get(), bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size()))
    return path;
  unlink(path.c_str());
  return "";
}

std::string WriteItemFile(const char* name, ItemFileKind kind, bool omit_zero_block,
                          std::string_view payload) {
  std::string bytes = ItemHeader(kind, static_cast<uint32_t>(payload.size()));
  if (!omit_zero_block) bytes.append(8, '\0');
  bytes += payload;
  return WriteItemFile(name, bytes);
}

std::string WriteChatItem(const std::string& text) {
  const size_t size = kItemHeaderSize + text.size() + 1;
  return WriteItemFile("chat", ItemHeader(ITEM_CHAT, static_cast<uint32_t>(size)) + text + '\0');
}

std::string ReadChatItem(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::string item(kLongestChatItem, '\0');
  file.read(item.data(), static_cast<std::streamsize>(item.size()));
  ByteReader reader(item.data(), static_cast<size_t>(file.gcount()));
  reader.Skip(kItemHeaderSize);
  return reader.Text();
}
