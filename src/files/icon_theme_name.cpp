#include "files/icon_theme_name.h"

#include <xcb/xcb.h>

#include <cstdlib>
#include <string_view>

#include "base/byte_reader.h"
#include "base/owned.h"
#include "desktop/x_connect.h"

namespace {

constexpr uint32_t kMostSettings = 1 << 18;  // bytes
enum SettingType : uint8_t { INTEGER = 0, TEXT = 1, COLOUR = 2 };

template <typename T>
using Reply = Owned<T, free>;

xcb_atom_t Atom(xcb_connection_t* x, const std::string& name) {
  const auto request = xcb_intern_atom(x, false, static_cast<uint16_t>(name.size()), name.c_str());
  const Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(x, request, nullptr));
  return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

std::string PaddedText(ByteReader& reader, size_t size) {
  const auto bytes = reader.Bytes(size);
  reader.Skip((4 - size % 4) % 4);
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

/// byte order | 3 unused | serial (u32) | count (u32), then for each setting: type | 1 unused |
/// name length (u16) | name | serial (u32) | value. Texts are padded to 4 bytes.
std::string FindTheme(ByteReader reader) {
  constexpr uint8_t kLittleEndian = 0;
  if (reader.U8() != kLittleEndian) return "";
  reader.Skip(3 + 4);
  for (uint32_t left = reader.U32Le(); left > 0 && reader.ok(); --left) {
    const auto type = SettingType{reader.U8()};
    reader.Skip(1);
    const std::string name = PaddedText(reader, reader.U16Le());
    reader.Skip(4);
    const std::string text = type == TEXT ? PaddedText(reader, reader.U32Le()) : "";
    if (type != TEXT) reader.Skip(type == COLOUR ? 8 : 4);
    if (name == "Net/IconThemeName") return text;
  }
  return "";
}

}  // namespace

std::string GetIconThemeName() {
  int screen = 0;
  const Owned<xcb_connection_t, xcb_disconnect> x(ConnectX(nullptr, &screen));
  if (xcb_connection_has_error(x.get())) return "";
  const XTimeLimit limit(xcb_get_file_descriptor(x.get()));
  const xcb_atom_t selection = Atom(x.get(), "_XSETTINGS_S" + std::to_string(screen));
  const xcb_atom_t property = Atom(x.get(), "_XSETTINGS_SETTINGS");
  const Reply<xcb_get_selection_owner_reply_t> owner(
      xcb_get_selection_owner_reply(x.get(), xcb_get_selection_owner(x.get(), selection), nullptr));
  if (!owner || owner->owner == XCB_NONE) return "";
  const auto request =
      xcb_get_property(x.get(), 0, owner->owner, property, property, 0, kMostSettings / 4);
  const Reply<xcb_get_property_reply_t> reply(xcb_get_property_reply(x.get(), request, nullptr));
  if (!reply) return "";
  // What came, not what the reply counts: the server may be a program of the user.
  const size_t size = size_t{4} * reply->length;
  const std::string name = FindTheme(ByteReader(xcb_get_property_value(reply.get()), size));
  // It becomes a part of paths: pictures out of a folder of the user are not for this process.
  const bool plain = name.find('/') == name.npos && !name.starts_with('.');
  return plain ? name : "";
}
