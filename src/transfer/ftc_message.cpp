#include "transfer/ftc_message.h"

#include <glib.h>

#include <algorithm>

namespace {

// A byte that is no UTF-8 stands in the JSON document as a character of its own, from the end of
// the last private plane: this one and the byte's value.
constexpr gunichar kEscapedByte = 0x10FE00;
constexpr size_t kEscapedSize = 4;

void AppendEscaped(std::string& out, char byte) {
  char character[6];
  out.append(character, g_unichar_to_utf8(kEscapedByte + static_cast<uint8_t>(byte), character));
}

std::string EscapeBytes(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  while (!text.empty()) {
    const char* end = nullptr;
    g_utf8_validate_len(text.data(), text.size(), &end);
    out.append(text.data(), end);
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    if (text.empty()) break;
    if (text[0] == '\0')  // for GLib only
      out += '\0';
    else
      AppendEscaped(out, text[0]);
    text.remove_prefix(1);
  }
  return out;
}

std::string UnescapeBytes(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  while (!text.empty()) {
    const size_t plain = std::min(text.find('\xf4'), text.size());  // begins the last plane
    out += text.substr(0, plain);
    text.remove_prefix(plain);
    if (text.empty()) break;
    const gunichar character = g_utf8_get_char(text.data());  // the JSON library checked the text
    const bool escaped = character >= kEscapedByte + 0x80 && character <= kEscapedByte + 0xff;
    if (escaped)
      out += static_cast<char>(character - kEscapedByte);
    else
      out += text.substr(0, kEscapedSize);
    text.remove_prefix(kEscapedSize);
  }
  return out;
}

}  // namespace

std::optional<FtcRequest> FtcRequest::Parse(std::string_view text) {
  auto json = ParseJson(EscapeBytes(text));
  if (!json || !json->is_object()) return std::nullopt;
  FtcRequest request;
  request.json_ = std::move(*json);
  return request;
}

std::string FtcRequest::Text(const char* key) const {
  return UnescapeBytes(JsonToString(JsonMember(json_, key)));
}

FtcAnswer& FtcAnswer::Add(const char* key, std::string_view value) {
  json_[key] = EscapeBytes(value);
  return *this;
}

FtcAnswer& FtcAnswer::AddBlocks(uint64_t count) {
  OrderedJson& blocks = json_["blocks"] = OrderedJson::array();
  for (uint64_t i = 0; i < count; ++i) blocks.push_back({{"id", std::to_string(i)}, {"md5", ""}});
  return *this;
}

std::string FtcAnswer::Dump() const { return UnescapeBytes(json_.dump()); }

std::string TransferErrorAnswer(const FtcRequest& request, std::string_view error) {
  FtcAnswer answer(request.Text("request"));
  for (const char* key : {"fileID", "fileName", "fullPath"}) {
    const std::string value = request.Text(key);
    if (value.empty()) return "";
    answer.Add(key, value);
  }
  return answer.Add("error", error).Dump();
}
