#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/shared_object.h"

/// True when the calling thread was told to give up its blocking waits. Every
/// wait of the project that has no other way to be woken looks at it at least
/// every 250 ms and then returns as if cancelled. Threads are never killed.
bool ThreadInterrupted();

/// The interrupt flag of one thread, for threads that are no CBaseThread: the
/// thread adopts it as its first act, its owner sets it.
class InterruptFlag {
 public:
  void Set() { set_->store(true); }
  /// Makes this the flag that ThreadInterrupted reads on the calling thread.
  void Adopt() const;

 private:
  std::shared_ptr<std::atomic<bool>> set_ = std::make_shared<std::atomic<bool>>(false);
};

/// An object that owns one thread: Init, Start, Stop, Join, Uninit, in this order.
/// The body is Run, which polls stop_requested(). An exception that leaves Run is
/// logged and ends the thread only.
class CBaseThread : public virtual SharedObject {
 public:
  CBaseThread();
  /// A thread still running is stopped, interrupted and waited for. By then the
  /// derived class is gone, so derived destructors must have joined it.
  ~CBaseThread() override;

  /// Clears the flags and stores the parameter, unless a thread is alive. Always 0.
  int Init(uint64_t parameter);
  /// 0, or -1 when the thread cannot be created.
  int Start();
  /// Asks the thread to end; may be called on the thread itself. Always 0.
  int Stop();
  /// Waits up to `timeout` milliseconds (-1: without limit), then interrupts the thread
  /// and waits 2 s more. 0: joined. -5: never started. -8: called on the thread itself.
  /// -110: still running; it was detached and keeps this object alive until it ends.
  /// Only an object owned by a shared_ptr can be left behind like this; for any other,
  /// Join goes on waiting.
  int Join(int timeout);
  int Uninit();

  bool running() const;
  bool stop_requested() const;
  uint64_t parameter() const;

 protected:
  virtual void Run() = 0;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

/// Names the calling thread (at most 15 bytes are kept).
void SetThreadName(const char* name);
