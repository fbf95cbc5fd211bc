#pragma once

#include <cstdint>
#include <mutex>

#include "base/unique_fd.h"
#include "capture/input_lock.h"

/// Two virtual mice of the kernel: one with absolute positions, whose axes span the screen, and
/// a relative one that also carries the keys.
///
/// Only root can make them; without them every operation does nothing. They vanish with the
/// process. Any thread may call any operation.
class UInput {
 public:
  /// The process's own pair. main creates and destroys the devices.
  static UInput& Instance();

  explicit UInput(InputDeviceCalls calls = DeviceCalls());
  ~UInput() { Destroy(); }
  UInput(const UInput&) = delete;
  UInput& operator=(const UInput&) = delete;

  void Create(int width, int height);
  void Destroy();
  /// Makes the absolute mouse anew. False when there is none now, or for an empty size, which
  /// changes nothing.
  bool ResizeAbsoluteMouse(int width, int height);
  bool IsReady();

  /// Codes and values are those of linux/input-event-codes.h.
  void SendKey(int code, int value);
  void SendButton(int code, int value);
  void MoveAbsolute(int x, int y);
  void MoveRelative(int dx, int dy);
  /// A single event of the absolute mouse, without the report that ends a group.
  void EmitAbsolute(int type, int code, int value);

 private:
  static InputDeviceCalls DeviceCalls();

  // The callers of these hold mutex_.
  bool Setup(UniqueFd& device, bool absolute, int width, int height);
  void Remove(UniqueFd& device);
  void Emit(const UniqueFd& device, int type, int code, int value);

  const InputDeviceCalls calls_;

  std::mutex mutex_;  // guards both devices; held while writing, so that events stay in groups
  UniqueFd absolute_;
  UniqueFd relative_;
};
