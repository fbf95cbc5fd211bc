#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/unique_fd.h"

namespace {

constexpr size_t kLineLimit = 4095;
constexpr int kInterruptCheckMs = 250;

// Recursive, so that a holder of EnvironmentLock may also read the environment.
std::recursive_mutex& EnvironmentMutex() {
  static auto* mutex = new std::recursive_mutex;
  return *mutex;
}

/// How many files the programs may open that this process starts; 0: as many as the process itself.
/// Guarded by EnvironmentMutex.
rlimit g_limit_of_programs{};

/// What C functions take for a list of texts.
std::vector<char*> Pointers(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

/// Splits a stream into lines; longer ones come in pieces.
class LineSplitter {
 public:
  explicit LineSplitter(std::vector<std::string>* lines) : lines_(lines) {}
  ~LineSplitter() {
    if (!line_.empty()) lines_->push_back(std::move(line_));
  }

  void Add(const char* text, size_t size) {
    const char* end = text + size;
    while (text != end) {
      size_t room = std::min<size_t>(end - text, kLineLimit - line_.size());
      const char* stop = std::find(text, text + room, '\n');
      line_.append(text, stop);
      text = stop;
      bool newline = text != end && *text == '\n';
      if (newline) ++text;
      bool full = line_.size() == kLineLimit;
      // The line feed behind a full piece ends that piece, it is no empty line.
      if ((newline && !(line_.empty() && piece_before_)) || full) {
        lines_->push_back(std::move(line_));
        line_.clear();
      }
      piece_before_ = full && !newline;
    }
  }

 private:
  std::vector<std::string>* lines_;
  std::string line_;
  bool piece_before_ = false;
};

/// Reads to the end of the pipe. False when the calling thread was interrupted.
bool ReadLines(int pipe, std::vector<std::string>* lines) {
  LineSplitter splitter(lines);
  char buffer[4096];
  for (;;) {
    pollfd ready{pipe, POLLIN, 0};
    if (poll(&ready, 1, kInterruptCheckMs) <= 0) {
      if (ThreadInterrupted()) return false;
      continue;
    }
    ssize_t count = read(pipe, buffer, sizeof(buffer));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return true;
    splitter.Add(buffer, count);
  }
}

/// The exit status, or 1 for a program that was killed. An interrupted caller ends it.
int WaitForExit(pid_t pid, bool interrupted) {
  using std::chrono::milliseconds;
  int status = 0;
  for (milliseconds pause{1};; pause = std::min(pause * 2, milliseconds(50))) {
    if (interrupted || ThreadInterrupted()) {
      kill(pid, SIGKILL);
      while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
      }
      return 1;
    }
    pid_t ended = waitpid(pid, &status, WNOHANG);
    if (ended == pid) return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
    if (ended < 0 && errno != EINTR) return 1;
    std::this_thread::sleep_for(pause);
  }
}

}  // namespace

void RaiseFileLimit() {
  EnvironmentLock lock;
  if (getrlimit(RLIMIT_NOFILE, &g_limit_of_programs) != 0) return;
  rlimit own = g_limit_of_programs;
  own.rlim_cur = own.rlim_max;
  setrlimit(RLIMIT_NOFILE, &own);
}

UniqueFd MemoryFile(const std::string& text) {
  UniqueFd file(memfd_create("input", MFD_CLOEXEC));
  if (file && fchmod(file.get(), 0600) != 0) return UniqueFd();  // it is made for everybody
  for (size_t done = 0; file && done < text.size();) {
    ssize_t count = write(file.get(), text.data() + done, text.size() - done);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return UniqueFd();
    done += count;
  }
  if (file) lseek(file.get(), 0, SEEK_SET);
  return file;
}

pid_t Spawn(const std::string& program, const std::vector<std::string>& arguments,
            const std::vector<int>& descriptors, const std::vector<std::string>* environment,
            bool own_group) {
  std::vector<char*> argv = Pointers(arguments), own_environment;
  argv.insert(argv.begin(), const_cast<char*>(program.c_str()));
  if (environment) own_environment = Pointers(*environment);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  const int count = descriptors.size();
  for (int i = 0; i < count; ++i) posix_spawn_file_actions_adddup2(&files, descriptors[i], i);
  posix_spawn_file_actions_addclosefrom_np(&files, std::max(count, STDERR_FILENO + 1));

  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t signals;
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&attributes, &signals);
  sigaddset(&signals, SIGPIPE);
  posix_spawnattr_setsigdefault(&attributes, &signals);
  short flags = POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;
  if (own_group) flags |= POSIX_SPAWN_SETPGROUP;  // the group 0: its own
  posix_spawnattr_setflags(&attributes, flags);

  pid_t pid = -1;
  {
    EnvironmentLock lock;
    errno = posix_spawnp(&pid, program.c_str(), &files, &attributes, argv.data(),
                         environment ? own_environment.data() : environ);
    // Lowering this process's for the start would let other threads open nothing meanwhile.
    if (errno == 0 && g_limit_of_programs.rlim_cur > 0) {
      prlimit(pid, RLIMIT_NOFILE, &g_limit_of_programs, nullptr);
      errno = 0;  // a program with another user's rights keeps this process's
    }
  }
  const int error = errno;
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  errno = error;
  return error == 0 ? pid : -1;
}

int System(const std::string& command, std::vector<std::string>* output, const std::string& input) {
  if (output) output->clear();
  if (command.empty()) return 1;
  return SystemFull("/bin/sh", {"-c", command}, input, output);
}

int SystemFull(const std::string& program, const std::vector<std::string>& arguments,
               const std::string& input, std::vector<std::string>* output) {
  if (output) output->clear();

  UniqueFd nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
  UniqueFd input_file;
  if (!input.empty()) {
    input_file = MemoryFile(input);
    if (!input_file) {
      LogError(LOG_OBJ, "[{}] write() failed", "System");
      return 1;
    }
  }
  UniqueFd read_end, write_end;
  if (output) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return 1;
    read_end.reset(ends[0]);
    write_end.reset(ends[1]);
  }

  pid_t pid =
      Spawn(program, arguments,
            {(input_file ? input_file : nothing).get(), (write_end ? write_end : nothing).get()});
  if (pid < 0) {
    LogError(LOG_OBJ, "[{}] Cannot start {}: {}", "System", program, ErrnoToString(errno));
    return 1;
  }
  write_end.reset();
  bool interrupted = output && !ReadLines(read_end.get(), output);
  return WaitForExit(pid, interrupted);
}

int pam_auth(const std::string& user, const std::string& password) {
  if (user.empty() || password.empty()) return -1;
  // The tool would take such a name for an option, or check only a part of either text.
  constexpr std::string_view breaks("\n\0", 2);
  if (user[0] == '-' || user.find_first_of(breaks) != user.npos ||
      password.find_first_of(breaks) != password.npos)
    return -1;

  std::string input = password + "\n";
  int status = 0;
  for (const char* operation : {"authenticate", "acct_mgmt"}) {
    status = SystemFull(GetExeDir() + "/pamtester", {"sudo", user, operation}, input);
    LogInfo(LOG_OBJ, "[{}] pamtester ({}) exit status = {}", "pam_auth", operation, status);
    if (status != 0) break;
  }
  explicit_bzero(input.data(), input.size());
  return status;
}

void SetProcessEnv(const char* name, const std::string& value) {
  EnvironmentLock lock;
  setenv(name, value.c_str(), 1);
}

void UnsetProcessEnv(const char* name) {
  EnvironmentLock lock;
  unsetenv(name);
}

std::optional<std::string> GetProcessEnv(const char* name) {
  EnvironmentLock lock;
  const char* value = getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

EnvironmentLock::EnvironmentLock() { EnvironmentMutex().lock(); }
EnvironmentLock::~EnvironmentLock() { EnvironmentMutex().unlock(); }
