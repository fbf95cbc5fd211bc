#include "pipe/abstract_socket.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

AbstractAddress::AbstractAddress(const std::string& name) {
  size_t length = std::min(name.size(), kLongestAbstractName);
  address.sun_family = AF_UNIX;
  memcpy(address.sun_path + 1, name.data(), length);
  size = offsetof(sockaddr_un, sun_path) + 1 + length;
}

UniqueFd NewUnixSocket() { return UniqueFd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }
