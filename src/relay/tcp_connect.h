#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>

#include "base/unique_fd.h"

/// Connects to the first of the host's addresses that accepts within `limit`. The socket does
/// not block and sends without delay. Gives up soon after `cancelled` becomes true.
UniqueFd ConnectTcp(const std::string& host, uint16_t port, std::chrono::milliseconds limit,
                    const std::atomic<bool>& cancelled);

/// Switches between blocking and not.
void SetBlocking(int fd, bool blocking);
