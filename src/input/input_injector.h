#pragma once

#include <bitset>
#include <cstdint>
#include <mutex>

class UInput;

/// Where the input of one viewer goes: into the X server through its XTEST extension, or into
/// the kernel through the virtual mice. Any thread may call it.
///
/// It knows what the viewer holds down, so that nothing stays down for the local user when the
/// viewer goes.
class InputInjector {
 public:
  InputInjector(bool use_xtest, UInput& mice) : use_xtest_(use_xtest), mice_(mice) {}
  ~InputInjector() { ReleaseAll(); }
  InputInjector(const InputInjector&) = delete;
  InputInjector& operator=(const InputInjector&) = delete;

  bool use_xtest() const { return use_xtest_; }

  /// Takes an X keycode, also for the virtual mice.
  void Key(uint8_t keycode, bool pressed);
  /// Takes an X button.
  void Button(uint8_t button, bool pressed);
  bool IsPressed(uint8_t button);
  void Move(int16_t x, int16_t y, bool relative);
  /// One step for each direction that is not 0: left and down are positive.
  void Wheel(int horizontal, int vertical);
  void ReleaseAll();

 private:
  // The callers of these hold mutex_.
  void SendKey(uint8_t keycode, bool pressed);
  void SendButton(uint8_t button, bool pressed);

  const bool use_xtest_;
  UInput& mice_;

  // Guards what is down. Held while sending, so that a release never overtakes its press.
  std::mutex mutex_;
  std::bitset<256> keys_;
  std::bitset<256> buttons_;
};
