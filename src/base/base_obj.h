#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "base/shared_object.h"

/// One event between CBaseObj objects. `data` is a value or a pointer; nobody
/// copies or frees what it points to, so a pointer may only travel in a
/// synchronous delivery.
struct ObjEvent {
  int32_t type = 0;
  int32_t arg = 0;
  uint64_t data = 0;
  uint8_t flag = 0;
  bool latest = false;  // takes the place of one of its type that is still queued
};

/// An object that receives events, synchronously on the sender's thread or
/// queued for the dispatcher thread "ObjMgr" (see CObjMgr).
///
/// Objects are linked by signal names; an event that no link takes climbs to the
/// parent, which is how failures reported as "Exit" reach the session and the
/// controller. Links, parent and children are held as ids, so any object may die
/// at any time. An object that can die while the service runs is owned by a
/// std::shared_ptr; deliveries keep it alive while its handler runs. Its last reference
/// may therefore go on the dispatcher thread.
class CBaseObj : public virtual SharedObject {
 public:
  explicit CBaseObj(CBaseObj* parent = nullptr);
  ~CBaseObj() override;

  /// async: appends a copy to this object's queue, which keeps the newest 256.
  /// Otherwise runs HandleEvent now, on the caller's thread.
  virtual void PostEvent(ObjEvent* event, bool async);
  /// Handles the oldest queued event on the calling thread, if there is one.
  /// Returns whether there was one.
  virtual bool ProcessEvent();
  virtual void HandleEvent(const ObjEvent* event);

  /// Links `receiver` under `signal`, in front of earlier links of that name. An
  /// identical link is ignored.
  void Connect(const char* signal, CBaseObj* receiver);
  /// Gives the event to each live receiver of `signal`, newest link first. When
  /// none took it, it is queued to the parent (delivered at once when it carries
  /// data and `async` is false, because a pointer dies with the call).
  void SendSignal(const char* signal, ObjEvent* event, bool async);
  void SendToChildren(ObjEvent* event, bool async);

  /// true: this object's own thread calls ProcessEvent; the dispatcher leaves its
  /// queue alone.
  void SetOwnThread(bool own);

  uint64_t id() const { return id_; }

 private:
  friend class CObjMgr;

  struct Link {
    std::string signal;
    uint64_t receiver;
  };

  // Guarded by the registry's mutex.
  std::vector<Link> links_;  // newest first
  std::vector<uint64_t> children_;
  uint64_t parent_ = 0;

  uint64_t id_ = 0;

  std::mutex queue_mutex_;  // guards queue_; never held in a handler
  std::deque<ObjEvent> queue_;
  std::atomic<bool> has_events_ = false;  // lets the dispatcher pass by without the mutex
  std::atomic<bool> own_thread_ = false;
};
