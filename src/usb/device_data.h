#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

/// What travels between a viewer's device and the USB program, little-endian:
///
///   0 (2 bytes) | length of the id with its NUL (u16) | kind (u8) | length of the payload (u32)
///   | id | payload
///
/// It passes through unchanged; the service only reads whose it is, and a few kinds.
struct DeviceData {
  enum Kind : uint8_t {
    DETACH = 2,          // payload: error (u16), reason (u8)
    RETURN_ATTACH = 255  // payload: JSON that describes the device
  };

  std::string hardware_id;
  uint8_t kind = 0;
  std::span<const std::byte> payload;  // in the message

  /// Nothing when the message is shorter than it says, or names no device.
  static std::optional<DeviceData> Parse(const void* data, size_t size);

  // Of a DETACH
  uint16_t error() const;
  uint8_t reason() const;
};

/// Writes the description of a device into the log.
void LogDevice(const std::string& hardware_id, std::span<const std::byte> description);
