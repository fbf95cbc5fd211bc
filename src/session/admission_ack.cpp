#include "session/admission_ack.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "base/json.h"
#include "base/logger.h"
#include "base/version.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kTag[] = "Control";
constexpr size_t kMaxReceived = 1616;
constexpr size_t kMaxRecord = 1624;
constexpr uint8_t kAckMark = 0x10;
constexpr uint32_t kAckMagic = 0x5B7A3E24;
constexpr size_t kWaitNoticeData = 72;

/// All of `size` bytes, or what the read returned that failed.
ssize_t RecvAll(const StreamPtr& stream, void* buffer, size_t size, int seconds) {
  const auto deadline = steady_clock::now() + std::chrono::seconds(seconds);
  size_t done = 0;
  while (done < size) {
    int limit = -1;
    if (seconds >= 0) {
      const auto left = std::chrono::ceil<std::chrono::seconds>(deadline - steady_clock::now());
      limit = static_cast<int>(std::max(left, 0s).count());
    }
    const ssize_t count = stream->recv(static_cast<char*>(buffer) + done, size - done, limit);
    if (count <= 0) return count;
    done += count;
  }
  return static_cast<ssize_t>(done);
}

/// The four numbers of the product version, 2 bytes each.
void PutVersion(std::string& out) {
  const char* text = kProductVersion;
  for (int i = 0; i < 4; ++i) {
    char* end = nullptr;
    PutBe(out, std::strtoul(text, &end, 10), 2);
    text = *end == '.' ? end + 1 : end;
  }
}

std::string Record(uint16_t type, const std::string& data) {
  std::string record;
  PutBe(record, type, 2);
  PutBe(record, data.size(), 2);
  return record + data;
}

ssize_t Send(const StreamPtr& stream, const std::string& record) {
  if (!stream) return -1;
  const ssize_t count = stream->send(record.data(), record.size());
  if (count <= 0) LogNetworkError("AUTH: Write auth ack error", static_cast<int>(count));
  return count;
}

}  // namespace

ssize_t RecvZepaMsg(const StreamPtr& stream, ZEPA_MSG* message, int seconds) {
  if (!stream) return -1;
  *message = {};
  ssize_t count = RecvAll(stream, &message->hdr, sizeof message->hdr, seconds);
  if (count <= 0) {
    LogError(LOG_OBJ, "[{}] recv ZEPA_MSG.hdr failed: {}", kTag, count);
    return count;
  }
  const size_t size = message->size();
  LogDebug(LOG_OBJ, "[{}] recv ZEPA_MSG.hdr (type: {}, size: {})", kTag, message->type(), size);
  if (size > kMaxReceived) {
    LogError(LOG_OBJ, "[{}] ZEPA_MSG.hdr.size ({}) is larger than {} bytes", kTag, size,
             kMaxReceived);
    return -1;
  }
  if (size == 0) return 0;
  count = RecvAll(stream, message->data.data(), size, seconds);
  if (count <= 0) LogError(LOG_OBJ, "[{}] recv ZEPA_MSG.data failed: {}", kTag, count);
  return count;
}

ssize_t SendAuthAck(const StreamPtr& stream, const RemoteSessionAck& ack) {
  if (stream && ack.result == AUTH_OK) stream->Admit();
  std::string data;
  data.push_back(static_cast<char>(ack.result));
  data.push_back(kAckMark);
  PutBe(data, 0, 2);
  PutLe(data, kAckMagic, 4);
  PutBe(data, ack.features, 4);
  PutVersion(data);
  PutBe(data, ack.result == AUTH_OK ? ack.width : 0, 2);
  PutBe(data, ack.result == AUTH_OK ? ack.height : 0, 2);
  if (!ack.with_json) {
    LogDebug(LOG_QMF, "[{}] ACK[{}]", kTag, ack.result);
    return Send(stream, Record(ACK_REMOTE_SESSION, data));
  }
  // The text holds the session's key, so its length has to do.
  LogDebug(LOG_QMF, "[{}] ACK[{}] with {} bytes", kTag, ack.result, ack.json.size());
  if (ack.json.size() <= kMaxAckJson) {
    data += ack.json;
  } else {
    LogError(LOG_QMF, "[{}] Json length ({}) exceeds {}", kTag, ack.json.size(), kMaxAckJson);
  }
  data.push_back('\0');
  return Send(stream, Record(ACK_REMOTE_SESSION_JSON, data));
}

ssize_t SendWaitNotice(const StreamPtr& stream) {
  LogDebug(LOG_QMF, "[{}] ACK[{}]", kTag, static_cast<int>(AUTH_WAIT_PERMISSION));
  std::string data(kWaitNoticeData, '\0');
  data[0] = AUTH_WAIT_PERMISSION;
  return Send(stream, Record(0, data));
}

ssize_t SendChannelAck(const StreamPtr& stream, AckType type, int result, const std::string& text) {
  LogDebug(LOG_QMF, "[{}] ACK[{}] with {} bytes", kTag, result, text.size());
  if (text.size() > kMaxRecord - 5) {
    LogError(LOG_QMF, "[{}] Answer length ({}) exceeds {}", kTag, text.size(), kMaxRecord - 5);
    return -1;
  }
  if (stream && result == AUTH_OK) stream->Admit();
  return Send(stream, Record(type, std::string(1, static_cast<char>(result)) + text));
}

std::string ScreenErrorJson() {
  return Json{{"error", 2},
              {"message", "Failed to capture screen, display is incompatible with X server"}}
      .dump();
}
