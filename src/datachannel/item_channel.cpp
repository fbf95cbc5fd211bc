#include "datachannel/item_channel.h"

#include <unistd.h>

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

std::string WriteItemFile(const char* name, ItemFileKind kind, bool omit_zero_block,
                          std::string_view payload) {
  std::string bytes = ItemHeader(kind, static_cast<uint32_t>(payload.size()));
  if (!omit_zero_block) bytes.append(8, '\0');
  bytes += payload;

  int raw_fd = -1;
  std::string path = CreateRuntimeTmpFile(name, "", &raw_fd);
  const UniqueFd fd(raw_fd);
  if (!fd) return "";
  if (write(fd.get(), bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size()))
    return path;
  unlink(path.c_str());
  return "";
}
