#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "base/byte_reader.h"
#include "relay/channel_request.h"
#include "session/auth_checksum.h"
#include "transport/socket_stream_virtual.h"

using StreamPtr = std::shared_ptr<socket_stream_virtual>;

/// How an admission ends, as the viewer is told.
enum AuthResult : int {
  AUTH_OK = 0,
  AUTH_REFUSED = 1,  // no valid proof, an unreadable request, or no screen
  AUTH_LIMIT = 2,    // too many sessions, or one that does not go with those running
  AUTH_FEATURE = 3,  // the viewer requires what this host lacks
  AUTH_PERMISSION_REFUSED = 9,
  AUTH_PERMISSION_EXPIRED = 10,
  AUTH_ACCOUNT_REFUSED = 12,  // of the computer
  AUTH_NOT_SERVED = 14,
  AUTH_WAIT_PERMISSION = 16,  // not an end: the desktop user is being asked
  AUTH_SCREEN_LOCKED = 19,
  AUTH_NO_PASSWORD = 20,
};

/// What the first record on a channel asks for.
enum ZepaType : unsigned {
  ZEPA_REMOTE_SESSION = 13,  // 17 and 18 are later forms of it
  ZEPA_REMOTE_SESSION_2 = 17,
  ZEPA_REMOTE_SESSION_3 = 18,
  ZEPA_CHAT_SESSION = 27,
  ZEPA_FILE_SESSION = 29,
  ZEPA_FILE_TRANSFER = 33,
  ZEPA_USB = 39,
};

/// The host's answers, as types of ZEPA_MSG.
enum AckType : uint16_t {
  ACK_REMOTE_SESSION = 14,
  ACK_REMOTE_SESSION_JSON = 19,
  ACK_CHANNEL = 26,
  ACK_CHAT_SESSION = 28,
  ACK_FILE_SESSION = 30,
  ACK_FILE_TRANSFER = 34,
  ACK_USB = 40,
};

/// The bytes of a record from `offset` on, counted from its type field.
inline ByteReader ReadAt(const ZEPA_MSG& message, size_t offset) {
  return {message.data.data() + offset - 4, message.data.size() + 4 - offset};
}

/// Requests begin with the viewer's proof, see auth_checksum.h. All but those for remote sessions
/// end with a JSON text.
inline std::span<const uint8_t> ProofIn(const ZEPA_MSG& request) {
  return std::span(request.data).first(kAuthChecksumSize);
}
inline std::string JsonTextIn(const ZEPA_MSG& request) { return ReadAt(request, 24).Text(); }

/// Reads one whole record within `seconds` (-1: without limit). Returns the size of its data;
/// -1 for one of more than 1616 bytes, else what the failed read returned: 0 when the time ran
/// out, -1 when the channel is closed.
ssize_t RecvZepaMsg(const StreamPtr& stream, ZEPA_MSG* message, int seconds = -1);

/// The answer to a request for a remote session.
struct RemoteSessionAck {
  int result = AUTH_REFUSED;
  uint32_t features = 0;  // accepted; those that cannot be served when they are the reason
  uint16_t width = 0;     // of the session, when admitted
  uint16_t height = 0;
  bool with_json = false;
  std::string json;  // at most kMaxAckJson bytes
};
constexpr size_t kMaxAckJson = 1535;

/// These send one record and return the byte count, or 0 and less, with a line in the log. AUTH_OK
/// admits the viewer, just before he learns of it.
ssize_t SendAuthAck(const StreamPtr& stream, const RemoteSessionAck& ack);
/// Tells the viewer to go on waiting for the desktop user.
ssize_t SendWaitNotice(const StreamPtr& stream);
/// The answer to every other request: a result and a text.
ssize_t SendChannelAck(const StreamPtr& stream, AckType type, int result,
                       const std::string& text = "{}");

/// The text that explains why no picture can be had.
std::string ScreenErrorJson();
