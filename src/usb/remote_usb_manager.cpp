// The viewers' devices. What concerns the program itself is in usb_program.cpp.
#include "usb/remote_usb_manager.h"

#include <algorithm>

#include "base/logger.h"

namespace {

constexpr char kTag[] = "RemoteUsbManager";
constexpr int kRefused = -1;
constexpr size_t kDeviceDataHeader = 8;

const char* ResultName(int result) {
  static constexpr const char* kNames[] = {
      "Error need reboot",   "Error not support",   "Error opened", "Error timeout",
      "Error too many STUB", "Error too many VHCI", "Error",        "Success",
      "Success attached",    "Success inited"};
  return result >= -7 && result <= 2 ? kNames[result + 7] : "Undefined";
}

const char* ErrorName(uint16_t error) {
  static constexpr const char* kNames[] = {"DeviceClosed",   "DeviceNotFound", "InitFailed",
                                           "TooManyDevices", "DeviceOpened",   "NotSupport",
                                           "InvalidData"};
  return error < std::size(kNames) ? kNames[error] : "Undefined";
}

const char* ReasonName(uint8_t reason) {
  static constexpr const char* kNames[] = {"Unknown", "User", "Other"};
  return reason < std::size(kNames) ? kNames[reason] : "Undefined";
}

}  // namespace

void CRemoteUSBManager::SendToStub(int channel, const OrderedJson& json, const void* data,
                                   size_t size) {
  const std::string text = json.dump(-1, ' ', false, OrderedJson::error_handler_t::replace);
  if (!links_.send(channel, text, data, size))
    LogError(LOG_QMF, "[{}] PreSession::SendFTCData({}) failed", kTag, channel);
}

void CRemoteUSBManager::HandleStubRequest(const std::string& request,
                                          const std::string& hardware_id, const void* data,
                                          size_t size, int channel, int64_t session_id) {
  if (request.empty() || hardware_id.empty())
    return LogError(LOG_QMF, "[{}] Bad remoteUSB request", kTag);
  if (request == "usbData") {
    if (data && size > kDeviceDataHeader) ForwardStubData(hardware_id, data, size, session_id);
    return;
  }
  const bool done = request == "usbAttach" ? AttachUSBDevice(hardware_id, channel, session_id)
                                           : DetachUSBDevice(hardware_id, channel);
  if (done) return;
  SendToStub(channel, {{"request", request}, {"errorCode", kRefused}, {"hardwareID", hardware_id}});
}

bool CRemoteUSBManager::AttachUSBDevice(const std::string& hardware_id, int channel,
                                        int64_t session_id) {
  LogInfo(LOG_QMF,
          "[{}] AttachUSBDevice(): hardware_id = {}, ftc_session_idx = {}, session_id = {}", kTag,
          hardware_id, channel, session_id);
  if (!links_.may_lend(session_id)) {
    LogError(LOG_QMF, "[{}] Session {} may lend no devices", kTag, session_id);
    return false;
  }
  if (!AwaitProgram()) {
    LogError(LOG_QMF, "[{}] AttachUSBDevice(): Uninitialized!", kTag);
    return false;
  }
  std::lock_guard in_order(commands_mutex_);
  {
    std::lock_guard lock(devices_mutex_);
    const auto known = devices_.find(hardware_id);
    if (known != devices_.end() && !known->second.detach_seen) {
      LogError(LOG_QMF, "[{}] AttachUSBDevice(): HW ID already exists!", kTag);
      return false;
    }
    if (known != devices_.end() && known->second.detaching) ++leaving_[hardware_id];
    devices_[hardware_id] = {.channel = channel, .session_id = session_id};
  }
  if (SendCommand(CMD_ATTACH, hardware_id)) return true;
  LogError(LOG_QMF, "[{}] AttachUSBDevice(): Failed to notify VHCI", kTag);
  RemoveHardwareID(hardware_id);
  return false;
}

void CRemoteUSBManager::OnAttached(const std::string& hardware_id, int result) {
  int channel;
  {
    std::lock_guard lock(devices_mutex_);
    const auto device = FindPresent(hardware_id);
    if (device == devices_.end()) {
      return LogError(LOG_QMF,
                      "[{}] [VHCI] RETURN_VHCI_ATTACH, failed to find ftc_session_idx for {}", kTag,
                      hardware_id);
    }
    channel = device->second.channel;
    device->second.attached = true;
    if (result < 0) devices_.erase(device);
  }
  LogInfo(LOG_QMF,
          "[{}] [VHCI] RETURN_VHCI_ATTACH, HW ID = {}, result = {} ({}), ftc_session_idx = {}",
          kTag, hardware_id, result, ResultName(result), channel);
  SendToStub(
      channel,
      {{"request", "usbAttach"}, {"hardwareID", hardware_id}, {"errorCode", std::min(result, 0)}});
}

bool CRemoteUSBManager::DetachUSBDevice(const std::string& hardware_id, int channel) {
  if (init_state_ != InitState::Success) {
    LogError(LOG_QMF, "[{}] DetachUSBDevice({}): Uninitialized", kTag, hardware_id);
    return false;
  }
  std::lock_guard in_order(commands_mutex_);
  {
    std::lock_guard lock(devices_mutex_);
    const auto device = devices_.find(hardware_id);
    if (device == devices_.end() || device->second.channel != channel) return false;
    device->second.detaching |= !device->second.detach_seen;
  }
  SendCommand(CMD_DETACH, hardware_id);
  return true;
}

void CRemoteUSBManager::OnDetached(const std::string& hardware_id, int result) {
  LogInfo(LOG_QMF, "[{}] [VHCI] RETURN_VHCI_DETACH, HW ID = {}, result = {} ({})", kTag,
          hardware_id, result, ResultName(result));
  {
    std::lock_guard lock(devices_mutex_);
    if (const auto left = leaving_.find(hardware_id); left != leaving_.end()) {
      if (--left->second == 0) leaving_.erase(left);
      return;
    }
    // One that is only being attached came after the detached one, from another session maybe.
    const auto device = devices_.find(hardware_id);
    if (device == devices_.end() || !(device->second.attached || device->second.detaching)) return;
  }
  RemoveHardwareID(hardware_id);
}

void CRemoteUSBManager::RemoveHardwareID(const std::string& hardware_id) {
  std::lock_guard lock(devices_mutex_);
  if (devices_.erase(hardware_id) > 0)
    LogDebug(LOG_QMF, "[{}] RemoveHardwareID(): HW ID = {}", kTag, hardware_id);
}

CRemoteUSBManager::Devices::iterator CRemoteUSBManager::FindPresent(
    const std::string& hardware_id) {
  return leaving_.contains(hardware_id) ? devices_.end() : devices_.find(hardware_id);
}

void CRemoteUSBManager::MarkDetached(const DeviceData& message) {
  LogDebug(LOG_QMF, "[{}] DEVICE_DATA_TYPE_DETACH {}, {}, {}", kTag, message.hardware_id,
           ErrorName(message.error()), ReasonName(message.reason()));
  std::lock_guard lock(devices_mutex_);
  const auto device = devices_.find(message.hardware_id);
  if (device != devices_.end()) device->second.detach_seen = true;
}

void CRemoteUSBManager::ForwardStubData(const std::string& hardware_id, const void* data,
                                        size_t size, int64_t session_id) {
  const auto message = DeviceData::Parse(data, size);
  if (!message || message->hardware_id != hardware_id) return;
  {
    std::lock_guard lock(devices_mutex_);
    const auto device = devices_.find(hardware_id);
    if (device == devices_.end() || device->second.session_id != session_id) return;
  }
  if (message->kind == DeviceData::RETURN_ATTACH) LogDevice(hardware_id, message->payload);
  if (message->kind == DeviceData::DETACH && !message->payload.empty()) MarkDetached(*message);
  SendToVhci(FRAME_DEVICE_DATA, data, size);
}

void CRemoteUSBManager::ForwardVhciData(const void* data, size_t size) {
  const auto message = DeviceData::Parse(data, size);
  if (!message) return LogError(LOG_QMF, "[{}] [VHCI] HardwareID is empty!", kTag);
  if (message->kind == DeviceData::RETURN_ATTACH) LogDevice(message->hardware_id, message->payload);
  int channel;
  {
    std::lock_guard lock(devices_mutex_);
    const auto device = FindPresent(message->hardware_id);
    if (device == devices_.end()) {
      return LogError(LOG_QMF, "[{}] [VHCI] Invalid USB device data, HW ID = {}", kTag,
                      message->hardware_id);
    }
    channel = device->second.channel;
  }
  if (message->kind == DeviceData::DETACH && !message->payload.empty()) MarkDetached(*message);
  SendToStub(channel, {{"request", "usbData"}, {"hardwareID", message->hardware_id}}, data, size);
}

void CRemoteUSBManager::DetachSessionDevices(int64_t session_id) {
  DetachDevices([=](const Device& device) { return device.session_id == session_id; });
}

void CRemoteUSBManager::DetachChannelDevices(int channel) {
  DetachDevices([=](const Device& device) { return device.channel == channel; });
}

void CRemoteUSBManager::DetachDevices(const std::function<bool(const Device&)>& chosen) {
  std::vector<std::string> ids;
  std::lock_guard in_order(commands_mutex_);
  {
    std::lock_guard lock(devices_mutex_);
    std::erase_if(devices_, [&](const auto& device) {
      if (!chosen(device.second)) return false;
      ids.push_back(device.first);
      if (!device.second.detach_seen) ++leaving_[device.first];
      return true;
    });
  }
  for (const std::string& id : ids) {
    LogDebug(LOG_QMF, "[{}] Detach USB device {}", kTag, id);
    SendCommand(CMD_DETACH, id);
  }
}

void CRemoteUSBManager::OnDisconnected() {
  LogDebug(LOG_QMF, "[{}] Disconnected from QMUsb", kTag);
  {
    // The link's own thread may be here. It must not become its last owner, so it takes no copy.
    std::lock_guard lock(connection_mutex_);
    if (!connection_ || !connection_->connected())
      init_state_ = InitState::Unknown;  // unless there is a new program already
  }
  Devices lost;
  {
    std::lock_guard lock(devices_mutex_);
    lost.swap(devices_);
    leaving_.clear();
  }
  for (const auto& [hardware_id, device] : lost) {
    LogInfo(LOG_QMF, "[{}] Send detached event to STUB, FtcSessionIdx = {}, HW ID = {}", kTag,
            device.channel, hardware_id);
    SendToStub(device.channel, {{"request", "usbDetach"}, {"hardwareID", hardware_id}});
  }
}
