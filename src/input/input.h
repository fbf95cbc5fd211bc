#pragma once

#include <array>
#include <atomic>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "base/base_obj.h"
#include "base/base_thread.h"
#include "base/boost_asio.h"
#include "capture/monitor_info.h"
#include "envdata/env_data.h"
#include "input/alt_gr_filter.h"
#include "input/control_msg.h"
#include "input/input_injector.h"
#include "input/pointer_position.h"
#include "input/uinput.h"

class ScreenMgr;
class XkbCommon;

/// Plays the mouse and keyboard of one viewer into the desktop.
///
/// Its thread "Input" reads the session's control stream until that ends, then lets go of all
/// keys and buttons and sends the parent "Exit". Close the stream, then call Stop and Join.
class CInput : public CBaseObj, public CBaseThread {
 public:
  using Clock = std::chrono::steady_clock;

  /// `key_hold`: how long a key is down that the viewer does not release itself.
  CInput(CBaseObj* parent, std::shared_ptr<BoostAsio> pool, std::shared_ptr<CEnvData> env_data,
         std::chrono::milliseconds key_hold, UInput& mice = UInput::Instance());
  ~CInput() override;

  /// 0, or -1 on failure.
  int Init();

  // Any thread may call these.
  /// For a viewer who has just lost the right to remote control. His further input is read and
  /// dropped. Waits for the desktop, however long it hangs.
  void ReleaseAll();
  /// Brings the lock keys into the viewer's state. Takes up to 0.75 s.
  void SyncKeyboardLocks(bool caps, bool num, bool scroll);
  /// When the viewer last did something; Clock::time_point::min() before that.
  Clock::time_point last_input_time() const { return last_input_time_; }

  // These too; drag and drop plays its own part with them.
  void MouseMove(int16_t x, int16_t y, bool relative);
  void MouseClick(uint8_t button, bool pressed);
  /// Whether this viewer holds the button.
  bool IsPressed(uint8_t button) const;
  void InjectKeycode(uint8_t keycode, bool pressed);

 private:
  void Run() override;
  void WaitForRights();
  void WaitForDisplay();
  /// The bytes of one whole message, or what the failed receive returned.
  int Receive(ControlMsg* message);
  void Handle(const ControlMsg& message);
  /// The monitor in whose window this viewer works; 0 unless each monitor has one.
  int32_t Window(const ScreenMgr& screen) const;

  void PressAt(uint8_t button, PointerPosition position, const ControlMsg& message);
  void OnButton(uint8_t button, const ControlMsg& message, bool pressed);
  void OnExtraButton(const ControlMsg& message);
  void OnWheel(const ControlMsg& message);

  void OnKey(const ControlMsg& message);
  uint8_t ToKeycode(const ViewerKey& key, bool* toggle);
  /// Before anything that left Ctrl may change.
  void PressWaitingCtrl();
  void ReleaseLater(uint8_t keycode);
  void OnCharacter(uint32_t unit);
  void TypeCodePoint(uint32_t code_point);

  const std::shared_ptr<BoostAsio> pool_;
  const std::shared_ptr<CEnvData> env_data_;
  const std::chrono::milliseconds key_hold_;
  const std::shared_ptr<InputInjector> injector_;  // shared with release timers
  std::chrono::milliseconds release_delay_{0};     // 0: releases go through at once

  std::atomic<Clock::time_point> last_input_time_ = Clock::time_point::min();
  std::atomic<int32_t> monitor_id_ = 0;  // of monitor_

  static inline std::mutex lock_keys_mutex_;  // one viewer at a time changes the lock keys

  // The thread's own.
  MonitorInfo monitor_;
  /// What was pressed for each key of the viewer's that is down. The key may mean another one when
  /// it is released, since somebody has switched the layout.
  std::array<uint8_t, 3 * 256> pressed_as_{};
  RelativePointer relative_pointer_;
  AltGrFilter alt_gr_;
  std::map<uint8_t, boost::asio::steady_timer> release_timers_;  // by keycode
  uint32_t utf16_high_ = 0;  // waits for its low half; 0: none does
};
