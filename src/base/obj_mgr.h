#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

class CBaseObj;

/// Registry of all live CBaseObj objects with their links, and the thread
/// "ObjMgr" that hands each object at most one queued event a pass.
///
/// The registry mutex is held for look-ups only, never while a handler runs or an
/// object's queue is locked. Never destroyed: objects may outlive main.
class CObjMgr {
 public:
  static CObjMgr& Instance();

  /// Ends the dispatcher thread. Queued events stay unhandled from then on.
  void Stop();
  /// Pause between two passes, 300 ms unless a test wants it shorter.
  void SetPassInterval(std::chrono::milliseconds interval);

 private:
  friend class CBaseObj;
  struct Entry;
  class Delivery;

  CObjMgr();
  ~CObjMgr() = delete;
};
