#include "service/termination.h"

#include <fcntl.h>
#include <poll.h>
#include <pwd.h>
#include <spdlog/logger.h>
#include <unistd.h>

#include <boost/asio/post.hpp>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>
#include <vector>

#include "base/base_thread.h"
#include "base/boost_asio.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/quit_flag.h"

namespace Termination {
namespace {

using namespace std::chrono_literals;

constexpr char kTag[] = "Core";
constexpr auto kLongestShutdown = 9s;

struct Record {
  int signal;  // 0: end of the watching
  pid_t pid;
  uid_t uid;
};

int g_records[2] = {-1, -1};
std::thread g_watcher;
std::promise<void> g_first;

/// Runs in signal context: nothing but the write.
void HandleTerminationSignal(int signal, siginfo_t* info, void*) {
  int error = errno;
  // The kernel sends one too (a typed Ctrl-C); only kill and its kin have a sender.
  bool sent = info && info->si_code <= 0;
  Record record = {signal, sent ? info->si_pid : 0, sent ? info->si_uid : 0};
  [[maybe_unused]] ssize_t written = write(g_records[1], &record, sizeof(record));
  errno = error;
}

std::string InParentheses(const std::string& text) { return text.empty() ? "" : "(" + text + ")"; }

void LogPeerProcess(pid_t pid, uid_t uid) {
  std::string user, process;
  if (uid != 0) {
    char buffer[16384];
    passwd entry{}, *found = nullptr;
    if (getpwuid_r(uid, &entry, buffer, sizeof(buffer), &found) == 0 && found) user = entry.pw_name;
  }
  std::vector<std::string> lines;
  if (pid != 0 && System(fmt::format("cat /proc/{}/comm 2>/dev/null", pid), &lines) == 0 &&
      !lines.empty())
    process = lines.front();
  LogInfo(LOG_QMF, "[{}] Sent from PID {}{}, UID {}{}", kTag, pid, InParentheses(process), uid,
          InParentheses(user));
}

void OnSignal(const Record& record) {
  LogInfo(LOG_QMF, "[{}] Got signal {} ({})", kTag, record.signal, strsignal(record.signal));
  if (g_QuitRequested.exchange(true)) {
    if (record.pid == getpid()) return;  // two parts of the service wanted the same
    LogInfo(LOG_QMF, "[{}] Kill self!", kTag);
    kill(getpid(), SIGKILL);
    return;
  }
  auto pool = GLOBAL_ASIO;
  if ((record.pid != 0 || record.uid != 0) && !pool->stopped()) {
    boost::asio::post(pool->context(), [record] { LogPeerProcess(record.pid, record.uid); });
    std::this_thread::sleep_for(20ms);
  }
  pool->ForceStop(0);
  g_first.set_value();
}

void RunWatcher() {
  SetThreadName("Signals");
  std::chrono::steady_clock::time_point deadline{};
  for (;;) {
    int wait = -1;
    if (g_QuitRequested) {
      if (deadline == decltype(deadline)())
        deadline = std::chrono::steady_clock::now() + kLongestShutdown;
      auto left = deadline - std::chrono::steady_clock::now();
      wait = std::max<int>(0, std::chrono::ceil<std::chrono::milliseconds>(left).count());
    }
    pollfd ready = {g_records[0], POLLIN, 0};
    int count = poll(&ready, 1, wait);
    if (count < 0) continue;
    if (count == 0) {
      LogError(LOG_QMF, "[{}] The shutdown takes too long, leaving the rest", kTag);
      CleanRuntimeDir();
      ExitNow(0);
    }
    Record record;
    if (read(g_records[0], &record, sizeof(record)) != sizeof(record)) continue;
    if (record.signal == 0) return;
    OnSignal(record);
  }
}

/// Every process below `pid`, as far as it still is a child of a child.
std::vector<pid_t> Descendants(pid_t pid) {
  std::vector<pid_t> found;
  std::error_code error;
  for (const auto& thread :
       std::filesystem::directory_iterator(fmt::format("/proc/{}/task", pid), error)) {
    std::ifstream children(thread.path() / "children");
    for (pid_t child; children >> child;) found.push_back(child);
  }
  for (size_t direct = found.size(), i = 0; i < direct; ++i)
    for (pid_t below : Descendants(found[i])) found.push_back(below);
  return found;
}

void SetHandler(int signal, void (*handler)(int, siginfo_t*, void*), void (*plain)(int)) {
  struct sigaction action = {};
  sigemptyset(&action.sa_mask);
  if (handler) {
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO;
  } else {
    action.sa_handler = plain;
  }
  sigaction(signal, &action, nullptr);
}

}  // namespace

void Watch() {
  if (pipe2(g_records, O_CLOEXEC) != 0) {
    LogError(LOG_QMF, "[{}] No pipe for signals: {}", kTag, strerror(errno));
    return;
  }
  fcntl(g_records[1], F_SETFL, O_NONBLOCK);  // a handler must never wait
  g_watcher = std::thread(RunWatcher);
  SetHandler(SIGPIPE, nullptr, SIG_IGN);
  SetHandler(SIGINT, HandleTerminationSignal, nullptr);
  SetHandler(SIGTERM, HandleTerminationSignal, nullptr);
}

void Wait() { g_first.get_future().wait(); }

void Finish() {
  SetHandler(SIGINT, nullptr, SIG_DFL);
  SetHandler(SIGTERM, nullptr, SIG_DFL);
  if (!g_watcher.joinable()) return;
  Record end{};
  if (write(g_records[1], &end, sizeof(end)) == sizeof(end)) g_watcher.join();
}

void CleanRuntimeDir() {
  std::error_code error;
  std::filesystem::directory_iterator entry(GetRuntimePath(), error), end;
  while (!error && entry != end) {
    const std::filesystem::path path = entry->path();
    entry.increment(error);
    std::error_code ignored;
    if (path.filename() != "auto_update") std::filesystem::remove_all(path, ignored);
  }
}

void ExitNow(int status) {
  // Commands that some thread still waits for.
  for (pid_t pid : Descendants(getpid())) kill(pid, SIGKILL);
  for (int index : {LOG_OBJ, LOG_QMF})
    if (auto logger = GetLogger(index)) logger->flush();
  _exit(status);
}

}  // namespace Termination
