#include "relay/channel_request.h"

#include <algorithm>
#include <cstring>

#include "base/logger.h"

std::shared_ptr<ZEPA_MSG> ReadChannelRequest(TLV_TAG tag, const void* data, size_t size) {
  constexpr char kTag[] = "RelayCmd";
  if (tag != TLV_ZEPAMSG) {
    LogError(LOG_OBJ, "[{}] Not TLV_ZEPAMSG, got {:x} ({})", kTag, unsigned{tag}, TlvTagName(tag));
    return nullptr;
  }
  if (!data || size == 0) {
    LogError(LOG_OBJ, "[{}] No data", kTag);
    return nullptr;
  }
  if (size < sizeof ZEPA_MSG::hdr) {
    LogError(LOG_OBJ, "[{}] No enough data for ZEPA_MSG header", kTag);
    return nullptr;
  }
  auto message = std::make_shared<ZEPA_MSG>();
  std::memcpy(static_cast<void*>(message.get()), data, std::min(size, sizeof(ZEPA_MSG)));
  if (message->size() != size - sizeof message->hdr) {
    LogError(LOG_OBJ, "[{}] TLV_ZEPAMSG size mismatch", kTag);
    return nullptr;
  }
  if (message->type() != ZEPA_CHANNEL) {
    LogError(LOG_OBJ, "[{}] Unknown TLV_ZEPAMSG type: {}", kTag, message->type());
    return nullptr;
  }
  return message;
}
