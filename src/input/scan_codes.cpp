#include "input/scan_codes.h"

#include <linux/input-event-codes.h>

#include <array>

namespace {

struct Place {
  uint8_t scan;
  uint8_t code;  // of the kernel
};

/// Up to here the kernel counts as the keyboards do.
constexpr uint8_t kLastOfBlock = KEY_F12;

constexpr Place kPlain[] = {
    {0x54, KEY_SYSRQ},  // Print with Alt
    {0x59, KEY_KPEQUAL},  {0x5C, KEY_KPJPCOMMA},
    {0x64, KEY_F13},      {0x65, KEY_F14},
    {0x66, KEY_F15},      {0x67, KEY_F16},
    {0x68, KEY_F17},      {0x69, KEY_F18},
    {0x6A, KEY_F19},      {0x6B, KEY_F20},
    {0x6C, KEY_F21},      {0x6D, KEY_F22},
    {0x6E, KEY_F23},      {0x70, KEY_KATAKANAHIRAGANA},
    {0x71, KEY_HANJA},    {0x72, KEY_HANGEUL},
    {0x73, KEY_RO},  // also the Brazilian slash
    {0x76, KEY_F24},      {0x77, KEY_HIRAGANA},
    {0x78, KEY_KATAKANA}, {0x79, KEY_HENKAN},
    {0x7B, KEY_MUHENKAN}, {0x7D, KEY_YEN},
    {0x7E, KEY_KPCOMMA},  {0xF1, KEY_HANJA},
    {0xF2, KEY_HANGEUL},
};

// Power and sleep are missing: they are meant for the viewer's own computer.
constexpr Place kExtended[] = {
    {0x10, KEY_PREVIOUSSONG}, {0x19, KEY_NEXTSONG}, {0x1C, KEY_KPENTER},   {0x1D, KEY_RIGHTCTRL},
    {0x20, KEY_MUTE},         {0x21, KEY_CALC},     {0x22, KEY_PLAYPAUSE}, {0x24, KEY_STOPCD},
    {0x2E, KEY_VOLUMEDOWN},   {0x30, KEY_VOLUMEUP}, {0x32, KEY_HOMEPAGE},  {0x35, KEY_KPSLASH},
    {0x36, KEY_RIGHTSHIFT},  // Windows says so, the keyboard doesn't
    {0x37, KEY_SYSRQ},        {0x38, KEY_RIGHTALT}, {0x45, KEY_NUMLOCK},  // the same
    {0x46, KEY_PAUSE},                                                    // with Ctrl
    {0x47, KEY_HOME},         {0x48, KEY_UP},       {0x49, KEY_PAGEUP},    {0x4B, KEY_LEFT},
    {0x4D, KEY_RIGHT},        {0x4F, KEY_END},      {0x50, KEY_DOWN},      {0x51, KEY_PAGEDOWN},
    {0x52, KEY_INSERT},       {0x53, KEY_DELETE},   {0x5B, KEY_LEFTMETA},  {0x5C, KEY_RIGHTMETA},
    {0x5D, KEY_COMPOSE},      {0x65, KEY_SEARCH},   {0x66, KEY_BOOKMARKS}, {0x67, KEY_REFRESH},
    {0x68, KEY_STOP},         {0x69, KEY_FORWARD},  {0x6A, KEY_BACK},      {0x6B, KEY_COMPUTER},
    {0x6C, KEY_MAIL},         {0x6D, KEY_MEDIA},
};

/// By scan code, plain and extended.
constexpr auto kKeycodes = [] {
  std::array<std::array<uint8_t, 2>, 256> table{};
  for (uint8_t code = 1; code <= kLastOfBlock; ++code) table[code][0] = code + kEvdevOffset;
  for (const Place& key : kPlain) table[key.scan][0] = key.code + kEvdevOffset;
  for (const Place& key : kExtended) table[key.scan][1] = key.code + kEvdevOffset;
  return table;
}();

}  // namespace

uint8_t ScanCodeToKeycode(uint8_t scan, bool extended) { return kKeycodes[scan][extended]; }
