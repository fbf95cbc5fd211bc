#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class FiniteMach;

/// A signal for the state a machine is in, handled at once on the sender's thread.
struct MachSignal {
  MachSignal(int type, const char* name, uint64_t value) : type(type), name(name), value(value) {}
  virtual ~MachSignal() = default;

  int type;
  const char* name;  // for the log; may be null
  uint64_t value;
};

class MachState {
 public:
  MachState(const char* name, FiniteMach* owner, int fallback)
      : name_(name), owner_(owner), fallback_(fallback) {}
  virtual ~MachState() = default;

  /// The state to enter in place of `to`. May block; signals reach this state
  /// meanwhile.
  virtual int Redirect(int to) { return to; }
  /// false: the machine goes to the fallback state.
  virtual bool Enter() = 0;
  /// The next state for a posted code.
  virtual int OnEvent(int code) = 0;
  virtual void OnSignal(MachSignal* signal);
  virtual void DoCleanUp() = 0;

  const char* name() const { return name_; }
  int fallback() const { return fallback_; }

 protected:
  FiniteMach* owner() const { return owner_; }

 private:
  const char* name_;
  FiniteMach* owner_;
  int fallback_;
};

/// A state machine with one worker thread that takes posted codes one by one.
///
/// Signals go to the current state on the sender's thread, without a lock. State 0 is
/// the end: the worker returns when it is reached. An exception from a state counts as
/// a failed Enter or as "stay". A derived class whose members the states use calls Stop
/// in its destructor.
class FiniteMach {
 public:
  FiniteMach(int state_count, const char* name);
  virtual ~FiniteMach();

  void RegisterState(int index, std::unique_ptr<MachState> state);
  void Start();
  /// Ends the worker and returns its result.
  int Stop();
  void Transition(int to);
  void PostEvent(int code);
  void DeliverSignal(MachSignal* signal);

  int CurrentIndex() const { return current_; }
  /// How many codes led somewhere: grows also when a state is entered again.
  uint64_t Steps() const { return steps_; }
  /// For work that goes on to its next slow part: that counts as a step too.
  void CountStep() { ++steps_; }
  std::string CurrentStateName() const;
  bool IsRunning() const { return running_; }
  std::string Name() const { return name_; }

 private:
  int Work();
  MachState* State(int index) const;
  void CleanUp(MachState* state);
  /// False when the machine was stopped meanwhile.
  bool PauseBeforeRetry();

  const std::string name_;
  std::vector<std::unique_ptr<MachState>> states_;  // fixed once the machine runs
  std::atomic<int> current_ = -1;
  std::atomic<uint64_t> steps_ = 0;
  std::atomic<bool> running_ = false;
  std::mutex mutex_;  // guards codes_ and stopped_
  std::condition_variable posted_;
  std::deque<int> codes_;
  bool stopped_ = false;  // by Stop; running_ is also false before Start
  std::future<int> worker_;
};
