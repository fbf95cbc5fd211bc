#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <string>

#include "base/unique_fd.h"

/// The address of an abstract Unix socket: a zero byte and the name, at most 106 bytes of
/// it, without a terminator.
struct AbstractAddress {
  explicit AbstractAddress(const std::string& name);

  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }

  sockaddr_un address{};
  socklen_t size;
};

constexpr size_t kLongestAbstractName = 106;

/// A new close-on-exec stream socket.
UniqueFd NewUnixSocket();
