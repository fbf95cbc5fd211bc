#pragma once

#include <fmt/core.h>
#include <spdlog/common.h>

#include <memory>
#include <string>

namespace spdlog {
class logger;
}

/// The two module loggers. A line begins with "[{}] " and the component's tag.
enum : int {
  LOG_OBJ = 0,  // session and media objects, "log/qms.log"
  LOG_QMF = 1,  // process-level work, "log/qmf.log"
};

/// The module logger, or null while it is not set up. Returned by value, because the
/// sink may be replaced meanwhile.
std::shared_ptr<spdlog::logger> GetLogger(int index);
bool ShouldLog(int index, int level);

/// Makes sure the logging library's registry exists before any logger does.
void InitLogRegistry();
/// (Re)creates a module logger. sink 1: syslog, 2: standard output, any other: a file
/// of 1 MiB with 100 rotated ones.
void SetLoggerSink(int index, int sink, const std::string& path);
/// Level 0 (trace) to 6 (off), also the level that flushes.
void SetLogLevel(int index, int level);

/// Writes one line. Arguments are formatted only when the level is on, and in one place,
/// which keeps the formatting code out of every file that logs.
void LogLine(int index, spdlog::level::level_enum level, fmt::string_view format,
             fmt::format_args args);

template <typename... Args>
void Log(int index, spdlog::level::level_enum level, fmt::format_string<Args...> format,
         Args&&... args) {
  if (ShouldLog(index, level)) LogLine(index, level, format, fmt::make_format_args(args...));
}
template <typename... Args>
void LogTrace(int index, fmt::format_string<Args...> format, Args&&... args) {
  Log(index, spdlog::level::trace, format, std::forward<Args>(args)...);
}
template <typename... Args>
void LogDebug(int index, fmt::format_string<Args...> format, Args&&... args) {
  Log(index, spdlog::level::debug, format, std::forward<Args>(args)...);
}
template <typename... Args>
void LogInfo(int index, fmt::format_string<Args...> format, Args&&... args) {
  Log(index, spdlog::level::info, format, std::forward<Args>(args)...);
}
template <typename... Args>
void LogWarning(int index, fmt::format_string<Args...> format, Args&&... args) {
  Log(index, spdlog::level::warn, format, std::forward<Args>(args)...);
}
template <typename... Args>
void LogError(int index, fmt::format_string<Args...> format, Args&&... args) {
  Log(index, spdlog::level::err, format, std::forward<Args>(args)...);
}

/// "[Network] {text}, err = {code}" at error level.
void LogNetworkError(const char* text, int code);
