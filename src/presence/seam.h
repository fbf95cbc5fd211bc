#pragma once

#include <condition_variable>
#include <mutex>

/// A pointer to an object that may go away while other threads call it.
///
/// `seam.Use()->Method()` keeps the target in place until the call returns. Set waits for
/// such calls, so the old target may be destroyed right after it; it must not run inside one.
template <class T>
class Seam {
 public:
  /// `absent` stands in while there is no target.
  explicit Seam(T* absent = nullptr) : absent_(absent), target_(absent) {}

  void Set(T* target) {
    std::unique_lock lock(mutex_);
    target_ = absent_;  // also for the calls that running ones make
    idle_.wait(lock, [this] { return uses_ == 0; });
    if (target) target_ = target;
  }

  class Hold {
   public:
    explicit Hold(Seam& seam) : seam_(seam) {
      std::lock_guard lock(seam_.mutex_);
      ++seam_.uses_;
      target_ = seam_.target_;
    }
    ~Hold() {
      std::lock_guard lock(seam_.mutex_);
      if (--seam_.uses_ == 0) seam_.idle_.notify_all();
    }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;
    T* operator->() const { return target_; }
    explicit operator bool() const { return target_ != nullptr; }

   private:
    Seam& seam_;
    T* target_;
  };
  Hold Use() { return Hold(*this); }

 private:
  T* const absent_;
  std::mutex mutex_;  // guards target_ and uses_; not held during a call
  std::condition_variable idle_;
  T* target_;
  int uses_ = 0;
};
