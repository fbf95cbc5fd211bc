// The keysyms of Windows' virtual keys.
#include <xkbcommon/xkbcommon-keysyms.h>

#include <array>

#include "input/xkb_common.h"

namespace {

struct KeyEntry {
  uint16_t vkey;
  xkb_keysym_t keysym;
  xkb_keysym_t extended = keysym;  // with the extended flag
};

// Punctuation is missing: which of those keys types what depends on the viewer's layout, so
// that only their places count.
constexpr KeyEntry kKeys[] = {
    {8, XKB_KEY_BackSpace},
    {9, XKB_KEY_Tab},
    {12, XKB_KEY_KP_Begin},
    {13, XKB_KEY_Return, XKB_KEY_KP_Enter},
    {16, XKB_KEY_Shift_L},
    {17, XKB_KEY_Control_L},
    {18, XKB_KEY_Alt_L},
    {19, XKB_KEY_Pause},
    {20, XKB_KEY_Caps_Lock},
    {21, XKB_KEY_Katakana},
    {27, XKB_KEY_Escape},
    {28, XKB_KEY_Henkan_Mode},
    {29, XKB_KEY_Muhenkan},
    {32, XKB_KEY_space},
    {33, XKB_KEY_KP_Prior, XKB_KEY_Prior},
    {34, XKB_KEY_KP_Next, XKB_KEY_Next},
    {35, XKB_KEY_KP_End, XKB_KEY_End},
    {36, XKB_KEY_KP_Home, XKB_KEY_Home},
    {37, XKB_KEY_KP_Left, XKB_KEY_Left},
    {38, XKB_KEY_KP_Up, XKB_KEY_Up},
    {39, XKB_KEY_KP_Right, XKB_KEY_Right},
    {40, XKB_KEY_KP_Down, XKB_KEY_Down},
    {42, XKB_KEY_Print},
    {44, XKB_KEY_Print},
    {45, XKB_KEY_KP_Insert, XKB_KEY_Insert},
    {46, XKB_KEY_KP_Delete, XKB_KEY_Delete},
    {47, XKB_KEY_Help},
    {91, XKB_KEY_Super_L},
    {92, XKB_KEY_Super_R},
    {93, XKB_KEY_Menu},
    {106, XKB_KEY_KP_Multiply},
    {107, XKB_KEY_KP_Add},
    {109, XKB_KEY_KP_Subtract},
    {110, XKB_KEY_KP_Delete},  // the same key, whether it types a point or a comma
    {111, XKB_KEY_KP_Divide},
    {144, XKB_KEY_Num_Lock},
    {145, XKB_KEY_Scroll_Lock},
    {160, XKB_KEY_Shift_L},
    {161, XKB_KEY_Shift_R},
    {162, XKB_KEY_Control_L},
    {163, XKB_KEY_Control_R},
    {164, XKB_KEY_Alt_L},
    {165, XKB_KEY_Alt_R},
    {170, XKB_KEY_XF86Search},
    {173, XKB_KEY_XF86AudioMute},
    {174, XKB_KEY_XF86AudioLowerVolume},
    {175, XKB_KEY_XF86AudioRaiseVolume},
    {176, XKB_KEY_XF86AudioNext},
    {177, XKB_KEY_XF86AudioPrev},
    {179, XKB_KEY_XF86AudioPause},
    {180, XKB_KEY_XF86Mail},
    {181, XKB_KEY_XF86Tools},
    {182, XKB_KEY_XF86WWW},
    {183, XKB_KEY_XF86Calculater},
};

/// Keys whose codes and keysyms run in the same order.
struct KeyRange {
  uint16_t first;
  uint16_t last;
  xkb_keysym_t keysym;  // of the first
};
constexpr KeyRange kRanges[] = {
    {48, 57, XKB_KEY_0},
    {65, 90, XKB_KEY_a},
    {96, 105, XKB_KEY_KP_0},
    {112, 123, XKB_KEY_F1},
};

/// By virtual-key code, plain and extended.
constexpr auto kKeysyms = [] {
  std::array<std::array<xkb_keysym_t, 2>, 256> table{};
  for (const KeyEntry& key : kKeys) table[key.vkey] = {key.keysym, key.extended};
  for (const KeyRange& range : kRanges)
    for (uint16_t vkey = range.first; vkey <= range.last; ++vkey)
      table[vkey].fill(range.keysym + vkey - range.first);
  return table;
}();

}  // namespace

xkb_keysym_t XkbCommon::VirtualKeyToKeysym(uint16_t vkey, bool extended) {
  return vkey < kKeysyms.size() ? kKeysyms[vkey][extended] : XKB_KEY_NoSymbol;
}

xkb_keysym_t XkbCommon::Utf32ToKeysym(uint32_t code_point) {
  // These two keep the keysyms that old clients know.
  if (code_point == XKB_KEY_WonSign || code_point == XKB_KEY_EuroSign) return code_point;
  return xkb_utf32_to_keysym(code_point);
}
