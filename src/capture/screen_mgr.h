#pragma once

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/boost_asio.h"
#include "base/timer.h"
#include "capture/borrowed_desktops.h"
#include "capture/input_lock.h"
#include "capture/keyboard_map.h"
#include "capture/monitor_info.h"
#include "capture/xcb.h"
#include "datachannel/item_channel.h"
#include "desktop/session.h"

class PortalManager;

/// What the screen manager needs from the parts above it. ServiceProcess fills it before it makes
/// the first ScreenMgr; whatever is empty does not exist. None is called with a lock held.
struct ScreenHooks {
  /// The display pauses for a change of user.
  std::function<void()> display_pauses;
  /// The owner of the clipboard selection has changed.
  std::function<void()> clipboard_changed;
  std::function<void()> notify_switch_monitor;
  /// The screencast program fails again and again.
  std::function<void()> end_sessions;
  /// For every session, for as long as the display is away.
  std::function<void(bool enable)> update_file_transfer_status;
  std::function<void()> request_sync_keyboard_locks;
  std::function<std::shared_ptr<KeyboardMap>()> make_keyboard_map;
  /// The size that the absolute virtual mouse covers.
  std::function<void(int width, int height)> resize_absolute_mouse;
};

/// The service's link to the desktop of the active user: one X connection, the list of
/// monitors, their modes, blank screen and the lock of local input devices.
///
/// One object serves at a time and is reached through Instance(); each user takes a copy of
/// the pointer. Start-up makes the first one and calls GiveBack; session control makes a new
/// one for the first of several sessions, starts it for each, and stops it after the last.
/// An object starts once only. Its thread "ScreenMgr" reads X events and follows the active
/// user to another display, and to the next X server when one ends.
class ScreenMgr : public std::enable_shared_from_this<ScreenMgr> {
 public:
  /// Width, height, hot spot x and y, row stride in bytes, length (not 0) and premultiplied
  /// ARGB pixels of a new pointer shape, valid during the call.
  using CursorSignal = boost::signals2::signal<void(uint16_t, uint16_t, uint16_t, uint16_t,
                                                    uint16_t, uint64_t, const uint32_t*)>;

  static ScreenHooks& Hooks();
  static std::shared_ptr<ScreenMgr> Instance();
  /// Puts a new object in place, then stops and releases the old one.
  static void SetInstance(std::shared_ptr<ScreenMgr> screen);

  /// Connects and lists the monitors; takes up to 4 s when there is no X server.
  ScreenMgr(std::shared_ptr<BoostAsio> pool, bool multi_window_supported);
  ~ScreenMgr();

  void Start();
  /// Gives screen, input devices and, once no session is left, the resolution back. Does not
  /// wait for the thread.
  void Stop();
  /// Gives the user at the screen back what viewers have changed on his desktop, also in a run that
  /// was killed. Who can't be reached now gets it later, unless this object serves viewers then.
  void GiveBack();

  bool IsReady() const { return ready_; }
  bool IsPaused() const { return paused_; }
  /// For good: by Stop, or because the display was lost.
  bool stopped() const { return stop_; }
  /// How often it has followed the user to another X server, counted at the end of each pause.
  /// Whoever connected before must connect anew.
  uint32_t GetMoveCount() const { return move_count_; }
  Xcb& GetXcb() { return xcb_; }
  /// Null without the input part.
  std::shared_ptr<KeyboardMap> GetXkbCommon() const { return keyboard_; }

  /// The display could not be reached again after a change of user.
  boost::signals2::signal<void()> connect_failed_signal_;
  CursorSignal cursor_signal_;

  // Monitors.
  /// Rebuilds the list. `change` (may be null): physical monitors gained or lost.
  bool UpdateMonitorInfo(int* change = nullptr);
  std::vector<MonitorInfo> GetMonitorList() const;
  /// Entries of the list, or of the physical monitors only.
  size_t GetMonitorCount(bool physical) const;
  bool GetMonitorInfo(int32_t id, MonitorInfo* monitor) const;
  /// The monitor that viewers work on.
  bool GetActiveMonitorInfo(MonitorInfo* monitor) const;
  /// What a captor needs of the same two, without copying texts. Id 0: the active monitor.
  bool GetMonitorView(int32_t id, MonitorView* view) const;
  int32_t GetActiveMonitorId() const;
  /// False when there is no such monitor or it is active already.
  bool SetActiveMonitorWithId(int32_t id);
  void SetMonitorBorderInfo(int32_t id, const MonitorBorderInfo& border);

  uint32_t GetActiveMonitor() const { return active_monitor_; }
  /// The viewer shows all monitors in one window, or each in its own.
  bool IsAllInOneMonitor() const { return all_in_one_; }
  bool IsMultiWindowMode() const { return multi_window_; }
  uint32_t GetClientActiveId() const { return client_active_id_; }
  /// Of the viewer who changed windows last. Does nothing when there is no such monitor.
  void SetClientActiveId(uint32_t id);

  /// Data channels that are told of the monitors, by session handle. Null removes one.
  void AddDataChannel(int32_t session, std::shared_ptr<ItemChannel> channel);
  /// At the end of a session, with or without a channel: forgets what it was allowed, too.
  void RemoveDataChannel(int32_t session);
  /// Sends "MMI.DAT" to all of them; takes 0.3 s to 3 s for each. While one call does that, others
  /// return at once: it then sends the newest list.
  void SendMonitorInfoFile();

  // Resolution of the active monitor.
  /// Remembers the mode that RestoreMonitorResolution brings back.
  void SaveActiveMonitor();
  /// `nearest`: or the largest size of that shape that fits.
  bool SetMonitorResolution(uint32_t width, uint32_t height, bool nearest);
  /// Does nothing while a session's data channel is registered.
  void RestoreMonitorResolution();
  /// The mode for that size, 0 when there is none; `nearest` changes the size to the mode's.
  uint32_t FindOutputMode(uint32_t* width, uint32_t* height, bool nearest);

  // Blank screen and local input.
  /// Whether that session's viewer may control this host. When none may, nobody blanks the screen;
  /// one that is blank stays so.
  void SetRemoteControl(int32_t session, bool enable);
  /// Whether any viewer may do more than watch, as far as that has been decided.
  bool IsRemoteControlled() const;
  void SetBlankScreen(bool on);
  /// These apply the settings "BlankScreen" and "LockKBMS", now and then again and again.
  void OnBlankScreenTimer();
  void OnLockKbmsTimer();

  // A Wayland desktop is filmed by a program of its own.
  /// Whether its pictures carry the pointer. False: there is no program that could be told.
  bool SetPortalShowCursor(bool show);

 private:
  using Task = void (ScreenMgr::*)();

  bool ConnectXServer();
  /// Asks the server for its events. Only while the thread reads them: they pile up otherwise, in
  /// the user's server.
  void SelectEvents();
  void BindKeyboard();
  /// Lets go of what viewers may have left down, on a display that we come to or leave.
  void ReleaseInput();

  static void Run(std::weak_ptr<ScreenMgr> weak);
  /// One pass of the thread; false ends it.
  bool RunOnce();
  void HandleXEvents();
  void HandleKeyboardEvent(const xcb_generic_event_t* event);
  void OnCursorChanged();
  /// False when the object stops meanwhile.
  bool Sleep(std::chrono::milliseconds time);

  void OnActiveUserChanged(uint32_t uid);
  void Pause();
  bool ReconnectXServer();
  void SendUpdatedMonitorInfos();
  void PostClipboardChange();
  void RefreshMonitors();
  void GrabDevices();
  void OnGiveBackTimer();

  /// Both run the task on the pool if the object still lives then.
  void Post(Task task);
  void Arm(Timer& timer, std::chrono::milliseconds delay, Task task);

  struct Owner {
    int64_t uid;
    bool greeter;
    bool wayland;
  };
  // The screencast program; nothing of this exists on an X11 desktop.
  std::shared_ptr<PortalManager> Portal() const;
  /// The former program ends.
  void ReplacePortal(std::shared_ptr<PortalManager> portal);
  void StartPortal();
  void OnPortalLayout();
  void OnPortalFailure();
  /// Tells the program of a viewer's wish, now or once it is there.
  void SendPortalWish();
  /// A mode of the X server in the words of BorrowedDesktops, which outlive that server.
  std::string PortalMode(uint32_t mode) const;
  bool RestorePortalMode(const MonitorInfo& monitor, const std::string& mode);
  /// The program without a viewer, when it is needed for that.
  std::shared_ptr<PortalManager> MakePortalToGiveBack();
  /// The sizes that the compositor uses in place of those of its X server.
  void ApplyPortalLayout(std::vector<MonitorInfo>* monitors) const;

  /// Whose desktop we are connected to; while paused, not that of the active user.
  Owner GetOwner() const;
  void SendMonitorInfo(int32_t session, const ItemChannel& channel, const std::string& json);
  /// The entry that viewers chose; in multi-window mode the one that stands for all.
  bool GetWatchedEntry(MonitorInfo* monitor) const;
  bool ChooseMonitor(int32_t id);

  // Building the list; the callers hold control_mutex_.
  bool RebuildMonitors(int* change);
  void AddVirtualMonitor(std::vector<MonitorInfo>* monitors);
  void AddAllMonitors(std::vector<MonitorInfo>* monitors);
  /// Notes the mode with the desktop if `change` sets it.
  bool ChangeMode(BorrowedDesktops::Desktop& desktop, uint32_t mode,
                  const std::function<bool()>& change);
  /// False when the desktop can't be reached.
  bool RestoreMode(const BorrowedDesktops::Desktop& desktop);
  /// False when the display could not be reached.
  bool SwitchBlank(bool on);

  // The callers of these hold monitor_mutex_.
  std::optional<size_t> FindMonitor(int32_t id) const;
  std::optional<size_t> FindActiveMonitor() const;
  void FollowActiveMonitor();
  void FollowLostMonitors();
  std::string MonitorInfoJson() const;

  const std::shared_ptr<BoostAsio> pool_;
  const bool multi_window_supported_;
  Xcb xcb_;
  const std::shared_ptr<KeyboardMap> keyboard_;
  InputLock input_lock_;

  std::atomic<bool> ready_ = false;
  std::atomic<bool> started_ = false;  // stays so
  std::atomic<bool> paused_ = false;
  std::atomic<uint32_t> move_count_ = 0;
  std::atomic<bool> stop_ = false;
  // Where the events of the present connection begin; the thread's, 0 without the extension.
  uint8_t xfixes_first_event_ = 0;
  uint8_t randr_first_event_ = 0;
  uint8_t xkb_first_event_ = 0;

  mutable std::mutex session_mutex_;  // guards the four below
  Systemd::Session session_;
  int64_t uid_ = -1;
  std::chrono::steady_clock::time_point pause_time_;       // of the last change of user or loss
  std::chrono::steady_clock::time_point connected_pause_;  // of the one that we followed

  // Held for as long as it takes to read or change monitors, modes or gamma, so that one
  // happens after the other. Taken before monitor_mutex_. Guards the two below.
  std::mutex control_mutex_;
  BorrowedDesktops borrowed_;
  boost::signals2::scoped_connection user_returns_;

  // Guards the list and what belongs to it. Held for moments only: captors ask for each
  // frame, the input injector for each key.
  mutable std::mutex monitor_mutex_;
  std::vector<MonitorInfo> monitor_list_;
  size_t physical_monitor_count_ = 0;
  std::string active_monitor_key_;
  std::map<int32_t, std::shared_ptr<ItemChannel>> data_channels_;
  std::map<int32_t, bool> remote_control_;  // of the sessions that the back end has decided on
  bool sending_info_ = false;               // a thread is in SendMonitorInfoFile
  bool info_outdated_ = false;              // that thread must send it once more
  // Written under monitor_mutex_, read without it.
  std::atomic<uint32_t> primary_monitor_ = 0;
  std::atomic<uint32_t> active_monitor_ = 0;
  std::atomic<bool> all_in_one_ = false;
  std::atomic<bool> multi_window_ = false;
  std::atomic<uint32_t> client_active_id_ = 1;

  mutable std::mutex portal_mutex_;  // guards portal_
  std::shared_ptr<PortalManager> portal_;
  std::atomic<int> portal_failures_ = 0;  // since the last change of user
  std::atomic<bool> portal_show_cursor_ = true;

  std::mutex wake_mutex_;  // with wake_: ends sleeps when stop_ is set
  std::condition_variable wake_;
  boost::signals2::scoped_connection user_changed_;
  std::thread thread_;

  Timer monitor_update_timer_;
  Timer blank_screen_timer_;
  Timer lock_kbms_timer_;
  Timer selection_timer_;
  Timer give_back_timer_;
  Timer portal_timer_;
};

/// The factor by which the source fits into the target, or with `fill` covers it.
float GetScaleRatio(int source_width, int source_height, int target_width, int target_height,
                    bool fill);
/// scale * value + offset, rounded.
int ScalePosition(int value, int offset, float scale);
