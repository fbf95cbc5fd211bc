#pragma once

#include <linux/input.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/unique_fd.h"

/// The system calls on input devices, so that tests can stand in for the devices.
struct InputDeviceCalls {
  std::function<int(const char* path)> open;
  std::function<int(int fd, unsigned long request, void* argument)> ioctl;
  std::function<ssize_t(int fd, const void* data, size_t size)> write;
  static InputDeviceCalls System();
};

/// Keeps the events of the local keyboards, mice and touch screens from everybody else.
///
/// The kernel gives a device back when its descriptor closes, so also when the service is
/// killed. Keyboards lose their lights when they are released; a thread lights them again.
class InputLock {
 public:
  explicit InputLock(std::string directory = "/dev/input",
                     InputDeviceCalls calls = InputDeviceCalls::System());
  ~InputLock();

  /// Takes all devices, after the lights of an earlier release are restored. Does nothing
  /// once closed, or when they are no longer `wanted` then: a Release after that finds them.
  void Grab(const std::function<bool()>& wanted = {});
  void Release();
  /// Releases for good: a Grab that is under way or comes later takes nothing.
  void Close();

  /// Watches the directory for devices that come and go.
  void Watch();
  /// True when one did since the last call. Never blocks.
  bool DevicesChanged();

 private:
  struct GrabbedDevice {
    std::string path;
    std::string name;
    UniqueFd fd;
    uint16_t leds_on = 0;  // one bit for each LED code
  };

  bool GrabDevice(const std::string& entry);
  bool IsCandidate(int fd, const std::string& name) const;
  /// Ends what somebody holds down: nobody else will see him let go.
  void ReleaseKeys(int fd);
  uint16_t ReadLeds(int fd) const;
  void RestoreLeds();
  void WriteLeds(const GrabbedDevice& device);

  const std::string directory_;
  const InputDeviceCalls calls_;
  std::atomic<bool> closed_ = false;

  std::mutex release_mutex_;  // one Release at a time; guards restore_leds_thread_
  std::thread restore_leds_thread_;

  std::mutex devices_mutex_;  // guards devices_ and restoring_
  std::condition_variable devices_free_;
  std::vector<GrabbedDevice> devices_;
  bool restoring_ = false;  // devices_ are released and wait for their lights

  std::mutex watch_mutex_;  // guards watch_
  UniqueFd watch_;
};
