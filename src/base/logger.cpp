#include "base/logger.h"

#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/sinks/syslog_sink.h>
#include <spdlog/spdlog.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <mutex>

#include "base/user_rights.h"

namespace {

using std::chrono::steady_clock;

constexpr char kPattern[] = "[%x %T:%e] [%n.%L]:%v";
constexpr size_t kFileBytes = 1024 * 1024;
constexpr size_t kFileCount = 100;
constexpr std::chrono::seconds kRetryFile{1};
constexpr int kNoLogger = spdlog::level::n_levels;

struct Module {
  const char* name;
  std::mutex mutex;  // guards logger
  std::shared_ptr<spdlog::logger> logger;
  std::atomic<int> level{kNoLogger};  // lets a line that is off cost one load
};

// Never destroyed: threads may log while the process exits.
std::array<Module, 2>& Modules() {
  static auto* modules = new std::array<Module, 2>{{{.name = "OBJ"}, {.name = "QMF"}}};
  return *modules;
}

Module* FindModule(int index) {
  return index == LOG_OBJ || index == LOG_QMF ? &Modules()[index] : nullptr;
}

void ReportSinkError(const std::string& message) {
  static std::atomic<steady_clock::rep> next{0};
  auto now = steady_clock::now().time_since_epoch();
  auto due = next.load();
  if (now.count() < due) return;
  if (next.compare_exchange_strong(due, (now + std::chrono::seconds(1)).count()))
    std::fprintf(stderr, "Logging failed: %s\n", message.c_str());
}

/// The library's rotating file, for threads that may work with a user's rights: a full file is
/// renamed and a new one made, which those don't allow. It must also not be used again once that
/// has failed, whatever the reason.
class FileSink : public spdlog::sinks::base_sink<std::mutex> {
 public:
  explicit FileSink(std::string path) : path_(std::move(path)) { Open(); }

 private:
  void Open() {
    file_ = std::make_unique<spdlog::sinks::rotating_file_sink_st>(path_, kFileBytes, kFileCount);
    file_->set_formatter(formatter_->clone());
  }

  void sink_it_(const spdlog::details::log_msg& line) override {
    const UserRights own({.uid = geteuid(), .gid = getegid()});
    if (!file_ && steady_clock::now() < retry_) return;
    try {
      if (!file_) Open();
      file_->log(line);
    } catch (...) {
      file_.reset();
      retry_ = steady_clock::now() + kRetryFile;
      throw;
    }
  }
  void flush_() override {
    if (file_) file_->flush();
  }
  void set_formatter_(std::unique_ptr<spdlog::formatter> formatter) override {
    base_sink::set_formatter_(std::move(formatter));
    if (file_) file_->set_formatter(formatter_->clone());
  }

  const std::string path_;
  std::unique_ptr<spdlog::sinks::rotating_file_sink_st> file_;  // null: it can't be written
  steady_clock::time_point retry_;
};

spdlog::sink_ptr MakeSink(const char* name, int kind, const std::string& path) {
  switch (kind) {
    case 1:
      return std::make_shared<spdlog::sinks::syslog_sink_mt>(name, 0, LOG_USER, true);
    case 2:
      return std::make_shared<spdlog::sinks::stdout_sink_mt>();
    default:
      return std::make_shared<FileSink>(path);
  }
}

}  // namespace

std::shared_ptr<spdlog::logger> GetLogger(int index) {
  Module* module = FindModule(index);
  if (!module) return nullptr;
  std::lock_guard lock(module->mutex);
  return module->logger;
}

bool ShouldLog(int index, int level) {
  Module* module = FindModule(index);
  if (!module) return false;
  int lowest = module->level.load(std::memory_order_relaxed);
  return lowest != kNoLogger && level >= lowest;
}

void LogLine(int index, spdlog::level::level_enum level, fmt::string_view format,
             fmt::format_args args) {
  auto logger = GetLogger(index);
  if (!logger) return;
  try {
    fmt::memory_buffer line;
    fmt::vformat_to(std::back_inserter(line), format, args);
    logger->log(level, spdlog::string_view_t(line.data(), line.size()));
  } catch (const std::exception& e) {
    ReportSinkError(e.what());
  }
}

void InitLogRegistry() { spdlog::details::registry::instance(); }

void SetLoggerSink(int index, int sink, const std::string& path) {
  Module* module = FindModule(index);
  if (!module) return;
  try {
    auto logger =
        std::make_shared<spdlog::logger>(module->name, MakeSink(module->name, sink, path));
    logger->set_pattern(kPattern);
    logger->set_error_handler(ReportSinkError);

    std::lock_guard lock(module->mutex);
    int level = module->logger ? module->level.load() : static_cast<int>(spdlog::level::info);
    logger->set_level(static_cast<spdlog::level::level_enum>(level));
    logger->flush_on(static_cast<spdlog::level::level_enum>(level));
    spdlog::drop(module->name);
    spdlog::register_logger(logger);
    module->logger = std::move(logger);
    module->level = level;
  } catch (const std::exception& e) {
    ReportSinkError(e.what());
  }
}

void SetLogLevel(int index, int level) {
  Module* module = FindModule(index);
  if (!module || level < spdlog::level::trace || level > spdlog::level::off) return;
  {
    std::lock_guard lock(module->mutex);
    if (!module->logger || module->level == level) return;
    module->logger->set_level(static_cast<spdlog::level::level_enum>(level));
    module->logger->flush_on(static_cast<spdlog::level::level_enum>(level));
    module->level = level;
  }
  LogInfo(index, "[{}] Log level = {}", "Logger", level);
}

void LogNetworkError(const char* text, int code) {
  LogError(LOG_OBJ, "[{}] {}, err = {}", "Network", text, code);
}
