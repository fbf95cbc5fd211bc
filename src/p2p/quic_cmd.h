#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "p2p/peer_paths.h"

/// The commands between this host and the relay's QUIC server, each one JSON text with its
/// terminating NUL:
///
///   host    REG     {"cmd":1,"reg":{"key":...}}       offers the channel with this key
///   relay   REG_R   {"cmd":2,"result":1}              registered; any other result: refused
///   relay   BIND    {"cmd":3,"bind":{...}}            a peer is about to connect
///   host    BIND_R  {"cmd":4,"result":1,"bind":{...}} how this host can be reached; -1: busy
///   host    UNBIND  {"cmd":5}                         the peer is gone
namespace QuicCmd {

enum Command : int { REG = 1, REG_R = 2, BIND = 3, BIND_R = 4, UNBIND = 5 };

struct Message {
  Command command;
  int result = 0;        // REG_R
  std::string peer_key;  // BIND
  PeerAddresses peer;    // BIND
};

/// Nothing, with a log line, for text that is no valid REG_R or BIND.
std::optional<Message> Parse(std::string_view text);

std::string BuildReg(const std::string& key);
/// `own` are the paths that both sides allow and this host's addresses. Null: refused.
std::string BuildBindResult(const PeerAddresses* own);
std::string BuildUnbind();

}  // namespace QuicCmd
