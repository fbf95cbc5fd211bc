#include "screencast/portal_messages.h"

#include <bit>

#include "base/byte_reader.h"
#include "base/json.h"
#include "base/logger.h"

std::string PortalMessage(PortalCmd command, int32_t number, std::string_view argument) {
  std::string message;
  PutLe(message, static_cast<uint32_t>(command), 4);
  PutLe(message, static_cast<uint32_t>(number), 4);
  PutLe(message, argument.size(), 4);
  return message.append(argument);
}

std::string PortalResolution::Pack() const {
  constexpr size_t kNameSize = 32;
  std::string argument = output.substr(0, kNameSize - 1);
  argument.resize(kNameSize);
  PutLe(argument, static_cast<uint32_t>(width), 4);
  PutLe(argument, static_cast<uint32_t>(height), 4);
  PutLe(argument, nearest, 1);
  PutLe(argument, std::bit_cast<uint64_t>(refresh_rate), 8);
  PutLe(argument, requested, 1);
  PutLe(argument, 0, 2);
  return argument;
}

bool PortalLayout::Update(std::string_view text) {
  const auto json = ParseJson(text);
  if (!json || !json->is_object()) return false;
  const Json& list = JsonMember(*json, "outputs");
  if (!list.is_array()) {
    LogError(LOG_QMF, "[PortalManager] No outputs");
    return true;
  }
  outputs.clear();
  for (const Json& entry : list) {
    const Json& fraction = JsonMember(entry, "fractal_scale_factor");
    outputs.push_back(
        {.name = JsonToString(JsonMember(entry, "name")),
         .output_width = JsonToInt(JsonMember(entry, "output_width")),
         .output_height = JsonToInt(JsonMember(entry, "output_height")),
         .scale_factor = JsonToInt(JsonMember(entry, "scale_factor")),
         .fractal_scale_factor = fraction.is_number_float() ? fraction.get<float>() : 0.0f});
  }
  return true;
}
