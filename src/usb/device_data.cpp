#include "usb/device_data.h"

#include "base/byte_reader.h"
#include "base/json.h"
#include "base/logger.h"

namespace {

constexpr char kTag[] = "RemoteUsbManager";

struct Member {
  const char* key;
  const char* name;
  int digits;  // of a hexadecimal number; 0: a text
};
constexpr Member kMembers[] = {{"ProductName", "PRODUCT_NAME", 0},
                               {"MountedProductName", "MOUNTED_PRODUCT_NAME", 0},
                               {"Manufacturer", "MANUFACTURER", 0},
                               {"MountedManufacturer", "MOUNTED_MANUFACTURER", 0},
                               {"SerialNumber", "SERIAL_NUMBER", 0},
                               {"Vendor", "VENDOR", 4},
                               {"Product", "PRODUCT", 4},
                               {"Class", "CLASS", 2},
                               {"MountedClass", "MOUNTED_CLASS", 2},
                               {"SubClass", "SUB_CLASS", 2},
                               {"MountedSubClass", "MOUNTED_SUB_CLASS", 2},
                               {"Protocol", "PROTOCOL", 2},
                               {"MountedProtocol", "MOUNTED_PROTOCOL", 2},
                               {"DeviceVersion", "DEVICE_VERSION", 4},
                               {"UsbVersion", "USB_VERSION", 4}};

}  // namespace

std::optional<DeviceData> DeviceData::Parse(const void* data, size_t size) {
  ByteReader reader(data, size);
  DeviceData message;
  reader.Skip(2);
  const uint16_t id_length = reader.U16Le();
  message.kind = reader.U8();
  const uint32_t payload_length = reader.U32Le();
  const auto id = reader.Bytes(id_length);
  message.hardware_id = ByteReader(id).Text();
  message.payload = reader.Bytes(payload_length);
  if (!reader.ok() || message.hardware_id.empty()) return std::nullopt;
  return message;
}

uint16_t DeviceData::error() const { return ByteReader(payload).U16Le(); }

uint8_t DeviceData::reason() const {
  ByteReader reader(payload);
  reader.Skip(2);
  return reader.U8();
}

void LogDevice(const std::string& hardware_id, std::span<const std::byte> description) {
  const std::string text = ByteReader(description).Text();
  const auto json = ParseJson(text);
  if (!json) return LogError(LOG_QMF, "[{}] Unknown device_info of {} bytes", kTag, text.size());
  if (!json->is_object()) return;
  LogDebug(LOG_QMF, "[{}] UpdateHardwareIDInfo({}):", kTag, hardware_id);
  for (const Member& member : kMembers) {
    const Json& value = JsonMember(*json, member.key);
    LogDebug(LOG_QMF, "[{}]   {}: {}", kTag, member.name,
             member.digits == 0 ? JsonToString(value)
                                : fmt::format("0x{:0{}X}", JsonToUInt(value), member.digits));
  }
}
