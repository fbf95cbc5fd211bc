#include "capture/item_channel.h"

#include <unistd.h>

#include "base/byte_reader.h"
#include "base/paths.h"
#include "base/unique_fd.h"

std::string WriteItemFile(const char* name, ItemFileKind kind, bool omit_zero_block,
                          std::string_view payload) {
  std::string bytes("1.0.0.0", 8);
  PutLe(bytes, kind, 4);
  PutLe(bytes, 0, 4);
  PutLe(bytes, payload.size(), 4);
  bytes.resize(omit_zero_block ? 64 : 72);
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
