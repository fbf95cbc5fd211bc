#include "base/finite_mach.h"

#include <chrono>
#include <exception>
#include <optional>
#include <utility>

#include "base/base_thread.h"
#include "base/logger.h"

namespace {

constexpr char kTag[] = "Cloud";
constexpr std::chrono::seconds kRetryPause{1};

/// Runs one operation of a state. Its exception becomes `on_exception`.
template <typename Result, typename Operation>
Result Guarded(const std::string& machine, Result on_exception, Operation operation) {
  try {
    return operation();
  } catch (const std::exception& e) {
    LogError(LOG_QMF, "[{}] {} caught exception: {}", kTag, machine, e.what());
  } catch (...) {
    LogError(LOG_QMF, "[{}] {} caught exception: {}", kTag, machine, "unknown");
  }
  return on_exception;
}

}  // namespace

void MachState::OnSignal(MachSignal*) {
  LogWarning(LOG_QMF, "[{}] [{}] state {} signal ignored", kTag, owner_->Name(), name_);
}

FiniteMach::FiniteMach(int state_count, const char* name) : name_(name), states_(state_count) {}

FiniteMach::~FiniteMach() { Stop(); }

void FiniteMach::RegisterState(int index, std::unique_ptr<MachState> state) {
  if (index >= 0 && index < static_cast<int>(states_.size())) states_[index] = std::move(state);
}

void FiniteMach::Start() {
  if (worker_.valid()) return;
  running_ = true;  // before the worker exists, so that an early Stop is not lost
  worker_ = std::async(std::launch::async, [this] { return Work(); });
}

int FiniteMach::Stop() {
  {
    std::lock_guard lock(mutex_);
    running_ = false;
    stopped_ = true;
  }
  posted_.notify_all();
  if (!worker_.valid()) return 0;
  return Guarded(name_, 0, [this] { return worker_.get(); });
}

int FiniteMach::Work() {
  SetThreadName(name_.c_str());
  while (current_ != 0) {
    int code;
    {
      std::unique_lock lock(mutex_);
      posted_.wait(lock, [this] { return !running_ || !codes_.empty(); });
      if (!running_) break;
      code = codes_.front();
      codes_.pop_front();
    }
    int from = current_;
    std::string from_name = CurrentStateName();
    MachState* state = State(from);
    std::optional<int> to = from;
    if (state)
      to = Guarded(name_, std::optional<int>(),
                   [&] { return std::optional<int>(state->OnEvent(code)); });
    if (!to) continue;
    Transition(*to);
    MachState* chosen = State(*to);
    LogTrace(LOG_QMF, "[{}] ({}:{}) [{}] state change {} => {} result {}", kTag, "finite_mach.cpp",
             __LINE__, name_, from_name, chosen ? chosen->name() : "", CurrentStateName());
  }
  return 0;
}

void FiniteMach::Transition(int to) {
  if (!State(to)) return;
  if (MachState* left = State(current_)) CleanUp(left);
  ++steps_;

  for (size_t failures = 0; State(to);) {
    current_ = to;  // signals must reach the state that waits in Redirect
    int redirected = Guarded(name_, to, [&] { return State(to)->Redirect(to); });
    if (State(redirected)) current_ = to = redirected;

    MachState* state = State(to);
    if (Guarded(name_, false, [&] { return state->Enter(); })) return;
    CleanUp(state);

    // A state may fall back to itself, or several to each other: try on, but not in a
    // spin.
    ++failures;
    if ((state->fallback() == to || failures >= states_.size()) && !PauseBeforeRetry()) return;
    to = state->fallback();
  }
}

void FiniteMach::CleanUp(MachState* state) {
  Guarded(name_, false, [&] {
    state->DoCleanUp();
    return true;
  });
}

bool FiniteMach::PauseBeforeRetry() {
  std::unique_lock lock(mutex_);
  return !posted_.wait_for(lock, kRetryPause, [this] { return stopped_; });
}

void FiniteMach::PostEvent(int code) {
  {
    std::lock_guard lock(mutex_);
    codes_.push_back(code);
  }
  posted_.notify_all();
}

void FiniteMach::DeliverSignal(MachSignal* signal) {
  MachState* state = State(current_);
  if (signal && state) state->OnSignal(signal);
}

std::string FiniteMach::CurrentStateName() const {
  MachState* state = State(current_);
  return state ? state->name() : "";
}

MachState* FiniteMach::State(int index) const {
  return index >= 0 && index < static_cast<int>(states_.size()) ? states_[index].get() : nullptr;
}
