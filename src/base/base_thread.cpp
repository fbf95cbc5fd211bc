#include "base/base_thread.h"

#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>

#include "base/logger.h"

using std::chrono::milliseconds;

namespace {

constexpr char kTag[] = "CBaseThread";
constexpr milliseconds kInterruptGrace{2000};
constexpr milliseconds kReportEvery{10000};

thread_local std::shared_ptr<std::atomic<bool>> t_interrupted;

}  // namespace

bool ThreadInterrupted() { return t_interrupted && t_interrupted->load(); }

void InterruptFlag::Adopt() const { t_interrupted = set_; }

void SetThreadName(const char* name) {
  pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
}

/// Shared with the thread, which may outlive the object that started it.
struct CBaseThread::State {
  std::atomic<bool> running = false;
  std::atomic<bool> stop = false;
  std::atomic<uint64_t> parameter = 0;

  std::mutex mutex;  // guards all below
  std::condition_variable ended;
  std::thread thread;
  InterruptFlag interrupt;
  bool alive = false;
  std::shared_ptr<SharedObject> left_behind;  // the object, when Join gave up on the thread

  bool WaitForEnd(std::unique_lock<std::mutex>& lock, milliseconds limit) {
    return ended.wait_for(lock, limit, [this] { return !alive; });
  }

  std::string ThreadName() {
    char name[16] = "";
    pthread_getname_np(thread.native_handle(), name, sizeof(name));
    return name;
  }

  /// Waits without limit for a thread that nobody may leave behind.
  void Outwait(std::unique_lock<std::mutex>& lock) {
    while (!WaitForEnd(lock, kReportEvery))
      LogError(LOG_OBJ, "[{}] Still waiting for thread {}", kTag, ThreadName());
  }

  void JoinEnded(std::unique_lock<std::mutex>& lock) {
    std::thread ended_thread = std::move(thread);
    lock.unlock();
    if (ended_thread.joinable()) ended_thread.join();
  }
};

CBaseThread::CBaseThread() : state_(std::make_shared<State>()) {}

CBaseThread::~CBaseThread() {
  std::unique_lock lock(state_->mutex);
  if (!state_->thread.joinable()) return;
  state_->stop = true;
  if (state_->thread.get_id() == std::this_thread::get_id()) {
    state_->thread.detach();
    return;
  }
  state_->interrupt.Set();
  state_->Outwait(lock);
  state_->JoinEnded(lock);
}

int CBaseThread::Init(uint64_t parameter) {
  std::lock_guard lock(state_->mutex);
  if (state_->alive) return 0;
  state_->running = false;
  state_->stop = false;
  state_->parameter = parameter;
  return 0;
}

int CBaseThread::Start() {
  std::lock_guard lock(state_->mutex);
  if (state_->alive) return -1;
  if (state_->thread.joinable()) state_->thread.join();  // its body has already ended

  state_->interrupt = InterruptFlag();
  state_->alive = true;
  state_->running = true;
  try {
    state_->thread = std::thread([this, state = state_, interrupt = state_->interrupt] {
      interrupt.Adopt();
      try {
        Run();
      } catch (const std::exception& e) {
        LogError(LOG_OBJ, "[{}] Thread ended by exception: {}", kTag, e.what());
      } catch (...) {
        LogError(LOG_OBJ, "[{}] Thread ended by an unknown exception", kTag);
      }
      // From here on the object may be gone.
      std::shared_ptr<SharedObject> left_behind;
      {
        std::lock_guard lock(state->mutex);
        state->running = false;
        state->alive = false;
        left_behind = std::move(state->left_behind);
        state->ended.notify_all();
      }
    });
  } catch (const std::system_error& e) {
    state_->alive = false;
    state_->running = false;
    LogError(LOG_OBJ, "[{}] Cannot create thread: {}", kTag, e.what());
    return -1;
  }
  LogDebug(LOG_OBJ, "[{}] ({}:{}) pthread(0x{:x}) created", kTag, "base_thread.cpp", __LINE__,
           state_->thread.native_handle());
  return 0;
}

int CBaseThread::Stop() {
  std::lock_guard lock(state_->mutex);
  state_->stop = true;
  if (state_->thread.joinable())
    LogDebug(LOG_OBJ, "[{}] ({}:{}) pthread(0x{:x}) stopping", kTag, "base_thread.cpp", __LINE__,
             state_->thread.native_handle());
  return 0;
}

int CBaseThread::Join(int timeout) {
  std::unique_lock lock(state_->mutex);
  if (!state_->thread.joinable()) return -5;
  if (state_->thread.get_id() == std::this_thread::get_id()) return -8;

  if (timeout < 0) {
    state_->ended.wait(lock, [this] { return !state_->alive; });
  } else if (!state_->WaitForEnd(lock, milliseconds(timeout))) {
    state_->interrupt.Set();
    if (!state_->WaitForEnd(lock, kInterruptGrace)) {
      if (!state_->thread.joinable()) return -110;  // another Join left it behind
      // Null in the object's destructor, or when nobody shares it.
      if (auto self = weak_from_this().lock()) {
        LogError(LOG_OBJ, "[{}] Thread {} does not end, left behind", kTag, state_->ThreadName());
        state_->left_behind = std::move(self);
        state_->thread.detach();
        return -110;
      }
      state_->Outwait(lock);
    }
  }
  state_->JoinEnded(lock);
  return 0;
}

int CBaseThread::Uninit() {
  std::lock_guard lock(state_->mutex);
  if (!state_->alive) state_->stop = false;
  return 0;
}

bool CBaseThread::running() const { return state_->running; }
bool CBaseThread::stop_requested() const { return state_->stop; }
uint64_t CBaseThread::parameter() const { return state_->parameter; }
