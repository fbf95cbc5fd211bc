#pragma once

#include <cstdint>

constexpr int kEvdevOffset = 8;  // X keycodes are the kernel's and 8

/// The X keycode of the key at that place of a PC keyboard; 0 when there is none.
/// `extended`: the code came with the prefix 0xE0.
uint8_t ScanCodeToKeycode(uint8_t scan, bool extended);
