#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/boost_asio.h"
#include "base/json.h"
#include "base/paths.h"
#include "base/timer.h"
#include "pipe/socket_connection.h"
#include "session/controller_links.h"
#include "usb/device_data.h"

/// Lends viewers' USB devices to this host.
///
/// The program `QMUsb`, which is delivered apart, gives the host virtual devices; the real ones
/// are with the viewers. This object starts and ends that program, and leads what the two say to
/// each other through: on the local socket of the program, frames as SocketConnection knows them,
/// of type 2 (JSON and a NUL) and 3 (DeviceData); to the viewers on their file-transfer channels.
/// In the log the program is [VHCI] and a viewer [STUB].
///
/// Any thread may call any operation. A device belongs to the channel that attached it, until it
/// is detached, the channel or its session ends, or the program is lost.
class CRemoteUSBManager : public UsbRedirection,
                          public SocketEvent,
                          public std::enable_shared_from_this<CRemoteUSBManager> {
 public:
  /// How viewers are reached.
  struct Links {
    /// Whether there is such a session, and it is allowed to lend devices.
    std::function<bool(int64_t session_id)> may_lend;
    /// One record on a file-transfer channel. False when it could not be queued.
    std::function<bool(int channel, const std::string& json, const void* data, size_t size)> send;
  };
  /// `program`: its path, which also names its socket.
  CRemoteUSBManager(std::shared_ptr<BoostAsio> pool, Links links,
                    std::string program = GetExeDir() + "/QMUsb");
  ~CRemoteUSBManager() override;

  // UsbRedirection
  bool IsInstalled() const override;
  /// Starts the program, or anew when it is lost. Blocks for up to 7 s then.
  bool Start() override;
  void Stop() override;
  void DetachSessionDevices(int64_t session_id) override;
  void DetachChannelDevices(int channel) override;
  void HandleStubRequest(const std::string& request, const std::string& hardware_id,
                         const void* data, size_t size, int channel, int64_t session_id) override;

  // SocketEvent
  void OnSocketData(SocketConnection* connection, uint8_t type, const void* data,
                    uint32_t length) override;
  void OnSocketError(SocketConnection* connection, int code) override;

 private:
  enum FrameType : uint8_t { FRAME_JSON = 2, FRAME_DEVICE_DATA = 3 };
  enum Command : int {
    CMD_PING = 1,
    CMD_INIT = 2,
    CMD_ATTACH = 512,
    CMD_DETACH = 513,
    RETURN_INIT = -CMD_INIT,
    RETURN_ATTACH = -CMD_ATTACH,
    RETURN_DETACH = -CMD_DETACH,
  };
  enum class InitState { Unknown, Success, Failed };

  struct Device {
    int channel = 0;
    int64_t session_id = 0;
    bool detach_seen = false;  // it may be attached again, and a detach be left unanswered
    bool attached = false;
    bool detaching = false;  // its viewer has asked for that, and an answer will come
  };
  using Devices = std::map<std::string, Device>;  // by hardware id

  // usb_program.cpp: the program and the link to it
  bool Connect();
  /// Waits for a program that has just been started. One that died is started anew.
  bool AwaitProgram();
  void EndProgram();
  void KillStalePrograms();
  bool ProgramEnded();
  std::shared_ptr<SocketConnection> connection();
  bool SendToVhci(uint8_t type, const void* body, size_t size);
  bool SendCommand(Command command, const std::string& hardware_id = "");
  /// Every second, so that a lost link is noticed.
  void SendVhciPing();
  void HandleReply(const Json& reply);

  // remote_usb_manager.cpp: the devices
  bool AttachUSBDevice(const std::string& hardware_id, int channel, int64_t session_id);
  bool DetachUSBDevice(const std::string& hardware_id, int channel);
  void ForwardStubData(const std::string& hardware_id, const void* data, size_t size,
                       int64_t session_id);
  void ForwardVhciData(const void* data, size_t size);
  void OnAttached(const std::string& hardware_id, int result);
  void OnDetached(const std::string& hardware_id, int result);
  void DetachDevices(const std::function<bool(const Device&)>& chosen);
  void OnDisconnected();
  /// The device that the program speaks of now; with devices_mutex_ held.
  Devices::iterator FindPresent(const std::string& hardware_id);
  void MarkDetached(const DeviceData& message);
  void RemoveHardwareID(const std::string& hardware_id);
  void SendToStub(int channel, const OrderedJson& json, const void* data = nullptr,
                  size_t size = 0);

  const std::shared_ptr<BoostAsio> pool_;
  const Links links_;
  const std::string program_;

  std::mutex lifecycle_mutex_;  // one Start or Stop at a time; guards pid_
  pid_t pid_ = -1;

  std::mutex connection_mutex_;  // guards connection_
  std::shared_ptr<SocketConnection> connection_;
  Timer ping_timer_;
  std::mutex send_mutex_;  // held for one frame
  std::atomic<InitState> init_state_ = InitState::Unknown;

  /// Held while the devices change and until the program is told, so that it hears in that order.
  std::mutex commands_mutex_;
  std::mutex devices_mutex_;  // guards the two below
  Devices devices_;
  /// Detaches that the program has yet to answer, of devices that are no longer in the table. What
  /// it says until then is about them, also when the same one is being attached again.
  std::map<std::string, int> leaving_;
};
