#include "management/run_program.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <thread>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/process.h"
#include "base/text.h"
#include "base/unique_fd.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr auto kGrace = 1s;         // for a program to end by itself when it is told to
constexpr auto kLastWords = 500ms;  // for what it wrote through, as a filter, to write it all

bool HasEnded(pid_t pid) {
  siginfo_t info{};
  // It is not reaped yet: until then nobody else gets its number, nor its group's.
  const int result = waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOHANG | WNOWAIT);
  return result == 0 ? info.si_pid == pid : errno != EINTR;
}

bool Reap(pid_t pid) {
  int status = 0;
  while (waitpid(pid, &status, 0) < 0) {
    if (errno != EINTR) return false;
  }
  return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

void EndGroup(pid_t group) {
  kill(-group, SIGTERM);
  const auto end = steady_clock::now() + kGrace;
  while (!HasEnded(group) && steady_clock::now() < end) std::this_thread::sleep_for(10ms);
  kill(-group, SIGKILL);
}

/// What a program writes, on its way into a file. The program sees a pipe: it may open
/// "/dev/stderr" anew, whoever it runs as, and that empties nothing.
class OutputPipe {
 public:
  OutputPipe(int file, uint64_t limit) : file_(file), left_(limit) {
    int ends[2];
    if (file < 0 || pipe2(ends, O_CLOEXEC) != 0) return;
    reader_.reset(ends[0]);
    writer_.reset(ends[1]);
    fchmod(ends[1], 0222);
  }

  int writer() const { return writer_.get(); }
  void CloseWriter() { writer_.reset(); }

  /// Waits for output, and takes what is there.
  void Take(std::chrono::milliseconds time) {
    pollfd ready{reader_.get(), POLLIN, 0};  // without a reader it only waits
    if (poll(&ready, 1, static_cast<int>(time.count())) <= 0) return;
    char buffer[65536];  // all that a pipe holds
    const ssize_t count = read(reader_.get(), buffer, sizeof buffer);
    if (count <= 0) return reader_.reset();
    const auto kept = static_cast<ssize_t>(std::min<uint64_t>(count, left_));
    left_ = write(file_, buffer, kept) == kept ? left_ - kept : 0;
  }

  /// Takes what still comes until nobody can write any more.
  void TakeRest() {
    const auto end = steady_clock::now() + kLastWords;
    for (auto left = kLastWords; reader_ && left > 0ms;
         left = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now()))
      Take(left);
  }

  /// What the program left running may go on writing, to nobody.
  void LeaveBehind(int nothing) {
    pollfd end{reader_.get(), 0, 0};
    if (!reader_ || poll(&end, 1, 0) != 0) return;
    const pid_t pid = Spawn("setsid", {"--fork", "cat"}, {reader_.get(), nothing, nothing});
    if (pid > 0) Reap(pid);
  }

 private:
  const int file_;
  uint64_t left_;  // bytes; the rest is dropped
  UniqueFd reader_, writer_;
};

}  // namespace

std::optional<std::vector<std::string>> SplitWords(const std::string& text) {
  std::vector<std::string> words;
  bool in_word = false;
  char quote = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '\\' && quote != '\'' && text[i + 1] == '\n') {  // the line goes on
      ++i;
      continue;
    }
    if (!quote && (c == ' ' || c == '\t' || c == '\n')) {
      in_word = false;
      continue;
    }
    if (!in_word) words.emplace_back();
    in_word = true;
    if (c == quote) {
      quote = 0;
    } else if (!quote && (c == '\'' || c == '"')) {
      quote = c;
    } else if (c == '\\' && quote != '\'') {
      if (++i == text.size()) return std::nullopt;
      // Between double quotes it only protects what would end them or be expanded there.
      if (quote && !strchr("\"\\$`", text[i])) words.back() += c;
      words.back() += text[i];
    } else {
      words.back() += c;
    }
  }
  if (quote) return std::nullopt;
  return words;
}

void Pause(std::chrono::nanoseconds time) {
  const auto end = steady_clock::now() + time;
  while (!ThreadInterrupted()) {
    const auto left = end - steady_clock::now();
    if (left <= 0ns) return;
    std::this_thread::sleep_for(std::min<steady_clock::duration>(left, 100ms));
  }
}

ProgramEnd RunProgram(const std::string& user, std::vector<std::string> words, ProgramOutput output,
                      int file, std::optional<steady_clock::time_point> deadline) {
  // Not even for a moment: what it does first may not bear to be cut off.
  if (deadline && steady_clock::now() > *deadline) return ProgramEnd::TIMED_OUT;
  const UniqueFd nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
  OutputPipe pipe(output.file, output.limit);
  const int writer = output.file < 0 ? nothing.get() : pipe.writer();
  std::vector<int> descriptors = {nothing.get(), writer, writer};
  if (file >= 0) descriptors.push_back(file);

  std::string program = words.front();
  if (user.empty()) {
    words.erase(words.begin());
  } else {
    program = "runuser";
    words.insert(words.begin(), {"-u", user, "--"});
  }
  pid_t pid = Spawn(program, words, descriptors, nullptr, true);
  if (pid < 0 && errno == ENOEXEC) {  // a script that does not name its interpreter
    words.insert(words.begin(), program);
    pid = Spawn("/bin/sh", words, descriptors, nullptr, true);
  }
  if (pid < 0) {
    LogError(LOG_QMF, "[{}] Cannot start {}: {}", "OneToMany", program, ErrnoToString(errno));
    return ProgramEnd::FAILED;
  }
  pipe.CloseWriter();

  bool late = false, ended = false;
  for (auto pause = 1ms; !(ended = HasEnded(pid)); pause = std::min(pause * 2, 50ms)) {
    late = deadline && steady_clock::now() > *deadline;
    if (late || ThreadInterrupted()) break;
    pipe.Take(pause);
  }
  if (!ended) EndGroup(pid);
  const bool succeeded = Reap(pid) && ended;
  pipe.TakeRest();
  pipe.LeaveBehind(nothing.get());
  if (late) return ProgramEnd::TIMED_OUT;
  return succeeded ? ProgramEnd::SUCCEEDED : ProgramEnd::FAILED;
}
