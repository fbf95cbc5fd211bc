#include "service/companion.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/quit_flag.h"
#include "base/text.h"
#include "desktop/launch.h"
#include "pipe/pipe_table.h"

namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Core";
constexpr auto kAgentPause = 10s;
constexpr size_t kLogBlock = 4095;
/// What an ending program gets before it is killed.
constexpr auto kGrace = 1s;

/// Ends the program that `thread` waits for.
void End(Companion& program, std::thread& thread) {
  if (!thread.joinable()) return;
  program.Signal(SIGTERM);
  const auto deadline = std::chrono::steady_clock::now() + kGrace;
  while (program.pid() && std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(10ms);
  program.Signal(SIGKILL);
  thread.join();
}

}  // namespace

bool Companion::Start(const std::string& program, const std::vector<std::string>& arguments,
                      const std::vector<std::string>* environment, UniqueFd* output) {
  UniqueFd nothing(open("/dev/null", O_RDONLY | O_CLOEXEC)), write_end;
  if (output) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    output->reset(ends[0]);
    write_end.reset(ends[1]);
  }
  std::lock_guard lock(mutex_);
  const pid_t pid =
      Spawn(program, arguments, {nothing.get(), write_end ? write_end.get() : STDOUT_FILENO},
            environment);
  pid_ = std::max(pid, 0);
  return pid > 0;
}

int Companion::Wait() {
  siginfo_t info;
  int result;
  do {
    result = waitid(P_PID, pid(), &info, WEXITED | WNOWAIT);
  } while (result < 0 && errno == EINTR);
  std::lock_guard lock(mutex_);
  int status = -1;
  if (result == 0) waitpid(pid_, &status, 0);
  pid_ = 0;
  return status;
}

void Companion::Signal(int signal) {
  std::lock_guard lock(mutex_);
  if (pid_) kill(pid_, signal);
}

pid_t Companion::pid() {
  std::lock_guard lock(mutex_);
  return pid_;
}

void AgentSupervisor::Start() {
  LogDebug(LOG_QMF, "[{}] CheckQMAgent, scheduled in 10 secs", kTag);
  thread_ = std::thread([this] {
    SetThreadName("QMAgent");
    CheckQMAgent();
  });
}

void AgentSupervisor::Stop() {
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
    stopped_.notify_all();
  }
  End(agent_, thread_);
}

/// False when the service ends.
bool AgentSupervisor::Pause() {
  std::unique_lock lock(mutex_);
  return !stopped_.wait_for(lock, kAgentPause, [this] { return stop_; }) && !g_QuitRequested;
}

void AgentSupervisor::CheckQMAgent() {
  while (Pause()) {
    // An agent that somebody else started is left to him.
    if (g_PipeMgrs.IsRunning(PIPE_AGENT)) return;
    System(std::string(kTimeLimit) + "killall -q -9 QMAgent");
    StartQMAgent();
    g_PipeMgrs.Drop(PIPE_AGENT);
    on_end_();
  }
}

void AgentSupervisor::StartQMAgent() {
  const std::vector<std::string> environment = {"LD_LIBRARY_PATH=" + GetExeDir()};
  {
    std::lock_guard lock(mutex_);  // Stop signals the agent only once it is there
    if (stop_) return;
    if (!agent_.Start(GetExeDir() + "/QMAgent", {GetRuntimePath()}, &environment)) {
      if (!std::exchange(reported_missing_, true))
        LogError(LOG_QMF, "[{}] Cannot start QMAgent: {}", kTag, ErrnoToString(errno));
      return;
    }
  }
  reported_missing_ = false;
  pid_t pid = agent_.pid();
  LogInfo(LOG_QMF, "[{}] QMAgent PID = {}", kTag, pid);
  int status = agent_.Wait();
  if (WIFEXITED(status))
    LogDebug(LOG_QMF, "[{}] QMAgent({}) exited with {}", kTag, pid, WEXITSTATUS(status));
  else if (WIFSIGNALED(status))
    LogDebug(LOG_QMF, "[{}] QMAgent({}) killed by signal {}", kTag, pid, WTERMSIG(status));
}

void KivWindow::Start() {
  thread_ = std::thread([this] {
    SetThreadName("KivWindow");
    StartKIVGui();
    LogInfo(LOG_QMF, "[{}] KIV GUI stopped", kTag);
    EndProcess();
  });
}

void KivWindow::Stop() { End(window_, thread_); }

void KivWindow::StartKIVGui() {
  std::string program = GetExeDir() + "/QMStreamerKIV";
  LogInfo(LOG_QMF, "[{}] Start KIV GUI: {}", kTag, program);
  UniqueFd output;
  if (!window_.Start(program, {}, nullptr, &output)) {
    LogError(LOG_QMF, "[{}] Cannot start KIV GUI: {}", kTag, ErrnoToString(errno));
    return;
  }
  // Programs that the window opened, as a file manager, share its output and may outlive it.
  const UniqueFd ended(static_cast<int>(syscall(SYS_pidfd_open, window_.pid(), 0)));
  std::string block;
  char buffer[kLogBlock];
  for (;;) {
    pollfd waits[] = {{output.get(), POLLIN, 0}, {ended.get(), POLLIN, 0}};
    if (poll(waits, 2, -1) < 0 && errno == EINTR) continue;
    ssize_t count = waits[0].revents ? read(output.get(), buffer, kLogBlock - block.size()) : 0;
    if (count < 0 && errno == EINTR) continue;
    if (count > 0) block.append(buffer, count);
    if (block.size() == kLogBlock || (count <= 0 && !block.empty())) {
      LogInfo(LOG_QMF, "[{}] KIV GUI: {}", kTag, block);
      block.clear();
    }
    if (count <= 0) break;
  }
  window_.Wait();
}
