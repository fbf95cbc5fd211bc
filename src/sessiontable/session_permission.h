#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

/// What the back end allows in a session, as numbered bits.
enum SessionPermissionBit : size_t {
  PERMIT_FILE_TRANSFER = 0,
  PERMIT_CLIPBOARD = 1,
  PERMIT_PASTE_KEYSTROKES = 2,
  PERMIT_PRINT = 4,
  PERMIT_MICROPHONE = 5,
  PERMIT_REMOTE_CONTROL = 7,
  PERMIT_HID_REDIRECTION = 12,
  PERMIT_PRINTER_REDIRECTION = 13,
  PERMIT_CARD_READER_REDIRECTION = 14,
  PERMIT_FILE_UPSTREAM = 16,  // viewer to host
  PERMIT_FILE_DOWNSTREAM = 17,
  PERMIT_CLIPBOARD_UPSTREAM = 18,
  PERMIT_CLIPBOARD_DOWNSTREAM = 19,
};

class SessionPermission {
 public:
  /// Reads a hexadecimal number of any length; bit 0 is its lowest. Other characters are
  /// skipped. False for an empty text.
  bool SetFromHex(const std::string& text);

  /// The text that was read, empty when it held no digit.
  const std::string& text() const { return text_; }
  bool Test(size_t bit) const;
  bool Any() const;

 private:
  std::string text_;
  std::vector<uint64_t> blocks_;  // bits 0 to 63 first
};
