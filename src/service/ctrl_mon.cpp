#include "service/ctrl_mon.h"

#include <unistd.h>

#include <csignal>

#include "base/base_thread.h"
#include "base/logger.h"
#include "presence/be_mach.h"

namespace {

constexpr char kTag[] = "CtrlMon";
constexpr int kBlocks = 5;  // polls without a change of state
constexpr int kHangs = 60;

void KillSelf() { kill(getpid(), SIGKILL); }

/// In these the machine waits for something from outside, for as long as it takes.
bool MayStay(int state) {
  return state == QMSZorBEMach::WAIT_LOGIN || state == QMSZorBEMach::WAIT_LOGOUT ||
         state == QMSZorBEMach::CQMS_LOGIN;
}

}  // namespace

CtrlMon::CtrlMon(std::function<State()> read, std::chrono::milliseconds poll,
                 std::function<void()> restart)
    : read_(std::move(read)), poll_(poll), restart_(restart ? std::move(restart) : KillSelf) {}

CtrlMon::~CtrlMon() { Stop(); }

void CtrlMon::Start() {
  thread_ = std::thread([this] { Run(); });
}

void CtrlMon::Stop() {
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
    stopped_.notify_all();
  }
  if (thread_.joinable()) thread_.join();
}

void CtrlMon::Run() {
  SetThreadName("CtrlMon");
  State last{.index = -1};
  int polls = 0;
  std::unique_lock lock(mutex_);
  while (!stopped_.wait_for(lock, poll_, [this] { return stop_; })) {
    State state = read_();
    const bool moved = state.index != last.index || state.step != last.step;
    polls = moved || MayStay(state.index) ? 0 : polls + 1;
    last = state;
    if (polls == kBlocks)
      LogWarning(LOG_QMF, "[{}] The back-end machine blocks in state {}", kTag, state.name);
    if (polls <= kHangs) continue;
    LogError(LOG_QMF, "[{}] The back-end machine hangs in state {}, restart", kTag, state.name);
    restart_();
    polls = 0;
  }
}
