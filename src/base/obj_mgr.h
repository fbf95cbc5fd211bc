#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "base/shared_object.h"

class CBaseObj;

/// Registry of all live CBaseObj objects, and the thread "ObjMgr" that hands each
/// object at most one queued event a pass.
///
/// The registry mutex is held for look-ups only, never while a handler runs or an
/// object's queue is locked. Never destroyed: objects may outlive main.
class CObjMgr {
 public:
  static CObjMgr& Instance();

  /// Ends the dispatcher; queued events stay unhandled from then on. False when a
  /// handler still runs after `limit`.
  bool Stop(std::chrono::milliseconds limit = std::chrono::seconds(2));
  /// Pause between two passes, 300 ms unless a test wants it shorter.
  void SetPassInterval(std::chrono::milliseconds interval);

 private:
  friend class CBaseObj;

  /// A live object, kept alive when it is shared-owned. Objects that are not must
  /// outlive whoever may send to them.
  struct Target {
    CBaseObj* object = nullptr;
    std::shared_ptr<SharedObject> keep;
  };

  /// `owned` is the same object. Kept apart, since finding its virtual base is no longer safe
  /// once a destructor runs on another thread.
  struct Entry {
    CBaseObj* object;
    SharedObject* owned;
  };

  CObjMgr();
  ~CObjMgr() = delete;

  uint64_t Add(CBaseObj* object, CBaseObj* parent);
  void Remove(CBaseObj* object);
  /// An empty target when the object is gone or going.
  Target Find(uint64_t id);
  Target FindLocked(uint64_t id);

  void Dispatch();
  void RunPass();

  std::mutex mutex_;  // guards all below, and the links, parent and children of each object
  std::unordered_map<uint64_t, Entry> objects_;
  uint64_t last_id_ = 0;
  std::chrono::milliseconds interval_{300};
  bool stopping_ = false;
  bool running_ = true;
  std::condition_variable changed_;  // interval_, stopping_ or running_

  std::vector<uint64_t> due_;  // the dispatcher's own: objects with events in this pass
};
